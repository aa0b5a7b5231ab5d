/*
 * Checks how many segments indirect tracing casts, how much energy reaches the pairs, and that a
 * repeated trace allocates nothing. Rays puts its own functions in place of the scene's ray
 * casting, so that segments can be counted exactly and walls switched on at will. The other tests
 * use meshes and mostly compare energies in dB, often after many updates, since echoes are found
 * and averaged over several of them.
 */
#include "engine/IndirectTracing.h"

#include "platform/AllocationCount.h"
#include "tracing/ReflectingScene.h"

namespace qeva {
namespace {

/// The application's rays: it counts the segments, and may put a wall a metre ahead of each.
struct Rays {
    static void firstHit(const void* user, qevAudioRay* applications) {
        // The scene hands its user data back as const, but it points to this Rays, which is not
        // const, so the cast is allowed.
        Rays& rays = *static_cast<Rays*>(const_cast<void*>(user));
        auto& ray = *reinterpret_cast<math::GeometryRay*>(applications);
        // Room boxes and direct rays are cast in the first half.
        if (!rays.t.internal().isUpdating) return;
        ++rays.segments;
        // A ray that ends within a metre doesn't reach the wall.
        if (!rays.hasWalls || ray.tMax < 1) return;
        ray.tMax = 1;
        ray.primitiveIndex = 0;
        ray.normal = ray.direction * rays.normalLength;
    }

    /// Those of one more update.
    uint64_t update() {
        // Starts from zero, so that the result belongs to this update alone.
        segments = 0;
        t.update();
        return segments;
    }
    float efficiency() { return t.internal().listenerEntries.current()[0]->efficiency; }

