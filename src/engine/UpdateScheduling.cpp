#include <cmath>

#include "engine/GeometricAudioContext.h"

// Which scenes are updated, and who waits for that. The stages are in SceneUpdate.cpp.

namespace qeva {

bool GeometricAudioContext::update(float dt, AudioScene* scene) {
    return updateScenes(scene, dt, false);
}

bool GeometricAudioContext::updateAsync(float dt, AudioScene* scene) {
    return updateScenes(scene, dt, true);
}

void GeometricAudioContext::finishUpdate(AudioScene* scene) {
    if (!scene)
        updatePool_.finishJobs();
    else if (scene->context != this)
        scene->context->finishUpdate(scene);
    else
        static_cast<GeometricAudioScene*>(scene)->internal->updateDeadline.wait();
}

bool GeometricAudioContext::updateScenes(AudioScene* scene, float dt, bool inBackground) {
    if ((scene && scene->context != this) || !std::isfinite(dt)) return false;
    dt = std::max(dt, 0.0f);
    if (scene)
        updateScene(static_cast<GeometricAudioScene&>(*scene), dt, inBackground);
    else
        for (GeometricAudioScene* each : scenes_.list()) updateScene(*each, dt, inBackground);
    return true;
}

void GeometricAudioContext::keepPairsReady(const AudioListener& listener, size_t count) {
    const auto& ours = static_cast<const GeometricAudioListener&>(listener);
    if (renderer_.setReadyPairs(ours.renderState, count, settings_.sampleRate) &&
        !pairKeeper_.isQueued.exchange(true))
        runAfterUpdates(pairKeeper_);
}

void GeometricAudioContext::PairKeeper::execute() {
    isQueued = false; // before it looks, or what is asked for just afterwards would be missed
    if (context.renderer_.tendReadyPairs() && !isQueued.exchange(true))
        context.runAfterUpdates(*this);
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
