/*
 * Adds one update's reflected sound to the pairs. trace() resets the pairs that want none, caches
 * source paths if tracing is bidirectional, probes listeners whose efficiency needs it, and then
 * traces the listener paths. Each tracing stage queues its work with addJobs() and ends with
 * runJobs(), which returns when the jobs are done, so the next stage can rely on the results.
 * Workers write to their own buffers, which the thread that called trace() empties into the pairs.
 * They also count the rays they cast, and from that comes the efficiency that sets later path
 * counts.
 */
#include "engine/IndirectTracing.h"

#include <algorithm>
#include <mutex>

#include "engine/Quality.h"
#include "scene/Tuning.h"
#include "scene/pairs/PropagationPair.h"
#include "scene/pairs/PropagationPathContribution.h"
#include "tracing/IndirectPathTracer.h"
#include "tracing/RayEfficiency.h"

namespace qeva {

namespace {

// Paths that end early cast fewer rays than planned, so more of them are traced to make up for it:
// 1000 wanted paths at an efficiency of 0.25 become 4000, if the limit allows. The minimum applies
// before the division. An efficiency of 0 leaves the count as it is.
uint32_t pathTotal(float wanted, float efficiency, uint32_t limit) {
    const float atFullEfficiency = std::max(float(tuning::minRayCount), wanted);
    return toCount(efficiency > 0 ? atFullEfficiency / efficiency : atFullEfficiency, limit);
}

uint32_t pathTotal(const PropagationScene& scene, const PropagationListener& listener) {
    return pathTotal(
        float(scene.settings.listenerRayCount) * qualityOf(scene) * listener.indirectProbability,
        listener.efficiency, tuning::maxPathCount);
}

bool wantsReflections(const PropagationScene& scene, const PropagationListener& listener) {
    return scene.settings.has(qevAudioContextFlag_IndirectPaths) &&
           listener.flags & qevAudioListenerFlag_IndirectPaths;
}

/// A listener without sources has no time. Its paths would have no segments, and ever more of them
/// would be traced to make up for that.
bool isTraced(const PropagationScene& scene, const PropagationListener& listener) {
    return wantsReflections(scene, listener) && listener.maxIRLength > 0;
}

// This asks wantsReflections() and not isTraced(), so a listener's lack of time alone does not
// clear a pair.
void resetUntracedPairs(const PropagationScene& scene) {
    for (const PropagationListener& listener : scene.listeners)
        for (const uint32_t i : listener.pairIndices())
            if (!wantsReflections(scene, listener) ||
                !(scene.clusters[i].flags & qevAudioSourceFlag_IndirectPaths))
                scene.pairs[i]->resetIndirectIR();
}

PathTracingRequest requestFor(const PropagationScene& scene, uint32_t slot, uint32_t pathCount,
                              uint32_t maxBounces, float maxTime, float weightScale) {
    // The energy is divided among all paths, so that their sum does not depend on how many there
    // are: with a weight of 1 and 500 paths, each has 0.002. Without paths the scale is infinite,
    // but addJobs() then makes no job that could use it.
    return {.scene = &scene,
            .slot = slot,
            .pathCount = pathCount,
            .maxBounces = maxBounces,
            .maxTime = maxTime,
            .energyScale = weightScale / float(pathCount),
            .rayOffset = scene.rayOffset()};
}

// Unlike the bounces of source paths, these do not shrink with the quality.
uint32_t listenerBounces(const PropagationScene& scene) {
    return toCount(float(scene.settings.listenerMaxPathSegments), tuning::maxPathSegments);
}

/// Seconds for which all of a listener's paths are followed. A search goes on with a few.
float usualPathTime(const PropagationScene& scene, const PropagationListener& listener) {
    float longest = 0.0f;
    for (const uint32_t pair : listener.pairIndices())
        longest = std::max(longest, scene.pairs[pair]->irLength);
    return longest;
}

PathTracingRequest listenerRequest(const PropagationScene& scene, uint32_t slot, uint32_t paths) {
    const PropagationListener& listener = scene.listeners[slot];
    PathTracingRequest request =
        requestFor(scene, slot, paths, listenerBounces(scene), listener.maxIRLength, 1.0f);
    request.maxEchoTime = listener.maxEchoTime;
    request.thinningTime = usualPathTime(scene, listener);
    return request;
}

// Clearing keeps the next drain from adding the same contributions twice.
void drain(IndirectThreadData::Buffer& contributions, const PropagationScene& scene) {
    outputPathContributions(contributions, scene.pairs.data());
    contributions.clear();
}

} // namespace

void IndirectTracing::trace(PropagationScene& scene) {
    resetUntracedPairs(scene);
    const bool bidirectional = scene.settings.has(qevAudioContextFlag_BidirectionalPaths) &&
                               scene.settings.sourceMaxPathSegments != 0;
    if (bidirectional) traceSourcePaths(scene);
    // This comes before the listener paths, whose number depends on the efficiency it may correct.
    estimateRayEfficiency(scene);
    traceListenerPaths(scene, bidirectional ? IndirectPathTracer::traceBidirectionalPaths
                                            : IndirectPathTracer::traceBackwardPaths);
}

void IndirectTracing::takeOverEfficiencies(const PropagationScene& background,
                                           SceneEntries<SceneListenerData>& entries) {
    for (const PropagationListener& listener : background.listeners) {
        // Looked up by ID, because a listener of the copy may have no entry any more.
        SceneListenerData* entry = entries.find(listener.id);
        if (entry && listener.measuredEfficiency)
            entry->efficiency =
                rayEfficiency::afterTracing(entry->efficiency, *listener.measuredEfficiency);
    }
}

void IndirectTracing::traceSourcePaths(PropagationScene& scene) {
    const float quality = qualityOf(scene);
    const uint32_t bounces =
        toCount(float(scene.settings.sourceMaxPathSegments) * quality, tuning::maxPathSegments);
    // Dividing the limit by the bounces keeps paths times bounces within the cache: a limit of
    // 10000 vertices and 8 bounces would allow 1250 paths. Zero bounces are handled first, as they
    // would divide by zero.
    const uint32_t paths = bounces == 0 ? 0
                                        : pathTotal(float(scene.settings.sourceRayCount) * quality,
                                                    1.0f, tuning::maxCachedVertices / bounces);
    while (scene.sourcePathCaches.size() < scene.pairs.size()) scene.sourcePathCaches.addNew();

    for (const PropagationListener& listener : scene.listeners) {
        if (!isTraced(scene, listener)) continue;
        for (const uint32_t i : listener.pairIndices()) {
            const Cluster& cluster = scene.clusters[i];
            if (!(cluster.indirectProbability > 0)) continue;
            // The slot is the index of a pair here, but that of a listener in listenerRequest().
            PathTracingRequest request =
                requestFor(scene, i, paths, bounces, cluster.maxIRLength, cluster.weightScale);
            // The jobs keep this pointer, so the list of caches must not grow between here and the
            // end of runJobs().
            request.cache = &scene.sourcePathCaches[i];
            withBandCount(scene.bandCount(),
                          [&]<size_t B>() { request.cache->reset<B>(paths, bounces); });
            addJobs(IndirectPathTracer::cacheTransducerPathsMIS, request);
        }
    }
    runJobs(scene);
}

void IndirectTracing::estimateRayEfficiency(PropagationScene& scene) {
    const auto isProbed = [&](const PropagationListener& listener) {
        return isTraced(scene, listener) && rayEfficiency::needsProbing(listener.efficiency);
    };
    // The workers index these counts by listener, so they need their full size before a job runs.
    resetRayCounts(scene.listeners.size());
    for (uint32_t i = 0; i < scene.listeners.size(); ++i)
        if (isProbed(scene.listeners[i]))
            addJobs(rayEfficiency::traceProbes,
                    listenerRequest(scene, i, rayEfficiency::probeCount));
    runJobs(scene);

    for (uint32_t i = 0; i < scene.listeners.size(); ++i) {
        PropagationListener& listener = scene.listeners[i];
        // This gives the same answer as in the first loop, since a listener's efficiency changes
        // only after its own test.
        if (!isProbed(listener)) continue;
        listener.efficiency = rayEfficiency::afterProbing(
            listener.efficiency,
            measuredEfficiency(i, rayEfficiency::probeCount, listenerBounces(scene)));
    }
}

void IndirectTracing::traceListenerPaths(PropagationScene& scene, Tracer tracer) {
    // Without this, the rays of the probes would count towards the efficiency measured below.
    resetRayCounts(scene.listeners.size());
    for (uint32_t i = 0; i < scene.listeners.size(); ++i)
        if (isTraced(scene, scene.listeners[i]))
            addJobs(tracer, listenerRequest(scene, i, pathTotal(scene, scene.listeners[i])));
    runJobs(scene);

    for (uint32_t i = 0; i < scene.listeners.size(); ++i) {
        PropagationListener& listener = scene.listeners[i];
        // A search may follow paths for longer than the next updates will.
        const bool searches = listener.maxEchoTime > listener.maxIRLength;
        if (searches || !isTraced(scene, listener)) continue;
        // pathTotal() must return the number that was traced above, so the listener's efficiency
        // may not change in between.
        listener.measuredEfficiency =
            measuredEfficiency(i, pathTotal(scene, listener), listenerBounces(scene));
    }
}

/// Cuts a transducer's paths into a share for each worker.
void IndirectTracing::addJobs(Tracer tracer, PathTracingRequest request) {
    const uint32_t total = request.pathCount;
    // Rounded up, so that there are no more jobs than workers: 10 paths among 4 workers make
    // shares of 3, 3, 3 and 1. With a total of 0 the loop does not run.
    const auto share = uint32_t((total + workers_.count() - 1) / workers_.count());
    request.signal = workers_.isInline() ? nullptr : &signal_;
    for (request.firstPath = 0; request.firstPath < total; request.firstPath += share) {
        // Only the count is cut. The energy scale stays that of the whole request, so the shares
        // add up correctly.
        request.pathCount = std::min(share, total - request.firstPath);
        PathTracingJob& job = *jobs_.addNew();
        job.deadline = &deadline_;
        job.owner = this;
        job.tracer = tracer;
        job.request = request;
    }
}

/// When this returns, the jobs are done and all their contributions are in the pairs.
void IndirectTracing::runJobs(const PropagationScene& scene) {
    if (workers_.isInline()) {
        for (const PathTracingJob& job : jobs_) job.tracer(job.request, workers_[0].indirect);
    } else {
        // Set before the first job is queued, because finished jobs count it down at once.
        runningJobs_ = jobs_.size();
        for (PathTracingJob& job : jobs_) workers_.pool().addJob(&job);
        consumeWhileJobsRun(scene);
        // The count reaches zero while the last job is still inside execute(). Only after the
        // deadline may the jobs be cleared.
        deadline_.wait();
    }
    // Collects what is left in buffers that were not handed over. No job writes to them any more.
    for (size_t i = 0; i < workers_.count(); ++i) drain(workers_[i].indirect.written(), scene);
    jobs_.clear();
}

void IndirectTracing::PathTracingJob::execute() {
    tracer(request, owner->workers_.current().indirect);
    // Changing the count under the lock keeps the last signal from falling between the consumer's
    // check and its wait.
    std::lock_guard lock(owner->signal_);
    if (--owner->runningJobs_ == 0) owner->signal_.signal();
}

/// Leaves no buffer pending.
void IndirectTracing::consumeWhileJobsRun(const PropagationScene& scene) {
    std::unique_lock lock(signal_);
    for (;;) {
        bool hasDrained = false;
        for (size_t i = 0; i < workers_.count(); ++i) {
            IndirectThreadData& worker = workers_[i].indirect;
            if (!worker.pending) continue;
            // Draining happens without the lock, so that other workers can hand over buffers or
            // finish meanwhile. The buffer stays pending until it is empty, which marks it as not
            // yet free for its worker.
            lock.unlock();
            drain(worker.handedOver(), scene);
            lock.lock();
            worker.pending = false;
            signal_.signal();
            hasDrained = true;
        }
        // Another worker may have handed over a buffer while the lock was free, so all are looked
        // at again. The count is tested only after a pass that found nothing and held the lock
        // throughout; at zero, no buffer can be left.
        if (hasDrained) continue;
        if (runningJobs_ == 0) return;
        signal_.wait();
    }
}

void IndirectTracing::resetRayCounts(uint32_t listenerCount) {
    for (size_t i = 0; i < workers_.count(); ++i) {
        ArrayList<uint64_t>& raysCast = workers_[i].indirect.raysCast;
        raysCast.clear();
        while (raysCast.size() < listenerCount) raysCast.addNew(0u);
    }
}

float IndirectTracing::measuredEfficiency(uint32_t listener, uint32_t pathCount,
                                          uint32_t maxBounces) {
    uint64_t raysCast = 0;
    for (size_t i = 0; i < workers_.count(); ++i)
        raysCast += workers_[i].indirect.raysCast[listener];
    // Widened before multiplying, as the product may exceed 32 bits. 1000 paths of up to 10
    // bounces have a budget of 10000 rays; if 2500 were cast, the efficiency is 0.25. An empty
    // budget counts as fully efficient.
    const uint64_t budget = uint64_t(pathCount) * maxBounces;
    return budget == 0 ? 1.0f : float(raysCast) / float(budget);
}

} // namespace qeva