    // Has to stand before t, because members are initialized in the order of their declaration and
    // t takes its address. It holds the address of this Rays, which therefore must not move.
    const qevAudioSceneConfiguration functions = [this] {
        qevAudioSceneConfiguration made{};
        made.userData = this;
        made.traceRayFirstHit = firstHit;
        made.traceRayAnyHit = [](const void*, qevAudioRay*) {};
        made.getRayMaterial = [](auto*) -> qevAudioMaterial { return nullptr; };
        return made;
    }();
    ReflectingScene t{false, 4, &functions};
    GeometricAudioListener* listener = t.addListener();
    // Atomic because several worker threads may cast rays at once.
    Atomic<uint64_t> segments;
    bool hasWalls = false;
    float normalLength = 1;
};

TEST(IndirectTracing, TracesNoPathOfAListenerWithoutSourcesOrWithoutTime) {
    for (bool hasSource : {false, true}) {
        Rays rays;
        rays.t.setFlag(qevAudioContextFlag_BidirectionalPaths, true);
        if (hasSource) {
            rays.t.addSource({1, 0, 0});
            // This case has a source, but the responses of the listener may last no time at all.
            rays.listener->maxIRLength = 0;
        }
        // So many updates would also reveal a probe that is cast just now and then.
        for (int i = 0; i < 100; ++i) ASSERT_EQ(rays.update(), 0u);
        EXPECT_EQ(rays.efficiency(), 1);
    }
}

TEST(IndirectTracing, TracesMorePathsInTheOpenAndProbesBeforeItTracesThemIndoors) {
    for (float threads : {1.0f, 3.0f}) {
        Rays rays;
        rays.t.setProperty(qevAudioContextProperty_ThreadCount, threads);
        rays.t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 20);
        rays.t.addSource({1, 0, 0});

        // Nothing is hit in the open, so a path ends after the first of its 20 segments, and 500
        // paths cast 500 segments.
        EXPECT_EQ(rays.update(), 500u);
        // A light refresh in between must not count as another measurement of the efficiency.
        rays.t.refreshLightly();
        // The efficiency goes a quarter of the way from 1 to 1/20, which is 0.7625, and 500
        // divided by that gives 655 whole paths.
        EXPECT_EQ(rays.update(), 655u); // 500 ÷ (1 + (1/20 − 1) ÷ 4)
        for (int i = 0; i < 61; ++i) rays.update();
        // By now the efficiency is practically 1/20, which asks for 500 × 20 paths of one segment,
        // besides 20 that probe.
        EXPECT_NEAR(double(rays.update()), 20 + 500 * 20, 1);

        rays.hasWalls = true;
        // The 20 probes now use their full 20 segments, which brings the paths back to 500 within
        // the same update. Without probing, 10000 paths would cast 200000 segments.
        EXPECT_EQ(rays.update(), (20u + 500u) * 20u);
        rays.update();
        // After two updates with walls, the entry shows one quarter step from 0.05 towards 1,
        // which is 0.2875.
        EXPECT_NEAR(rays.efficiency(), 0.05 + 0.95 / 4, 1e-5);
    }
}

/// A game that updates in its frame would hitch at each search.
TEST(IndirectTracing, TakesHardlyLongerForASearch) {
    for (bool hasLostSound : {false, true}) {
        Rays rays;
        rays.t.setFlag(qevAudioContextFlag_AdaptiveIRLength, true);
        rays.t.setFlag(qevAudioContextFlag_SourceClustering, false);
        rays.hasWalls = true;
        rays.t.addSource({0.1f, 0, 0})->soundPower = 1e-9f;
        if (hasLostSound) rays.t.addSource({0, 0.1f, 0})->soundPower = 1e-30f;
        // Lets the lengths of the responses settle before the segments are compared.
        for (int i = 0; i < 40; ++i) rays.update();
        uint64_t total = 0, most = 0;
        for (int i = 0; i < 16; ++i) {
            const uint64_t segments = rays.update();
            total += segments;
            most = std::max(most, segments);
        }
        // If one of the 16 updates cast twice as much as the others, it would reach 2 ÷ (17 ÷ 16),
        // or 1.88 times the mean, and fail.
        EXPECT_LT(double(most), 1.5 * double(total) / 16) << hasLostSound;
    }
}

TEST(IndirectTracing, CountsPathsByQualityAndRayFactorButNeverFewerThanTen) {
    for (const auto& [quality, factor, paths] :
         {std::tuple(0.5f, 3.0f, 750u), {1.0f, 0.0f, 10u}, {1.0f, -1.0f, 10u}, {1.0f, NAN, 10u}}) {
        Rays rays;
        rays.t.setProperty(qevAudioContextProperty_QualityScale, quality);
        // Starting from 0 makes the count come out as 10 whether the setter refuses an odd factor
        // or stores it.
        qevAudio_ListenerSetPropertyf(rays.listener, qevAudioListenerProperty_RayFactor, 0);
        qevAudio_ListenerSetPropertyf(rays.listener, qevAudioListenerProperty_RayFactor, factor);
        rays.t.addSource({1, 0, 0});
        // In the open a path is one segment, so segments count paths: 500 × 0.5 × 3 = 750.
        EXPECT_EQ(rays.update(), paths) << factor;
    }
}

TEST(IndirectTracing, LimitsTheCacheWhateverIsAskedFor) {
    Rays rays;
    rays.t.setFlag(qevAudioContextFlag_BidirectionalPaths, true);
    rays.t.setPaths(10, 1e18f);
    rays.t.setProperty(qevAudioContextProperty_SourceMaxPathSegments, 1e18f);
    rays.t.addSource({1, 0, 0});
    // One segment each for the 64 paths from the source and the 10 from the listener.
    EXPECT_EQ(rays.update(), 64u + 10u);
    // The cache stays at 65536 vertices, 1024 for each of the 64 source paths, however many
    // segments are asked for.
    EXPECT_EQ(rays.t.asyncCopy().sourcePathCaches[0].vertexCapacity(), 1u << 16);
}

TEST(IndirectTracing, EndsAPathAtAHitWithoutANormal) {
    Rays rays;
    rays.hasWalls = true;
    rays.normalLength = 0;
    rays.t.addSource({0.1f, 0, 0});
    // The paths end at their first hit, so there is one segment for each of the 500.
    EXPECT_EQ(rays.update(), 500u);
    EXPECT_EQ(rays.t.energy(), 0);
}

/// In the open, with a wall 20 m ahead of the listener: its echo comes long after the direct sound.
struct LateEcho : TestScene {
    LateEcho() {
        setFlag(qevAudioContextFlag_SourceClustering, false);
        setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 5);
    }
    void addWall() {
        addMesh(meshes::box({-10, -10, -21}, {10, 10, -20}), meshes::material(context, 0.1f));
    }
    /// Too quiet for an echo from a few hundred metres away.
    GeometricAudioSource* addQuietSource(float z) {
        GeometricAudioSource* source = addSource({0, 0, z});
        source->soundPower = 1e-8f;
        return source;
    }
    /// In dB, when the responses have settled.
    double level(uint32_t pair = 0) {
        // Moves the scene on by 80 updates, so a second call sees a later state than the first.
        for (int i = 0; i < 80; ++i) update();
        double total = 0;
        const EarlyIR& early = asyncCopy().pairs[pair]->earlyIR;
        for (auto [key, entry] : early.entries) total += early.total(entry).energy;
        // Without any echo the total is 0 and the level is minus infinity.
        return 10 * std::log10(total);
    }
};

