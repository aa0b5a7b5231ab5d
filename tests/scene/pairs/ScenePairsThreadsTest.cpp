/*
 * Random steps move eight sources and flip their flags between asynchronous updates of one scene.
 * Every tenth step finishes the running update, so the steps between can meet one that is still
 * under way. A last update settles the scene, after which the asynchronous copy must hold as many
 * cluster members as sources and as many pairs as the scene itself.
 */
#include <gtest/gtest.h>

#include <random>

#include "engine/TestScene.h"

namespace qeva {
namespace {

// The thread sanitizer tells whether each of a pair's fields keeps to its owner.
TEST(PairsInTheBackground, ChangeTheirMembersInLightRefreshes) {
    TestScene t;
    t.setProperty(qevAudioContextProperty_QualityScale, 0.02f);
    t.addMesh(meshes::box({-10, -10, -10}, {10, 10, 10}), meshes::material(t.context, 0.5f));
    t.addListener();
    for (int i = 0; i < 8; ++i) t.addSource({0, 0, -5})->maxIRLength = 0.2f;
    qevAudioSceneResult result = nullptr;
    ASSERT_EQ(qevAudio_CreateSceneResult(&result), qevAudioSuccess);
    qevAudio_SceneResultSetFlag(result, qevAudioSceneResultFlag_IntensityIR, true);
    qevAudio_SceneSetResult(t.scene, result);

    std::mt19937 random(1);
    for (int lightRefreshes = 0, step = 0; lightRefreshes < 200 && step < 20000; ++step) {
        AudioSource* source = t.scene->sources[random() % 8];
        source->transform.translation = {float(random() % 4), 0, -5};
        if (random() % 4 == 0) source->flags ^= qevAudioSourceFlag_Enabled;
        if (random() % 8 == 0) source->flags ^= qevAudioSourceFlag_OwnOutput;
        // Read before updateAsync, so a step counts only if an update was already marked as
        // running when it began.
        lightRefreshes += t.internal().isUpdating;
        ASSERT_TRUE(t.context->updateAsync(0.01f, t.scene));
        if (step % 10 == 9) t.context->finishUpdate(t.scene);
    }

    t.update();
    EXPECT_EQ(t.asyncCopy().clusterMembers.size(), t.asyncCopy().sources.size());
    EXPECT_EQ(t.asyncCopy().pairs.size(), t.internal().pairs.all().size());
    qevAudio_SceneSetResult(t.scene, nullptr);
    qevAudio_DestroySceneResult(result);
}

} // namespace
} // namespace qeva
