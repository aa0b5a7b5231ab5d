/*
 * Runs the exported functions from several threads at once and checks what is left or seen
 * afterwards. In the first test two threads make and destroy sources and listeners while a third
 * makes, updates and destroys scenes in the same context; once they have joined, the counts of
 * these objects must be back at zero. In the second, one thread keeps updating a scene while the
 * main thread locks its result, reads it twice and compares the two readings.
 */
#include "engine/GeometricAudioContext.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "platform/CountingAllocator.h"

namespace {

constexpr int rounds = 500;

TEST(GeometricAudioContextThreads, CreateAndDestroyWhileScenesUpdate) {
    CountingAllocator counting;
    qevAudioPropagationContext context;
    qevAudio_CreateContext2(&context, nullptr);
    // Set before the threads start, so that the updating thread can't find zero and leave before a
    // creator has begun.
    std::atomic<int> creators = 2;

    const auto create = [&] {
        const float pose[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1};
        for (int i = 0; i < rounds; ++i) {
            std::vector<qevAudioSource> sources(10);
            for (qevAudioSource& source : sources) {
                qevAudio_CreateSource(context, &source, nullptr);
                qevAudio_SourceSetTransform(source, pose);
            }
            qevAudioListener listener;
            qevAudio_CreateListener(context, &listener, nullptr);
            // Goes from 1 to 500, so a setting of the context changes while another thread may be
            // in an update.
            qevAudio_ContextSetPropertyf(context, qevAudioContextProperty_DirectRayCount,
                                         float(i + 1));
            for (qevAudioSource source : sources) qevAudio_DestroySource(source);
            qevAudio_DestroyListener(listener);
        }
        --creators;
    };
    const auto update = [&] {
        while (creators > 0) {
            qevAudioScene scenes[2];
            for (qevAudioScene& scene : scenes) qevAudio_CreateScene(context, &scene, nullptr);
            qevAudio_SceneUpdate(scenes[0], 0.01f);
            for (qevAudioScene scene : scenes) qevAudio_SceneUpdateAsync(scene, 0.01f);
            qevAudio_SceneUpdate(scenes[1], 0.01f);
            // Nothing waits for this update, so the scene may be destroyed while it is still
            // running.
            qevAudio_SceneUpdateAsync(scenes[1], 0.01f);
            for (qevAudioScene scene : scenes) qevAudio_DestroyScene(scene);
        }
    };
    std::thread threads[] = {std::thread(create), std::thread(create), std::thread(update)};
    for (std::thread& thread : threads) thread.join();

    EXPECT_EQ(context->getSourceCount(), 0u);
    EXPECT_EQ(context->getListenerCount(), 0u);
    EXPECT_EQ(context->getSceneCount(), 0u);
    qevAudio_DestroyContext2(context);
}

/// While an update publishes as fast as it can, what a reader has locked must not move.
TEST(GeometricAudioContextThreads, LockedResultsStay) {
    qevAudioPropagationContext context;
    qevAudioScene scene;
    qevAudioSource source;
    qevAudioSceneResult result;
    qevAudio_CreateContext2(&context, nullptr);
    qevAudio_CreateScene(context, &scene, nullptr);
    qevAudio_CreateSource(context, &source, nullptr);
    qevAudio_CreateSceneResult(&result);
    qevAudio_SceneResultSetFlags(result, qevAudioSceneResultFlag_Statistics);
    qevAudio_SceneSetResult(scene, result);

    std::atomic<bool> reading = true;
    std::thread updates([&] {
        while (reading) {
            // The same source is added again before each update, which has to change the reported
            // count, or the loop below wouldn't end.
            qevAudio_SceneAddSource(scene, source);
            qevAudio_SceneUpdateAsync(scene, 0.01f);
        }
    });
    const auto countSources = [&] {
        float count = 0;
        qevAudio_SceneResultGetPropertyf(result, qevAudioSceneResultProperty_SourceCount, &count);
        return count;
    };
    float last = 0;
    // Counts readings that differ from the one before, so that the lock has met 100 new results
    // and not the same one many times. A failure ends the loop too.
    for (int changes = 0; changes < 100 && !HasFailure();) {
        qevAudio_SceneResultLock(result);
        const float count = countSources();
        // Leaves the other thread time to publish between the two readings under one lock.
        std::this_thread::sleep_for(std::chrono::microseconds(10));
        EXPECT_EQ(countSources(), count);
        qevAudio_SceneResultUnlock(result);
        std::this_thread::sleep_for(std::chrono::microseconds(10));
        changes += count != last;
        last = count;
    }
    // The thread has to end before the context goes, because it updates a scene of that context.
    reading = false;
    updates.join();
    qevAudio_DestroyContext2(context);
    qevAudio_DestroySceneResult(result);
}

} // namespace
