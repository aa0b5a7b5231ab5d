#pragma once

#include "platform/ThreadPool.h"
#include "scene/PropagationScene.h"
#include "scene/SceneEntries.h"
#include "scene/WorkerThreadData.h"
#include "scene/pairs/ScenePairs.h"

namespace qeva {

class GeometricAudioContext;
struct Scene;

/// The background half of a scene's update, as a job for the engine's thread.
class SceneUpdateJob : public ThreadPool::Job {
public:
    SceneUpdateJob(GeometricAudioContext& context, Scene& scene);
    void execute() override;

private:
    GeometricAudioContext& context_;
    Scene& scene_;
};

/// What the engine keeps of a scene from one update to the next. Tracing, impulse responses and
/// rendering work on this and never on the application's objects.
struct Scene {
    Scene(GeometricAudioContext& context, const SceneConstants& constants,
          const qevAudioSceneConfiguration* configuration);

    /// Begins a full update, while no background half runs: takes what both halves will go by, and
    /// returns the seconds since the last one.
    float takeSnapshot(const UpdateSettings& live, AudioSceneResultSet* wantedResults);
    /// Then, for what `syncCopy` holds now: the background half's quality. Without reflections that
    /// half costs next to nothing. By a quality that this has raised, the first one with
    /// reflections would take seconds, so they return at the quality that they had.
    void chooseQuality();

    // --- Changed only between two background halves ---

    UpdateSettings settings;
    /// What the update fills; null when the application doesn't ask for results.
    AudioSceneResultSet* results = nullptr;
    bool hasSnapshot = false;
    bool hasReflections = false;
    /// While there are none: the background half's quality and `propagationTime` with the last.
    float reflectionQuality = 1, reflectionTime = 0;

    // --- Of the thread that calls the updates ---

    PropagationScene syncCopy;
    SceneEntries<SceneSourceData> sourceEntries;
    SceneEntries<SceneListenerData> listenerEntries;
    /// `PropagationPair` says which of a pair's fields are the background's.
    ScenePairs pairs;
    WorkerThreadData callerData;
    DirectIR ownDirectIR; ///< a source's own record while it is traced
    /// Seconds since the last full update. The first counts as one interval after another.
    float elapsed = settings.updateInterval;
    float timeStep = 0; ///< seconds since the last update, be that full or light
    float syncTime = 0; ///< seconds that the last synchronous half took

    // --- Of the background half while it runs ---

    PropagationScene asyncCopy;
    float propagationTime = 0; ///< seconds that the last one took up to its results,
    float renderTime = 0;      ///< and for the renderer after that

    /// From the start of an update's background half to its end.
    Atomic<bool> isUpdating = false;
    SceneUpdateJob updateJob;
    ThreadPool::Deadline updateDeadline;
};

} // namespace qeva