TEST(IndirectTracing, FindsALateEchoAlsoForASourceThatHasLastedWithoutIt) {
    for (bool isConvolved : {false, true}) {
        LateEcho fresh, approached, loadedLater;
        for (LateEcho* t : {&fresh, &approached, &loadedLater}) {
            t->setFlag(qevAudioContextFlag_PartitionedIR, isConvolved);
            t->addListener();
        }
        fresh.addWall();
        fresh.addQuietSource(1);
        const double expected = fresh.level();

        approached.addWall();
        GeometricAudioSource* source = approached.addQuietSource(400);
        // Comes 3 m nearer in each of 133 updates and ends at z = 1, where the source of the fresh
        // scene stands.
        for (float& z = source->transform.translation[2]; z > 1; z -= 3) approached.update();
        EXPECT_NEAR(approached.level(), expected, 1) << isConvolved;

        // Here the source is near from the start, and the wall appears after updates that found no
        // echo.
        loadedLater.addQuietSource(1);
        for (int i = 0; i < 3; ++i) loadedLater.update();
        loadedLater.addWall();
        EXPECT_NEAR(loadedLater.level(), expected, 1) << isConvolved;
    }
}

TEST(IndirectTracing, SearchesForLateEchoesAsFarAsSourceAndListenerAllow) {
    for (float listenersLimit : {0.1f, 10.0f}) {
        LateEcho t;
        t.addListener()->maxIRLength = listenersLimit;
        // From z = 1 to the wall at −20 and back to the listener at 0 is 41 m, or some 0.12 s. A
        // limit of 0.1 s on either side cuts this echo off.
        t.addQuietSource(1)->maxIRLength = 0.1f;
        t.addQuietSource(2);
        t.update();
        t.addWall();
        EXPECT_EQ(t.level(0), -INFINITY);
        // The second source sets no limit of its own, so its echo depends on the listener's.
        EXPECT_EQ(t.level(1) > -30, listenersLimit > 1);
    }
}

/// Two corridors side by side, joined at one end, 15 m away: what one of them sees, the other
/// doesn't.
TEST(IndirectTracing, FindsAWayAroundCornersThatOpensLater) {
    const auto level = [](bool isShutAtFirst, bool followsAllPaths) {
        ReflectingScene t(false);
        t.setFlag(qevAudioContextFlag_AdaptiveIRLength, !followsAllPaths);
        t.setPaths(500);
        t.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 40);
        const qevAudioMaterial stone = t.material({0.95f});
        t.addMesh(meshes::box({-5, -2, -2}, {5, 2, 18}), stone);
        // Leaves a passage between z = 15 and 18, which the door below fills.
        t.addMesh(meshes::box({-1.5f, -2, -2}, {1.5f, 2, 15}), stone);
        t.addListener({3, 0, 0});
        t.addSource({-3, 0, 0});
        const qevAudioObject door = t.addMesh(meshes::box({-1.5f, -2, 15}, {1.5f, 2, 18}), stone);
        // The door is built in both cases and taken away before the first update here, so the two
        // scenes differ in when the way opens, not in how they were made.
        if (!isShutAtFirst) qevAudio_SceneRemoveObject(t.scene, door);
        for (int i = 0; i < 3; ++i) t.update();
        if (isShutAtFirst) qevAudio_SceneRemoveObject(t.scene, door);
        for (int i = 0; i < 50; ++i) t.update();
        return 10 * std::log10(t.energy());
    };
    // The reference follows all paths with the way open from the start. The adaptive scene has to
    // come within 1 dB of it although the way opened late.
    EXPECT_NEAR(level(true, false), level(false, true), 1);
}

