/*
 * Drives whole updates and checks what each kind of step may touch. A light refresh renews the
 * caller's copy and adds up its time, while a full update also takes over settings, publishes
 * results, adapts the quality and hands the scene to the background half. Several tests write
 * measured times or a quality into the scene between two updates, because the next update reads
 * what the one before left there. Others watch memory, random seeds, worker threads and the
 * processor's floating-point mode.
 */
#include <gtest/gtest.h>
#include <xmmintrin.h>

#include <set>

#include "engine/AudioSceneResultSet.h"
#include "engine/Quality.h"
#include "engine/TestScene.h"
#include "platform/AllocationCount.h"

namespace {

using namespace qeva;

TEST(SceneUpdate, AddsUpTheTimeOfLightRefreshesAndRefusesABadOne) {
    TestScene t;
    t.update();
    t.refreshLightly(0.01f);
    // A negative time is accepted but adds nothing, so the sum is 0.01 + 0 + 0.02.
    t.refreshLightly(-5);
    t.refreshLightly(0.02f);
    // One infinity or NaN in the sum would spoil it for good, so these are turned away before they
    // are added. The unchanged sum below shows it.
    for (float seconds : {NAN, INFINITY, -INFINITY}) {
        EXPECT_EQ(qevAudio_SceneUpdate(t.scene, seconds), qevAudioError_InvalidParam);
        EXPECT_EQ(qevAudio_SceneUpdateAsync(t.scene, seconds), qevAudioError_InvalidParam);
        EXPECT_FALSE(t.context->update(seconds, nullptr));
    }
    EXPECT_FLOAT_EQ(t.internal().elapsed, 0.03f);
    t.update();
    EXPECT_EQ(t.internal().elapsed, 0);
}

TEST(SceneUpdate, LeavesSettingsResultsAndTheBackgroundsCopyAloneInALightRefresh) {
    // Declared before the scene that points to it, so that it is still there when the scene is
    // destroyed.
    AudioSceneResultSet results;
    results.setFlags(qevAudioSceneResultFlag_Statistics);
    TestScene t;
    t.scene->results = &results;
    t.update();
    const float syncTime = results.readable().syncTime;
    EXPECT_GT(syncTime, 0);

    t.addSource();
    // A speed of 343 marks the new air. The caller's copy has it after the light refresh, and the
    // background's only after the full update.
    t.useIdealAir();
    t.setProperty(qevAudioContextProperty_DirectRayCount, 7);
    t.refreshLightly();
    EXPECT_EQ(t.syncCopy().sources.size(), 1u);
    EXPECT_EQ(t.syncCopy().medium<4>().speed, 343);
    EXPECT_EQ(t.asyncCopy().sources.size(), 0u);
    EXPECT_NE(t.asyncCopy().medium<4>().speed, 343);
    EXPECT_EQ(t.asyncCopy().settings.directRayCount, 500u);
    EXPECT_EQ(results.readable().syncTime, syncTime);
    // Neither result may have been written. The counts are unsigned, so their sum is zero only if
    // both are.
    EXPECT_EQ(results.readable().sourceCount + results.written().sourceCount, 0u);
    EXPECT_EQ(results.written().syncTime, 0);

    t.update();
    EXPECT_EQ(t.asyncCopy().medium<4>().speed, 343);
    EXPECT_EQ(t.asyncCopy().settings.directRayCount, 7u);
    EXPECT_EQ(results.readable().activeSourceCount, 1u);
}

TEST(SceneUpdate, MovesTheQualityTowardsItsBudget) {
    UpdateSettings settings;
    EXPECT_EQ(adaptQuality(settings, 0.5f, 2, 1), 1) << "switched off";
    settings.flags = qevAudioContextFlag_AdaptiveQuality;
    // Time within the budget keeps or raises the quality, and twice the budget takes a fifth off
    // it. A budget of zero or less gives the floor of 0.01 instead of a division by zero, and 2 is
    // the ceiling.
    const struct {
        float quality, time, budget, next;
    } cases[] = {{0.5f, 0, 1, 1},  {0.5f, 1, 1, 0.5f},   {1, 2, 1, 0.8f},
                 {1, 1, 0, 0.01f}, {1, 0.1f, -1, 0.01f}, {1.9f, 0.1f, 1, 2}};
    for (const auto& each : cases)
        EXPECT_FLOAT_EQ(adaptQuality(settings, each.quality, each.time, each.budget), each.next)
            << &each - cases;
}

TEST(SceneUpdate, GivesEachHalfItsOwnBudget) {
    TestScene t;
    t.setFlag(qevAudioContextFlag_AdaptiveQuality, true);
    t.setProperty(qevAudioContextProperty_TimeBudgetFraction, 0.5f);
    t.update();
    // These times replace those that the first update measured. An overrun by two gives 0.8 for
    // the caller's half, and one by five gives 0.5 for the background's, so neither budget leaks
    // into the other.
    t.internal().syncTime = 0.0005f;     // twice its 0.25 ms
    t.internal().renderTime = 0.005f;    // leaves 20 of 25 ms,
    t.internal().propagationTime = 0.1f; // and this is five times that
    t.update();
    EXPECT_FLOAT_EQ(t.syncCopy().quality, 0.8f);
    EXPECT_FLOAT_EQ(t.asyncCopy().quality, 0.5f);
}

/// While nothing is reflected, a higher one lets more sounds be convolved.
TEST(SceneUpdate, ReflectionsReturnAtTheQualityThatTheyHad) {
    qevAudioSceneConfiguration ownRays{};
    // These functions record no hit. A scene that has them may still reflect without any object,
    // as its geometry is the application's own affair.
    ownRays.traceRayFirstHit = ownRays.traceRayAnyHit = [](auto*, qevAudioRay*) {};
    ownRays.getRayMaterial = [](auto*) -> qevAudioMaterial { return nullptr; };
    // The base is built before these members, so their initialisers can already call its methods,
    // and they run in the order in which they stand.
    struct Room : TestScene {
        using TestScene::TestScene;
        GeometricAudioSource* source = addSource({1, 0, 0});
        GeometricAudioListener* listener = addListener();
        qevAudioObject walls = addMesh(meshes::box({-5, -5, -5}, {5, 5, 5}));
    };
    // The toggles undo themselves, so one function both takes the reflections away and brings them
    // back.
    const auto toggleSource = [](Room& t) { t.source->flags ^= qevAudioSourceFlag_Enabled; };
    const struct {
        const char* without;
        void (*toggle)(Room&);
        const qevAudioSceneConfiguration* rays = nullptr;
    } cases[] = {
        {"the context's flag",
         [](Room& t) {
             const bool isOn = t.context->getFlags() & qevAudioContextFlag_IndirectPaths;
             t.setFlag(qevAudioContextFlag_IndirectPaths, !isOn);
         }},
        {"the listener's",
         [](Room& t) { t.listener->flags ^= qevAudioListenerFlag_IndirectPaths; }},
        {"the source's", [](Room& t) { t.source->flags ^= qevAudioSourceFlag_IndirectPaths; }},
        {"walls", [](Room& t) { t.walls->flags ^= qevAudioObjectFlag_Enabled; }},
        {"a source", toggleSource},
        {"a source, in a scene without objects", toggleSource, &ownRays}};
    for (const auto& [without, toggle, rays] : cases) {
        Room t(TestScene::repeatable(), rays);
        if (rays) t.walls->flags = 0;
        t.setFlag(qevAudioContextFlag_AdaptiveQuality, true);
        t.update();
        // The quality is set to 0.2 and the time to exactly the budget, so an update with
        // reflections would leave it there. The first one without them must start from the same
        // value.
        t.asyncCopy().quality = 0.2f;
        t.internal().propagationTime = 0.05f; // as long as it may take
        t.internal().renderTime = 0.0f;
        toggle(t);
        t.update();
        EXPECT_FLOAT_EQ(t.asyncCopy().quality, 0.2f) << without << ": it goes on from there";
        // Without reflections the quality climbs from 0.2 past 0.3. This rise must not carry over
        // once they are back.
        for (int i = 0; i < 20; ++i) {
            t.internal().propagationTime = t.internal().renderTime = 0.001f; // however busy it is
            t.update();
        }
        EXPECT_GT(t.asyncCopy().quality, 0.3f) << without;
        toggle(t);
        t.internal().renderTime = 0.0f;
        // The value from before the pause returns, and the time measured during the pause has no
        // say in it.
        t.update();
        EXPECT_FLOAT_EQ(t.asyncCopy().quality, 0.2f) << without;
        // Adapting has resumed: twice the budget takes 0.2 down to 0.2 · 0.8 = 0.16, below the
        // limit of 0.17.
        t.internal().propagationTime = 0.1f; // and now twice that
        t.update();
        EXPECT_LT(t.asyncCopy().quality, 0.17f) << without;
    }
}

// The second scene gets the flag only after its first update, when its generator already has a
// seed. The fixed one must not replace it.
TEST(SceneUpdate, SeedsAScenesGeneratorAtItsFirstSnapshotOnly) {
    TestScene fixed, late(InternalSettings::defaults);
    late.update();
    late.setFlag(qevAudioContextFlag_FixedRandomSeed, true);
    late.update();
    EXPECT_NE(late.internal().callerData.random.state.s0, 1085478798u);

    math::RandomFloats& random = fixed.internal().callerData.random;
    fixed.update();
    EXPECT_EQ(random.state.s0, 1085478798u);
    EXPECT_EQ(random.state.s1, 1806807610145173u);
    // A draw moves the generator on, so that seeding it again in the next update would show as the
    // old state.
    random.next();
    fixed.update();
    EXPECT_NE(random.state.s0, 1085478798u);
}

TEST(SceneUpdate, LeavesAnOldMeshForTheBackgroundHalfToFree) {
    TestScene t;
    const meshes::Faces box = meshes::box({0, 0, 0}, {1, 1, 1});
    auto* mesh = static_cast<GeometricAudioMesh*>(t.addMesh(box)->geometry);
    t.update();
    // Weak pointers watch the meshes without keeping them alive.
    const Weak<SurfaceMesh> handedOver = mesh->surfaceMesh;
    meshes::upload(mesh, box);
    t.refreshLightly();
    const Weak<SurfaceMesh> refreshed = mesh->surfaceMesh;
    meshes::upload(mesh, box);
    t.refreshLightly();

    // Only the handing over is done here, without the background half. The mesh that the
    // background had and the one that only light refreshes saw must both survive it, so that
    // freeing them does not fall to the caller.
    t.syncCopy().handOver(t.asyncCopy());
    EXPECT_FALSE(handedOver.expired() || refreshed.expired());
    t.update();
    EXPECT_TRUE(handedOver.expired() && refreshed.expired());
}

TEST(SceneUpdate, AllocatesNothingWhileObjectsMove) {
    HRTF empty;
    TestScene t;
    const qevAudioGeometry geometries[] = {meshes::mesh(t.context, meshes::box({}, {1, 1, 1})),
                                           meshes::sphere(t.context, {}, 1)};
    for (int i = 0; i < 200; ++i) t.addObject(geometries[i % 2]);
    for (int i = 0; i < 10; ++i) t.addSource()->geometry = geometries[i % 2];
    // A set that gives no directivity is included, since trying it again at each update could
    // allocate too.
    t.scene->sources[0]->directivity = &empty;
    // The first update may allocate. It brings lists, entries and trees to the size that the
    // rounds below must manage with.
    t.update();

    math::RandomFloats random(1);
    const AllocationCount count;
    for (int round = 0; round < 20; ++round) {
        // Depths from 1 to 10,000, spread evenly over the powers of ten, change the order and the
        // extent of the objects a lot from round to round.
        for (AudioObject* object : t.scene->objects)
            object->transform.translation = {100 * random.next(), 0, std::pow(1e4f, random.next())};
        t.refreshLightly();
        t.update();
    }
    EXPECT_EQ(count.sinceStart(), 0u);
}

// The steps go up and down on purpose: records must stay at their address while the number of
// workers changes, since the first worker's is compared after each step.
TEST(Workers, FollowTheThreadCountAndKeepTheirRecords) {
    UpdateSettings settings;
    settings.flags = qevAudioContextFlag_FixedRandomSeed;
    Workers workers, others;
    const WorkerThreadData* first = nullptr;
    // One worker runs on the calling thread and needs no pool. Going back from four to one leaves
    // the four threads waiting, while a change to another number above one resizes the pool.
    const size_t steps[][2] = {{1, 0}, {4, 4}, {1, 4}, {2, 2}, {20, 20}}; // workers, threads
    for (const auto& [count, threads] : steps) {
        settings.threadCount = count;
        workers.prepare(settings);
        EXPECT_EQ(workers.count(), count);
        EXPECT_EQ(workers.isInline(), count == 1);
        EXPECT_EQ(workers.pool().getThreadCount(), threads);
        if (!first) first = &workers[0];
        EXPECT_EQ(&workers[0], first);
    }

    // This set goes to 20 workers in one step, the other got there through four other counts. With
    // the fixed seed a worker's generators must depend on its index and not on that history.
    others.prepare(settings);
    std::set<uint64_t> states;
    for (size_t i = 0; i < 20; ++i) {
        EXPECT_EQ(workers[i].random.state.s0, others[i].random.state.s0);
        EXPECT_EQ(workers[i].indirect.random.state.s0, others[i].indirect.random.state.s0);
        // Two generators for each of 20 workers make 40 states. A smaller set would mean that two
        // of them draw the same numbers.
        states.insert({workers[i].random.state.s0, workers[i].indirect.random.state.s0});
    }
    EXPECT_EQ(states.size(), 40u);
}

TEST(SceneUpdate, RunsBothHalvesWithoutDenormalNumbers) {
    // Bits 15 and 6 of the SSE control register: results too small for a normal float are flushed
    // to zero, and such inputs are read as zero.
    constexpr unsigned flags = 0x8040;
    static unsigned seen;
    TestScene t;
    t.addSource();
    // The first half allocates the source's entry, and the second a worker's record.
    seen = flags;
    // Each allocation takes a sample of the register of the thread it happens on. The samples are
    // combined with AND, so a single one without a flag clears it for good.
    const auto before = std::exchange(Allocator::allocator, [](size_t bytes) {
        seen &= _mm_getcsr();
        return std::malloc(bytes);
    });
    t.update();
    Allocator::allocator = before;
    EXPECT_EQ(seen, flags);
    // The mode belongs to the update alone. The caller's own arithmetic must find the register as
    // it was before.
    EXPECT_EQ(_mm_getcsr() & flags, 0u);
}

} // namespace
