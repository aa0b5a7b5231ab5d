#include <atomic>
#include <thread>

#include "SoundWorld.h"

namespace {

void playAndDestroy() {
    for (int round = 0; round < 5; ++round) {
        SoundWorld world(256, 2);
        world.enable(qevAudioEnable_EarlyReflections);
        world.enable(qevAudioEnable_LateReverberation);
        const std::vector<float> input(256, 0.5f);
        for (int block = 0; block < 20; ++block) {
            qevAudio_SetAudioSourcePos(world.context, 0, float(block), 0, 1);
            world.render(0, input.data());
            world.render(1, nullptr);
            world.mixIn();
        }
    }
}

TEST(SoundContexts, LiveSideBySide) {
    std::thread other(playAndDestroy);
    playAndDestroy();
    other.join();
}

/// The game's thread changes everything while the audio thread renders.
TEST(SoundContexts, TakeChangesFromAnotherThreadWhileTheyPlay) {
    SoundWorld world(256, 4);
    qevAudioContext_* context = world.context;
    std::atomic<bool> playing = true;
    std::thread game([&] {
        for (int i = 0; playing; ++i) {
            const auto x = float(i % 10);
            qevAudio_SetAudioSourceVectors(context, i % 4, x, 0, 1, 0, 0, -1, 0, 1, 0);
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
        }
    });
    const std::vector<float> input(256, 0.5f);
    std::vector<float> stereo(512);
    for (int block = 0; block < 200; ++block) {
        for (int sound = 0; sound < 4; ++sound)
            qevAudio_SpatializeMonoSourceInterleaved(context, sound, nullptr, stereo.data(),
                                                     input.data());
        qevAudio_MixInSharedReverbInterleaved(context, nullptr, stereo.data());
    }
    playing = false;
    game.join();
}

} // namespace
