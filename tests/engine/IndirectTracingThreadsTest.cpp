#include "tracing/ReflectingScene.h"

namespace qeva {
namespace {

TEST(IndirectTracingThreads, BringEveryContributionToItsPairOnce) {
    ReflectingScene t(false);
    t.setFlag(qevAudioContextFlag_SourceClustering, false);
    t.setProperty(qevAudioContextProperty_ThreadCount, 4);
    t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 5);
    t.setPaths(10000);
    t.addRoundRoom(1);
    // With this gain each contribution, ρc ÷ (4πa²T), is 1, and floats count them exactly.
    t.addListener()->gain = std::sqrt(16 * std::numbers::pi_v<float> * 10000 / 400);
    for (int i = 0; i < 3; ++i) t.addSource();
    t.update();

    for (uint32_t pair = 0; pair < 3; ++pair) EXPECT_NEAR(t.energy(0, pair), 50000, 0.4);
    EXPECT_EQ(t.asyncCopy().listeners[0].measuredEfficiency, 1.0f);
}

TEST(IndirectTracingThreads, FillTheCachesAndCountTheRaysOfManyJobsWhileTheCallerRefreshes) {
    ReflectingScene t(true);
    t.setFlag(qevAudioContextFlag_SourceClustering, false);
    t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 20);
    t.addRoundRoom(0.5f);
    for (int i = 0; i < 3; ++i) {
        t.addListener();
        t.addSource();
    }
    // Ten paths are too few to give each of eight threads a share.
    for (const auto& [threads, paths] : {std::pair(8.0f, 10.0f), {3.0f, 500.0f}, {2.0f, 101.0f}}) {
        t.setProperty(qevAudioContextProperty_ThreadCount, threads);
        t.setPaths(paths, paths);
        for (int i = 0; i < 3; ++i) t.context->updateAsync(0.05f, t.scene);
        t.context->finishUpdate(t.scene);

        for (const PropagationListener& listener : t.asyncCopy().listeners)
            EXPECT_EQ(listener.measuredEfficiency, 1.0f);
        for (const SourcePathCache& cache : t.asyncCopy().sourcePathCaches) {
            ASSERT_EQ(float(cache.pathCount()), paths);
            for (uint32_t i = 0; i < cache.pathCount(); ++i) ASSERT_EQ(cache.vertexCount(i), 10u);
        }
    }
}

} // namespace
} // namespace qeva