/// Two listeners and two sources, each pair on its own.
struct Crowd : ReflectingScene {
    Crowd() : ReflectingScene(true) {
        setFlag(qevAudioContextFlag_SourceClustering, false);
        setPaths(100);
        setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 20);
        addMesh(meshes::box({-4, -2, -3}, {4, 2, 3}), material({0.7f}));
        for (float x : {-1.0f, 1.0f}) {
            addListener({x, 0, -2});
            addSource({x, 0, 2});
        }
    }
};

TEST(IndirectTracing, EmptiesExactlyThePairsThatAreToHaveNoReflections) {
    const struct {
        void (*turnOff)(Crowd&);
        // Pairs are ordered by listener and then by source, so the index is 2 × listener + source.
        // Without listener 0, pairs 0 and 1 fall silent; without source 0, pairs 0 and 2.
        std::array<bool, 4> isHeard;
    } cases[] = {
        {[](Crowd& t) { t.setFlag(qevAudioContextFlag_IndirectPaths, false); }, {0, 0, 0, 0}},
        {[](Crowd& t) { t.scene->listeners[0]->flags &= ~qevAudioListenerFlag_IndirectPaths; },
         {0, 0, 1, 1}},
        {[](Crowd& t) { t.scene->sources[0]->flags &= ~qevAudioSourceFlag_IndirectPaths; },
         {0, 1, 0, 1}}};
    for (const auto& [turnOff, isHeard] : cases) {
        Crowd t;
        // Fills the four pairs first, so that the second update has something to empty.
        t.update();
        turnOff(t);
        t.update();
        for (uint32_t i = 0; i < 4; ++i) {
            EXPECT_EQ(t.energy(0, i) > 1, isHeard[i]) << i;
            // The bins have to go as well, not just their energy.
            EXPECT_EQ(t.pair(i).binnedIR.binCount > 0, isHeard[i]) << i;
        }
    }
}

TEST(IndirectTracing, StillTracesWhenTheQualityLeavesSourcePathsNoSegment) {
    ReflectingScene t(true);
    t.setProperty(qevAudioContextProperty_QualityScale, 0.05f);
    t.addRoundRoom(0.5f);
    t.addListener();
    t.addSource();
    t.update();
    // Listener paths alone give 7.96.
    EXPECT_NEAR(10 * std::log10(t.energy() / 7.96), 0, 3);
}

TEST(IndirectTracing, RepeatsWithAFixedSeed) {
    Crowd first, second;
    first.update();
    second.update();
    // Compared exactly, for the last of the four pairs.
    EXPECT_EQ(first.energy(0, 3), second.energy(0, 3));
}

TEST(IndirectTracing, AllocatesNothingOnceItsBuffersHaveGrown) {
    Crowd t;
    t.update();
    Workers workers;
    workers.prepare(t.internal().settings);
    IndirectTracing tracing(workers);
    const auto traceTheSame = [&] {
        // The same seed leads to the same paths, so the second run needs no larger buffers than
        // the first.
        workers[0].seed(1);
        tracing.trace(t.asyncCopy());
    };
    traceTheSame();
    // Starts counting after the first run, in which the buffers may grow.
    const AllocationCount count;
    traceTheSame();
    EXPECT_EQ(count.sinceStart(), 0u);
}

} // namespace
} // namespace qeva
