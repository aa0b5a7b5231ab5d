/*
 * Two threads render voices and the room as effects do, while the test's own thread keeps changing
 * voice limit, block length, room and scale, and deletes the context now and then. Individual
 * calls may fail at any time. What has to hold is that a failed call leaves silence, that some
 * voice is heard, and that no voice is lost in the end.
 */
#include <atomic>
#include <thread>

#include "LayerTest.h"
#include "plugin/EffectBlock.h"
#include "plugin/ScriptEntryPoints.h"

namespace {

class LayerThreads : public LayerTest {};

/// Renders a voice and the room as the mixer's effects do.
void play(std::atomic<int>& heard) {
    constexpr int frames = 64;
    const std::vector<float> input(frames, 0.5f);
    std::vector<float> left(frames), right(frames);
    XAQSpatializerInstance* voice = nullptr;
    // Goes on past 400 rounds until either thread has heard a voice, but not forever.
    for (int i = 0; i < 400 || (heard == 0 && i < 100000); ++i) {
        const EffectBlock block(frames);
        // There may be no voice to be had just now, so each round tries again.
        if (!voice) voice = XAQ_GetAvailableSpatializerInstance();
        XAQ_SetUnitScale(globalScale);
        XAQ_SetSoundPositionXYZ(voice, float(i % 10), 0, -1);
        const auto result = block.spatialize(voice, input.data(), left.data(), right.data());
        if (result) {
            // left still holds the sound of the round before, so a failed call has to clear it.
            EXPECT_THAT(left, testing::Each(0));
        } else {
            ++heard;
        }
        block.addRoom(left.data(), right.data());
        if (i % 7 == 0 && voice) {
            // The voice now belongs to the layer, and the pointer is dropped so that it isn't used
            // or freed here again.
            XAQ_AddSpatializerInstanceToDrainTail(voice);
            voice = nullptr;
        }
    }
    XAQ_FreeSpatializerInstance(voice);
}

TEST_F(LayerThreads, LetScriptsChangeEverythingWhileEffectsPlay) {
    std::atomic<int> heard = 0, playing = 2;
    const auto effect = [&] {
        play(heard);
        --playing;
    };
    std::thread first(effect), second(effect);
    const float size[] = {6, 3, 4}, walls[] = {0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f};
    // Long enough for the longer of the two block lengths set below.
    std::vector<float> field(4 * 128), stereo(2 * 128);
    for (int i = 0; playing; ++i) {
        DYX_SetGlobalVoiceLimit(1 + i % 8);
        // The effects play blocks of 64, so in one round of three the context has a different
        // length from theirs.
        DYX_Unity_InitializeInternalContext(rate, i % 3 ? 64 : 128);
        DYX_SetRoomModelling(i % 2, i % 3, size, walls);
        XAQAmbisonicInstance* const slot = DYX_CreateAmbisonicStream(0, 1 + i % 2, 0, nullptr);
        BRYK_SpatializeAmbisonicInterleavedStereoPairs(slot, field.data(), field.data(), 0,
                                                       stereo.data());
        XAQ_FreeAmbisonicInstance(slot);
        globalScale = 1.0f + float(i % 2);
        if (i % 5 == 4) XAQ_DeleteSpatializerContext();
        std::this_thread::yield();
    }
    first.join();
    second.join();
    EXPECT_GT(heard, 0);
    // Each thread has freed its last voice or handed it over, so only those that are draining may
    // remain.
    EXPECT_EQ(XAQ_CurrentUsedSpatializerInstanceCount(),
              int(s_xaq_globals.voices.draining().size()));
    // The fixture doesn't restore these two, and later tests in the process would find them
    // changed.
    globalScale = 1.0f;
    voiceLimit = 0;
}

} // namespace
