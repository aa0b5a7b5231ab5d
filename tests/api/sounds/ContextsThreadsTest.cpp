/*
 * Uses sound contexts from two threads at once. In the first test each thread builds, plays and
 * destroys contexts of its own; in the second, one thread keeps changing a context while the other
 * renders with it. No rendered sample is compared with anything: what can show is a refused call,
 * a crash, a hang or, under a thread sanitizer, a data race.
 */
#include <atomic>
#include <thread>

#include "PlainWorld.h"

namespace {

/// Renders in every way that has work buffers or tables in the context.
void playAndDestroy(const HRTFDataSet& hrtf) {
    const std::vector<float> input(256, 0.5f), field(4 * 256, 0.5f);
    // Each round has a world of its own, so contexts come and go on one thread while the other is
    // in the middle of rendering. The rounds take the interpolation methods 0, 1, 2, 3 and 0
    // again.
    for (int round = 0; round < 5; ++round) {
        SoundWorld world(256, 3);
        qevAudioContext_* const context = world.context;
        world.enable(qevAudioEnable_EarlyReflections);
        world.enable(qevAudioEnable_LateReverberation);
        qevAudio_SetHRTFInterpolationMethod(context, round % 4);
        qevAudio_SetSourceDirectivityEnabled(context, 0, true);
        qevAudio_SetAudioSourceRadius(context, 1, 1);
        int32_t index = 0;
        EXPECT_EQ(qevAudio_RegisterHRTFDataSet(context, &hrtf, &index), qevAudioSuccess);
        for (int block = 0; block < 20; ++block) {
            // The set changes halfway, when all three sounds are already playing.
            if (block == 10) qevAudio_SetHRTFDataSetIndex(context, index);
            qevAudio_SetAudioSourcePos(context, 0, 0.2f * float(block), 0, 1);
            qevAudio_SetAudioSourcePos(context, 1, float(block), 0, 1);
            world.render(0, input.data());
            world.render(1, input.data());
            // Sound 2 gets no input in every other block, so it keeps changing between playing and
            // having nothing to play.
            world.render(2, block % 2 ? nullptr : input.data());
            world.mixIn(field.data());
        }
    }
}

/// Contexts have no lock in common, so they may share nothing that changes.
TEST(SoundContexts, LiveSideBySide) {
    // Both threads read this one set, so it is const and outlives the join.
    const PlainHRTF hrtf;
    std::thread other([&] { playAndDestroy(hrtf.set); });
    playAndDestroy(hrtf.set);
    other.join();
}

/// The game's thread changes everything while the audio thread renders.
TEST(SoundContexts, TakeChangesFromAnotherThreadWhileTheyPlay) {
    SoundWorld world(256, 4), other(256, 1);
    qevAudioContext_* context = world.context;
    std::atomic<bool> playing = true;
    std::thread game([&] {
        for (int i = 0; playing; ++i) {
            const auto x = float(i % 10);
            qevAudio_SetAudioSourceVectors(context, i % 4, x, 0, 1, 0, 0, -1, 0, 1, 0);
            // i % 4 and i % 2 are odd together, so sounds 0 and 2 get 0x100 and sounds 1 and 3 get
            // 0x400.
            qevAudio_SetAudioSourceFlags(context, i % 4, i % 2 ? 0x400 : 0x100);
            qevAudio_SetListenerVectors(context, 0, x / 10, 0, 0, 0, -1, 0, 1, 0);
            qevAudio_SetUnitScale(context, i % 2 ? 1.0f : 0.5f);
            qevAudio_Enable(context, 2 + i % 2, i % 3);
            qevAudio_Enable(context, qevAudioEnable_GenericReverberation, i % 5 == 0);
            const float bands[24] = {0.5f, 0.5f};
            qevAudio_SetAdvancedBoxRoomParametersUnity(context, i % 2, bands, x, 3, 4, 0, 0, 0);
            qevAudio_SetReflectionModel(context, i % 2);
            qevAudio_SetDynamicRoomRaysRayCacheSize(context, 64 + i % 100);
            qevAudio_UpdateRoomModelBlocking(context);
            qevAudioVector3f_ points[64], normals[64];
            qevAudio_GetRaycastHits(context, points, normals, 64);
            qevAudio_SetProfilerEnabled(context, 0);
            if (i % 20 == 0) qevAudio_ResetAudioSource(context, i % 4);
            if (i % 20 == 10) qevAudio_SetHRTFDataSetIndex(context, 0);
        }
    });
    const std::vector<float> input(256, 0.5f), field(4 * 256, 0.5f);
    std::vector<float> stereo(512);
    for (int block = 0; block < 200; ++block) {
        // A stream lives for one block only, so its creation and destruction also fall between the
        // other thread's changes.
        qevAudioAmbisonicStream* stream = nullptr;
        EXPECT_EQ(qevAudio_CreateAmbisonicStream(context, 0, 256, 1, 1, &stream), qevAudioSuccess);
        // The context that the call names makes no difference.
        for (qevAudioContext_* const named : {context, other.context})
            qevAudio_ProcessAmbisonicStreamInterleaved(named, stream, field.data(), stereo.data(),
                                                       256);
        qevAudio_DestroyAmbisonicStream(stream);
        for (int sound = 0; sound < 4; ++sound)
            qevAudio_SpatializeMonoSourceInterleaved(context, sound, nullptr, stereo.data(),
                                                     input.data());
        qevAudio_MixInSharedReverbInterleaved(context, nullptr, stereo.data());
    }
    // The loop ends only by this flag, so it has to change before the join. The checks above are
    // no ASSERTs, which would return past the join and destroy a thread that is still joinable,
    // and that ends the process.
    playing = false;
    game.join();
}

} // namespace
