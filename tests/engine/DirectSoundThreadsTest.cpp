/*
 * Checks that one source shared by two scenes keeps the right record for each listener while each
 * scene is updated from a thread of its own. One thread creates, traces and destroys listeners in
 * the second scene; the other keeps updating the first, and both ask for distances in between.
 */
#include <gtest/gtest.h>

#include <thread>

#include "engine/TestScene.h"

namespace qeva {
namespace {

TEST(DirectSoundThreads, TwoScenesTraceOneSourceWhileItIsAskedAndListenersGo) {
    TestScene t;
    t.setFlag(qevAudioContextFlag_IndirectPaths, false);
    AudioSource* source = t.addSource({0, 0, 2});
    source->flags |= qevAudioSourceFlag_SourceDirectIR;
    AudioListener* steady = t.addListener();
    // The steady listener needs this trace before the threads ask for it, as an untraced pair
    // would answer 0.
    t.update();

    const auto distanceTo = [&](qevAudioListener listener) {
        float gains[4], coefficients[64];
        qevAudioSourceDirectIR ir{gains, 4, coefficients, 64, 0, 0, 0};
        EXPECT_EQ(qevAudio_SourceGetDirectIR(source, listener, &ir), qevAudioSuccess);
        return ir.distance;
    };

    qevAudioScene second;
    qevAudio_CreateScene(t.context, &second, nullptr);
    qevAudio_SceneAddSource(second, source);
    std::thread other([&] {
        const qevAudioListenerConfiguration mono{AudioListener::defaults.flags, 0,
                                                 qevAudioChannelLayout_Mono, 0, 1};
        for (int i = 0; i < 50; ++i) {
            qevAudioListener passing;
            qevAudio_CreateListener(t.context, &passing, &mono);
            qevAudio_SceneAddListener(second, passing);
            qevAudio_SceneUpdate(second, 0.01f);
            // The two listeners expect different distances, so an answer taken from the other's
            // record would show.
            EXPECT_EQ(distanceTo(passing), 1.9f);
            EXPECT_EQ(distanceTo(steady), 2);
            qevAudio_SceneRemoveListener(second, passing);
            qevAudio_DestroyListener(passing);
        }
    });
    for (int i = 0; i < 300; ++i) {
        qevAudio_SceneUpdateAsync(t.scene, 0.01f);
        EXPECT_EQ(distanceTo(steady), 2);
    }
    other.join();
}

} // namespace
} // namespace qeva
