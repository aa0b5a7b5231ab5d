/*
 * Copies the counts and times that the two halves of an update left in the scene into the result
 * now being written. Both functions ask wantedStatistics() first and do nothing if it gives null.
 * They measure nothing, so each must run after its half has stored its times.
 */
#include "engine/UpdateStatistics.h"

#include "engine/AudioScene.h"
#include "engine/AudioSceneResultSet.h"

namespace qeva {

namespace {

/// The result to write statistics into, if the application asks for them.
SceneResult* wantedStatistics(const Scene& scene) {
    if (!scene.results) return nullptr;
    SceneResult& result = scene.results->written();
    return result.flags & qevAudioSceneResultFlag_Statistics ? &result : nullptr;
}

} // namespace

void writeSyncStatistics(const GeometricAudioScene& scene) {
    SceneResult* result = wantedStatistics(*scene.internal);
    if (!result) return;
    const PropagationScene& copy = scene.internal->syncCopy;
    // Totals come from the application's lists, active counts from the copy that the synchronous
    // half worked on.
    result->listenerCount = scene.listeners.size();
    result->activeListenerCount = copy.listeners.size();
    result->sourceCount = scene.sources.size();
    result->activeSourceCount = copy.sources.size();
    result->objectCount = scene.objects.size();
    result->activeObjectCount = copy.objects().size();
    result->syncTime = scene.internal->syncTime;
}

void writeAsyncStatistics(const Scene& scene, float renderLoad) {
    SceneResult* result = wantedStatistics(scene);
    if (!result) return;
    result->asyncTime = scene.propagationTime + scene.renderTime;
    result->renderLoad = renderLoad;
}

} // namespace qeva
