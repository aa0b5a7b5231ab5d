/*
 * Sets up a scene's lasting state and carries settings, timing and quality from one update to the
 * next. An update calls `takeSnapshot`, converts into `syncCopy`, and then calls `chooseQuality`,
 * which looks at the result.
 */
#include "engine/Scene.h"

#include "engine/GeometricAudioContext.h"
#include "ir/HistogramToPartitions.h"

namespace qeva {

Scene::Scene(GeometricAudioContext& context, const SceneConstants& constants,
             const qevAudioSceneConfiguration* configuration)
    : syncCopy(constants, settings, configuration),
      pairs(copyBinnedIRToPartitionedIR, GeometricAudioContext::traceDirectEnergy),
      asyncCopy(constants, settings, configuration),
      updateJob(context, *this) {
    updateJob.deadline = &updateDeadline;
}

float Scene::takeSnapshot(const UpdateSettings& live, AudioSceneResultSet* wantedResults) {
    settings = live;
    results = wantedResults;
    // Seeds at the first snapshot only, as later updates must continue the sequence and not repeat
    // its rays. The exchange comes first so that it happens whatever the flag says.
    if (!std::exchange(hasSnapshot, true) && settings.has(qevAudioContextFlag_FixedRandomSeed))
        callerData.seed(tuning::sceneSeed);
    return std::exchange(elapsed, 0.0f);
}

void Scene::chooseQuality() {
    // Acts only on a change. If reflections end at quality 0.5 and the idle half climbs to 1, they
    // come back at 0.5.
    const bool had = std::exchange(hasReflections, syncCopy.hasReflections());
    if (had == hasReflections) return;
    if (hasReflections) {
        asyncCopy.quality = reflectionQuality;
        propagationTime = reflectionTime;
    } else {
        reflectionQuality = asyncCopy.quality;
        reflectionTime = propagationTime;
    }
}

SceneUpdateJob::SceneUpdateJob(GeometricAudioContext& context, Scene& scene)
    : context_(context), scene_(scene) {}

void SceneUpdateJob::execute() { context_.updateSceneAsync(scene_); }

} // namespace qeva
