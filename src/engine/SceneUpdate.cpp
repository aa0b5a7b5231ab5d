#include "engine/AudioSceneResultSet.h"
#include "engine/GeometricAudioContext.h"
#include "scene/Tuning.h"

// An update has two halves. The first runs on the caller's thread and reads the application's
// objects. The second works on what the first has left in the scene's `Scene`, and may run in the
// background.

namespace qeva {

namespace {

/// The half to write statistics into, if the application asks for them.
SceneResult* wantedStatistics(const Scene& scene) {
    if (!scene.results) return nullptr;
    SceneResult& result = scene.results->written();
    return result.flags & qevAudioSceneResultFlag_Statistics ? &result : nullptr;
}

float secondsSince(Time start) { return float((Time::getCurrent() - start).seconds()); }

} // namespace

bool GeometricAudioContext::update(float, AudioScene* scene) { return updateScenes(scene, false); }

bool GeometricAudioContext::updateAsync(float, AudioScene* scene) {
    return updateScenes(scene, true);
}

void GeometricAudioContext::finishUpdate(AudioScene* scene) {
    if (!scene)
        updatePool_.finishJobs();
    else if (scene->context != this)
        scene->context->finishUpdate(scene);
    else
        static_cast<GeometricAudioScene*>(scene)->internal.updateDeadline.wait();
}

bool GeometricAudioContext::updateScenes(AudioScene* scene, bool inBackground) {
    if (scene && scene->context != this) return false;
    if (scene)
        updateScene(static_cast<GeometricAudioScene&>(*scene), inBackground);
    else
        for (GeometricAudioScene* each : scenes_.list()) updateScene(*each, inBackground);
    return true;
}

void GeometricAudioContext::updateScene(GeometricAudioScene& scene, bool inBackground) {
    Scene& internal = scene.internal;
    if (internal.isUpdating) {
        if (inBackground) return;
        internal.updateDeadline.wait();
    }

    internal.settings = settings_.live;
    internal.results = scene.results;
    updateSceneSync(scene);

    internal.isUpdating = true;
    if (inBackground)
        runAfterUpdates(internal.updateJob);
    else
        updateSceneAsync(internal);
}

void GeometricAudioContext::updateSceneSync(const GeometricAudioScene& scene) {
    const Time start = Time::getCurrent();

    if (SceneResult* result = wantedStatistics(scene.internal)) {
        result->listenerCount = scene.listeners.size();
        result->sourceCount = scene.sources.size();
        result->objectCount = scene.objects.size();
        result->syncTime = secondsSince(start);
    }
}

void GeometricAudioContext::updateSceneAsync(Scene& scene) {
    {
        std::lock_guard lock(updateLock_);
        const Time start = Time::getCurrent();

        if (SceneResult* result = wantedStatistics(scene)) result->asyncTime = secondsSince(start);
        if (scene.results) scene.results->publish();
    }
    scene.isUpdating = false;
}

/// Runs the job at once if the system has no thread to give.
void GeometricAudioContext::runAfterUpdates(ThreadPool::Job& job) {
    if (updatePool_.getThreadCount() == 0) updatePool_.setThreadCount(tuning::updateThreadCount);
    if (updatePool_.getThreadCount() == 0)
        job.execute();
    else
        updatePool_.addJob(&job);
}

} // namespace qeva
