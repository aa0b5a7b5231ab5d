/*
 * Reads results on one thread while another keeps changing the scene, to show that a reader gets a
 * whole response each time. Updates start in the background and are only now and then waited for,
 * so reads, light refreshes and output overlap.
 */
#include <gtest/gtest.h>

#include <thread>

#include "engine/AudioSceneResultSet.h"
#include "engine/TestScene.h"

namespace qeva {
namespace {

TEST(PairResultsThreads, AreWholeWhileLightRefreshesChangeThePairs) {
    AudioSceneResultSet result;
    result.setFlags(qevAudioSceneResultFlag_IntensityIR);
    TestScene t;
    qevAudio_SceneSetResult(t.scene, &result);
    t.addMesh(meshes::box({-20, -20, -20}, {20, 20, 20}));
    t.setFlag(qevAudioContextFlag_IndirectPaths, false);
    GeometricAudioListener* listener = t.addListener();
    t.addSource({0, 0, -5});
    GeometricAudioSource* wanderer = t.addSource({5, 0, 0});
    t.update();

    // Declared last, so it is stopped and joined before the scene and the result set are
    // destroyed.
    std::jthread reader([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            float direct = 0;
            ASSERT_EQ(qevAudio_SceneResultGetPairIntensityIRBand(&result, 0, 0, &direct, 1), 0);
            // Scaled from 6.563 at 2 m: 1 + 2² = 5 against 1 + 5² = 26, about 1.262. The changes
            // of power and level below must not show in it.
            ASSERT_NEAR(direct, 6.563f * 5 / 26, 0.01f); // either source is 5 m away
            std::this_thread::yield();
        }
    });
    for (int i = 0; i < 600; ++i) {
        // It joins the other source and leaves it again.
        wanderer->transform.translation =
            i % 6 < 3 ? math::Vector4(0.01f, 0, -5) : math::Vector4(5, 0, 0);
        wanderer->soundPower = 1e-6f * float(1 + i % 5);
        listener->level = float(30 + i % 7);
        t.context->updateAsync(0.01f, t.scene);
        if (i % 16 == 0) t.context->finishUpdate(t.scene);
    }
    t.context->finishUpdate(t.scene);
}

} // namespace
} // namespace qeva
