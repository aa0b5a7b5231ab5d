/*
 * Plays sound on some threads while another changes the module's state under them. In the first
 * test two threads mix 300 rounds of blocks and a third changes settings, initialises and deletes
 * the context until both are done; the main thread then checks the output without a context and
 * with the next one. In the second a thread decodes while the main thread initialises the context
 * with changing block lengths. Both join their threads before they release what those threads
 * used.
 */
#include <gmock/gmock.h>

#include <thread>

#include "module/GameMixer.h"
#include "plugin/HalvetSpatializer.h"
#include "plugin/HalvetSpatializerReflection.h"
#include "plugin/ScriptEntryPoints.h"

namespace {

TEST(ModuleThreads, ScriptsChangeEverythingWhileTheMixerPlays) {
    constexpr int frames = 64, blocks = 300;
    const Module module;
    const std::vector<float> sound(frames, 0.5f), field(4 * frames, 0.5f), music(2 * frames);

    Bus bus(module, frames);
    Source steady(module, frames), decoded(module, frames), other(module, frames);
    decoded.playField();
    decoded.play(field, 4); // it holds a voice from now on
    // Counts the mixing threads still at work. Each takes itself off as its last step, and the
    // script's loop ends at 0.
    std::atomic<int> mixers = 2;
    std::thread first([&] {
        for (int i = 0; i < blocks; ++i) {
            steady.play(sound);
            decoded.play(field, 4);
            bus.play(music, 2);
        }
        --mixers;
    });
    std::thread second([&] {
        for (int i = 0; i < blocks; ++i) {
            other.play(sound);
            Source brief(module, frames); // leaves a tail
            brief.play(sound);
        }
        --mixers;
    });
    std::thread script([&] {
        const float size[] = {6, 3, 4}, walls[] = {0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f};
        // 256 samples: two channels of 128 frames, the longer of the two block lengths that the
        // script sets.
        std::vector<float> stereo(4 * frames);
        // The remainders by 2, 3, 4 and 5 repeat together after 60 rounds, so the settings meet in
        // many combinations. Round 3, for example, has a voice limit of 4 and blocks of 64 frames,
        // and deletes the context at its end; round 4 has to begin without one.
        for (int round = 0; mixers > 0; ++round) {
            FROM(module, voiceLimit) = 1 + round % 4;
            FROM(module, XAQ_InitSpatializerContext)
            (48000, round % 2 ? frames : 2 * frames, 0, 100, 1 + round % 3, 6);
            FROM(module, XAQ_SetReflectionsEnabled)(round % 3, round % 5);
            FROM(module, DYX_SetRoomModelling)(round % 2, round % 3, size, walls);
            XAQAmbisonicInstance* slot =
                FROM(module, DYX_CreateAmbisonicStream)(0, 1 + round % 2, 0, nullptr);
            FROM(module, BRYK_SpatializeAmbisonicInterleavedStereoPairs)
            (slot, field.data(), field.data(), 0, stereo.data());
            FROM(module, XAQ_FreeAmbisonicInstance)(slot);
            FROM(module, XAQ_SetFalloffRange)(1, float(round + 2));
            FROM(module, XAQ_SetReflectionModel)(round % 4);
            FROM(module, XAQ_SetSharedReverbWetLeveldB)(-3);
            FROM(module, XAQ_DetectUnusedSpatializerInstances)(nullptr);
            steady.set(HalvetSpatializer::Parameter_Far, float(round + 1));
            bus.set(HalvetSpatializerReflection::Parameter_GlobalScale, float(round % 3 + 1));
            bus.get(HalvetSpatializerReflection::Parameter_RoomX);
            other.get(HalvetSpatializer::Parameter_VoicesInUse);
            other.attenuation(0.25f);
            if (round % 4 == 3) FROM(module, XAQ_DeleteSpatializerContext)();
        }
    });
    for (std::thread* thread : {&first, &second, &script}) thread->join();

    // Without a context nothing plays on, and those who held a voice play with the next one.
    FROM(module, XAQ_DeleteSpatializerContext)();
    EXPECT_THAT(decoded.play(field, 4), testing::Each(0.0f));
    EXPECT_EQ(bus.play(music, 2), music);
    // The script leaves a limit between 1 and 4, which could keep a voice from the sources below.
    FROM(module, voiceLimit) = 8;
    const Source next(module, frames);
    EXPECT_THAT(decoded.play(field, 4), testing::Contains(testing::Ne(0.0f)));
    FROM(module, XAQ_DeleteSpatializerContext)();
    // The script set the scale to 1, 2 or 3 in turn, so the last value depends on when it stopped.
    FROM(module, globalScale) = 1.0f;
}

TEST(ModuleThreads, AScriptDecodesWhileTheBlockLengthChanges) {
    constexpr int longest = 128;
    const Module module;
    const auto initialise = [&](int frames) {
        return FROM(module, XAQ_InitSpatializerContext)(48000, frames, 0, 100, 1, 6);
    };
    ASSERT_EQ(initialise(longest), 0);
    XAQAmbisonicInstance* slot = nullptr;
    ASSERT_EQ(FROM(module, XAQ_GetAvailableAmbisonicInstance)(&slot, 1), 0);
    auto& decode = FROM(module, XAQ_SpatializeAmbisonicInterleaved);
    auto& decodeChannels = FROM(module, XAQ_SpatializeAmbisonicInterleavedInternal);

    std::atomic<bool> stop = false;
    std::thread script([&] {
        // The decoders are given no length, so both buffers have room for the longest block.
        float field[4 * longest] = {}, stereo[2 * longest];
        while (!stop) {
            EXPECT_EQ(decode(slot, field, stereo), 0);
            EXPECT_EQ(decodeChannels(slot, field, stereo, 4), 0);
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    });
    // The context begins at 128 frames and round 0 asks for 64, so all ten calls change the
    // length.
    for (int round = 0; round < 10; ++round) initialise(round % 2 ? longest : longest / 2);
    // The thread must have ended before the slot that it decodes with is freed.
    stop = true;
    script.join();
    FROM(module, XAQ_FreeAmbisonicInstance)(slot);
    FROM(module, XAQ_DeleteSpatializerContext)();
}

} // namespace
