#include <thread>

#include "tracing/ReflectingScene.h"

namespace qeva {
namespace {

TEST(IndirectTracingThreads, BringEveryContributionToItsPairOnce) {
    ReflectingScene t(false);
    t.setFlag(qevAudioContextFlag_SourceClustering, false);
    t.setProperty(qevAudioContextProperty_ThreadCount, 4);
    t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 5);
    t.setPaths(10000);
    // With a radius of 50 m, the step that a vertex takes off the wall is lost in the rounding.
    t.scene->unitScale = 25;
    t.addRoundRoom(1);
    // With this gain each contribution, ρc ÷ (4πa²T), is 1, and floats count them exactly.
    t.addListener()->gain = std::sqrt(4 * std::numbers::pi_v<float> * 50 * 50 * 10000 / 400);
    for (int i = 0; i < 3; ++i) t.addSource();
    t.update();

    for (uint32_t pair = 0; pair < 3; ++pair) EXPECT_NEAR(t.energy(0, pair), 50000, 0.4);
    EXPECT_EQ(t.asyncCopy().listeners[0].measuredEfficiency, 1.0f);
}

TEST(IndirectTracingThreads, WaitForAMergingThreadThatFallsBehindAndLoseNothing) {
    static Atomic<uint32_t> shadowRays;
    static thread_local bool isToStall;
    static uint32_t castMeanwhile;
    shadowRays = 0;
    isToStall = true;
    // The first batch makes the pairs allocate. This thread stays there until the workers rest.
    const auto before = std::exchange(Allocator::allocator, [](size_t bytes) {
        if (shadowRays > 0 && std::exchange(isToStall, false)) do {
                castMeanwhile = shadowRays;
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
            } while (shadowRays != castMeanwhile);
        return std::malloc(bytes);
    });

    // A round room of radius 1, of the default material.
    qevAudioSceneConfiguration rays{};
    rays.traceRayFirstHit = [](const void*, qevAudioRay* ray) {
        ray->primitiveIndex = 0;
        ray->tMax = 1;
        std::copy_n(ray->direction, 4, ray->normal);
    };
    rays.traceRayAnyHit = [](const void*, qevAudioRay*) { ++shadowRays; };
    rays.getRayMaterial = [](auto*) -> qevAudioMaterial { return nullptr; };
    constexpr uint32_t paths = 8000, sources = 16;
    {
        ReflectingScene t(false, 4, &rays);
        t.setFlag(qevAudioContextFlag_SourceClustering, false);
        t.setProperty(qevAudioContextProperty_ThreadCount, 2);
        t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 1);
        t.setPaths(paths);
        t.addListener();
        for (uint32_t i = 0; i < sources; ++i) t.addSource();
        t.update();
        // ρc·R ÷ 4π; a batch is 0.8 % of that.
        for (uint32_t i = 0; i < sources; ++i) EXPECT_NEAR(t.energy(0, i), 28.648, 0.01);
    }
    Allocator::allocator = before;
    EXPECT_FALSE(isToStall);
    EXPECT_EQ(shadowRays, paths * sources);
    EXPECT_LT(castMeanwhile, 70000u);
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
