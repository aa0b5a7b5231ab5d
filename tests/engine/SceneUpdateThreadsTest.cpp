/*
 * Checks that a scene can be changed, queried and shared while the background half of its update
 * runs on other threads. The gate swaps in an allocator that makes threads other than the holder
 * spin, so an update can be frozen halfway. The order is to hold, start an asynchronous update,
 * wait until a thread is caught, act on the scene, and let go. The last test has no gate and runs
 * two scenes against each other from two threads.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "engine/AudioSceneResultSet.h"
#include "engine/TestScene.h"
#include "hrtf/HarmonicSets.h"
#include "platform/CountingAllocator.h"

namespace {

using namespace qeva;

/// Stops every other thread at its next allocation, from `hold` until `letGo`.
class AllocationGate {
public:
    AllocationGate() { Allocator::allocator = allocate; }
    ~AllocationGate() { Allocator::allocator = std::malloc; }

    void hold() {
        // The flag is static and outlives a test, so an old `true` would let waitForAThread()
        // return before a thread is caught.
        isWaiting_ = false;
        holder_ = std::this_thread::get_id();
    }
    void waitForAThread() const {
        while (!isWaiting_) std::this_thread::yield();
    }
    // A default id stands for no thread, so all may pass. It needs no memory itself, so a thread
    // that isn't the holder can call it too.
    void letGo() { holder_ = std::thread::id(); }

private:
    static void* allocate(size_t bytes) {
        const auto mayPass = [](std::thread::id holder) {
            return holder == std::thread::id() || holder == std::this_thread::get_id();
        };
        // The holder is read anew on each turn, so a waiting thread notices letGo().
        while (!mayPass(holder_)) {
            isWaiting_ = true;
            std::this_thread::yield();
        }
        return std::malloc(bytes);
    }

    // Static because the allocator hook is a plain function pointer, which carries no object.
    static inline std::atomic<std::thread::id> holder_;
    static inline std::atomic<bool> isWaiting_;
};

qevAudioHRTF makeHRTF(qevAudioPropagationContext context, size_t order) {
    qevAudioHRTF hrtf;
    qevAudio_CreateHRTF(context, &hrtf);
    *hrtf = randomHarmonicSet(order, HRTF::Domain::Time);
    return hrtf;
}

TEST(SceneUpdateThreads, TheGameGoesOnWhileTheBackgroundHalfIsHeld) {
    AllocationGate gate;
    AudioSceneResultSet results;
    results.setFlags(qevAudioSceneResultFlag_Statistics);
    TestScene t(TestScene::repeatable(4, 1, 1));
    t.scene->results = &results;
    t.addSource({1, 0, 0});
    GeometricAudioListener* listener = t.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
    const qevAudioHRTF oldHRTF = makeHRTF(t.context, 1), newHRTF = makeHRTF(t.context, 2);
    listener->hrtf = oldHRTF;
    const qevAudioGeometry room = t.addMesh(meshes::box({-5, -5, -5}, {5, 5, 5}))->geometry;

    gate.hold();
    qevAudio_SceneUpdateAsync(t.scene, 0.05f);
    gate.waitForAThread();

    // None of this may reach the held update, which still counts 1 source and 1 object at the end.
    // The next one counts 1 + 100 and 1 + 1.
    for (int i = 0; i < 100; ++i) t.addSource({float(i % 10) / 4, float(i / 10) / 4, 2});
    t.addObject(meshes::sphere(t.context, {0, 3, 0}, 1));
    meshes::upload(room, meshes::box({-8, -8, -8}, {8, 8, 8}));
    qevAudio_ListenerSetHRTF(listener, newHRTF);
    qevAudio_DestroyHRTF(oldHRTF);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(qevAudio_SceneUpdateAsync(t.scene, 0.01f), 0);

    // A hit shortens tMax from 100. Downwards it becomes 8 and not 5, so the uploaded box already
    // counts; upwards the new sphere begins at 3 - 1 = 2.
    qevAudioRay down{{}, {0, -1, 0}, 0, 100, 0, 0, {}, 0, 0, {}, 0}, up = down;
    up.direction[1] = 1;
    EXPECT_TRUE(qevAudio_SceneTraceRayFirstHit(t.scene, &down));
    EXPECT_FLOAT_EQ(down.tMax, 8);
    EXPECT_TRUE(qevAudio_SceneTraceRayFirstHit(t.scene, &up));
    EXPECT_FLOAT_EQ(up.tMax, 2);
    float absorption = 0;
    qevAudio_MaterialGetFrequency(qevAudio_SceneGetRayMaterial(t.scene, &up),
                                  qevAudioMaterialProperty_Absorption, 1000, &absorption);
    EXPECT_FLOAT_EQ(absorption, 0.1f);

    gate.letGo();
    qevAudio_SceneFinishUpdate(t.scene);
    EXPECT_EQ(results.readable().activeSourceCount, 1u);
    EXPECT_EQ(results.readable().activeObjectCount, 1u);
    t.update();
    EXPECT_EQ(results.readable().activeSourceCount, 101u);
    EXPECT_EQ(results.readable().activeObjectCount, 2u);
    qevAudio_DestroyHRTF(newHRTF);
}

TEST(SceneUpdateThreads, AResultThatIsReplacedIsNoLongerWritten) {
    AllocationGate gate;
    AudioSceneResultSet old, next;
    old.setFlags(qevAudioSceneResultFlag_Statistics);
    TestScene t(TestScene::repeatable(4, 1, 1));
    qevAudio_SceneSetResult(t.scene, &old);
    t.addSource({1, 0, 0});
    t.addListener();

    gate.hold();
    qevAudio_SceneUpdateAsync(t.scene, 0.05f);
    gate.waitForAThread();
    qevAudio_SceneSetResult(t.scene, &old); // the same one again waits for nothing

    // The main thread blocks in the next call, so another one has to open the gate. The 50 ms let
    // it get there first.
    const std::jthread opener([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        gate.letGo();
    });
    EXPECT_EQ(qevAudio_SceneSetResult(t.scene, &next), qevAudioSuccess);
    EXPECT_FALSE(t.internal().isUpdating);
    EXPECT_EQ(old.readable().activeSourceCount, 1u);
}

TEST(SceneUpdateThreads, TwoScenesShareGeometryAnHRTFAndTheWorkers) {
    CountingAllocator counting;
    TestScene t(TestScene::repeatable(4, 1, 1));
    for (auto rays :
         {qevAudioContextProperty_ListenerRayCount, qevAudioContextProperty_SourceRayCount,
          qevAudioContextProperty_ListenerMaxPathSegments})
        t.setProperty(rays, 10);
    const meshes::Faces box = meshes::box({-5, -5, -5}, {5, 5, 5});
    const qevAudioGeometry room = meshes::mesh(t.context, box, meshes::material(t.context, 0.5f));
    const qevAudioGeometry ball = meshes::sphere(t.context, {0, 3, 0}, 1);
    const qevAudioHRTF hrtf = makeHRTF(t.context, 1);
    GeometricAudioSource* shared = t.addSource({1, 0, 0});
    shared->directivity = hrtf;

    qevAudioScene scenes[2] = {t.scene};
    qevAudio_CreateScene(t.context, &scenes[1], nullptr);
    qevAudio_SceneAddSource(scenes[1], shared);
    for (qevAudioScene scene : scenes) {
        for (qevAudioGeometry geometry : {room, ball})
            meshes::addObject(t.context, scene, geometry);
        qevAudioListener listener;
        qevAudio_CreateListener(t.context, &listener, nullptr);
        qevAudio_ListenerSetHRTF(listener, hrtf);
        qevAudio_SceneAddListener(scene, listener);
    }

    const auto update = [&](qevAudioScene scene, bool leads) {
        // Each count lasts 25 passes, so passes 175 to 199 ask for 1e9 again, and the 64 read at
        // the end is the upper limit.
        const float threadCounts[] = {1, 4, 2, 1e9f};
        for (int i = 0; i < 200; ++i) {
            if (leads) t.setProperty(qevAudioContextProperty_ThreadCount, threadCounts[i / 25 % 4]);
            // The shared mesh is replaced 20 times while the other scene uses it.
            if (!leads && i % 10 == 0) meshes::upload(room, box);
            (i % 3 ? qevAudio_SceneUpdateAsync : qevAudio_SceneUpdate)(scene, 0.01f);
        }
    };
    std::thread other(update, scenes[1], false);
    update(scenes[0], true);
    other.join();

    float threadCount = 0;
    qevAudio_ContextGetPropertyf(t.context, qevAudioContextProperty_ThreadCount, &threadCount);
    EXPECT_EQ(threadCount, 64);
    // Pass 199 is asynchronous, as 199 % 3 is 1, so background work may outlast the join.
    t.context->finishUpdate(nullptr);
    qevAudio_DestroyHRTF(hrtf);
}

} // namespace
