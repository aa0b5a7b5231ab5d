#include "engine/AudioSceneResultSet.h"
#include "engine/GeometricAudioContext.h"
#include "engine/Quality.h"
#include "engine/UpdateStatistics.h"
#include "ir/PairResults.h"
#include "ir/Smoothing.h"
#include "ir/Thresholding.h"
#include "platform/DenormalGuard.h"

// An update has two halves. The synchronous half runs on the caller's thread, works on the scene's
// `syncCopy` and keeps the direct sound current. The background half does all that is dear on the
// `asyncCopy`, and may run on the engine's thread. While it does, further updates are light
// refreshes: a synchronous half alone, which takes no snapshot, hands nothing over and writes no
// results.
//
//   synchronous:  convert the scene → cluster sources into pairs → trace direct sound and occlusion
//                 → give the renderer gains, delays and direct paths
//   background:   fade the old energy → trace reflections → cut off what is inaudible
//                 → tune early reflections and reverberation → build impulse responses

namespace qeva {

namespace {

float secondsSince(Time start) { return float((Time::getCurrent() - start).seconds()); }

} // namespace

void GeometricAudioContext::updateScene(GeometricAudioScene& scene, float dt, bool inBackground) {
    const DenormalGuard guard;
    Scene& internal = *scene.internal;
    internal.timeStep = dt;
    internal.elapsed += dt;

    if (internal.isUpdating && inBackground) {
        converter_.convert(scene, false);
        updateSceneSync(internal, dt, false);
        return;
    }
    if (internal.isUpdating) internal.updateDeadline.wait();

    const float elapsed = internal.takeSnapshot(settings_.live, scene.results);
    IndirectTracing::takeOverEfficiencies(internal.asyncCopy, internal.listenerEntries);
    converter_.convert(scene, true);
    internal.chooseQuality();
    updateSceneSync(internal, elapsed, true);
    writeSyncStatistics(scene);

    internal.isUpdating = true;
    if (inBackground)
        runAfterUpdates(internal.updateJob);
    else
        updateSceneAsync(internal);
}

/// `dt` is the time since the last call, or for a full update since the last full one.
void GeometricAudioContext::updateSceneSync(Scene& scene, float dt, bool full) {
    const Time start = Time::getCurrent();
    const UpdateSettings& settings = scene.settings;
    PropagationScene& copy = scene.syncCopy;

    copy.updateTree();
    for (PropagationSource& source : copy.sources) copy.liftOntoGround(source);
    copy.quality = adaptQuality(settings, copy.quality, scene.syncTime,
                                settings.syncTimeBudget * settings.timeBudgetFraction);
    scene.pairs.update({copy, scene.sourceEntries, scene.listenerEntries, dt, full},
                       scene.asyncCopy, scene.callerData.random);
    if (full) copy.handOver(scene.asyncCopy);
    tracePathsSync(scene, full);
    renderer_.updateSync(copy, {scene.timeStep, full, settings_.live.gainScale});

    scene.syncTime = secondsSince(start);
}

void GeometricAudioContext::updateSceneAsync(Scene& scene) {
    {
        const DenormalGuard guard;
        std::lock_guard lock(updateLock_);
        const UpdateSettings& settings = scene.settings;
        PropagationScene& copy = scene.asyncCopy;
        copy.dropOldMeshes();
        workers_.prepare(settings);
        if (settings.has(qevAudioContextFlag_FixedRandomSeed)) crossover_.fixSeed();

        const Time start = Time::getCurrent();
        copy.updateTree();
        copy.quality =
            adaptQuality(settings, copy.quality, scene.propagationTime,
                         settings.updateInterval * settings.timeBudgetFraction - scene.renderTime);
        prepareIRs(copy);
        indirectTracing_.trace(copy);
        thresholdIRs(copy);
        if (scene.results) outputPairResults(copy, scene.results->written());
        scene.propagationTime = secondsSince(start);

        const Time renderStart = Time::getCurrent();
        const float renderLoad = renderer_.updateAsync(copy);
        irJobs_.run();
        renderer_.endAsyncUpdate();
        scene.renderTime = secondsSince(renderStart);

        writeAsyncStatistics(scene, renderLoad);
        if (scene.results) scene.results->publish();
    }
    scene.isUpdating = false;
}

} // namespace qeva
