/*
 * Walks random paths from listeners and from sources and joins their vertices, which gives the
 * indirect sound of the pairs. Source paths come first and leave their vertices in a cache; the
 * bidirectional listener paths then draw from it, while the backward ones connect to the sources
 * alone. At a listener's vertex a random choice of the packed targets is tried, and what is found
 * gathers in the worker's buffer until there is a batch to hand over. The worker lends its random
 * numbers and scratch buffers, so it can serve only one call at a time.
 */
#include "tracing/IndirectPathTracer.h"

#include <bit>
#include <mutex>
#include <span>

#include "platform/Signal.h"
#include "scene/pairs/PropagationPathContribution.h"
#include "tracing/CachedConnection.h"
#include "tracing/SourceConnection.h"

namespace qeva {

namespace {

/// So many contributions are worth handing over, and still lie in the processor's cache.
constexpr uint32_t batchSize = 1024;
/// Many workers can outrun the one thread that takes their contributions. They wait at this many,
/// since a buffer keeps the size that it has once had.
constexpr uint32_t maxBacklog = 32 * batchSize;

// Without a signal the contributions go straight into the pairs. With one, two buffers take turns:
// the worker fills one while the other waits for the thread that takes it.
void handOver(const PathTracingRequest& request, IndirectThreadData& worker) {
    if (!request.signal) {
        outputPathContributions(worker.written(), request.scene->pairs.data());
        worker.written().clear();
        return;
    }
    // While the last batch is pending, tracing goes on into the same buffer and a later vertex
    // asks again. Only from 32 × 1024 = 32768 contributions on does the worker wait.
    if (worker.pending && worker.written().count() < maxBacklog) return;
    std::lock_guard lock(*request.signal);
    while (worker.pending) request.signal->wait();
    // The index may flip only once nothing is pending, or the worker would write into the buffer
    // that is still to be taken.
    worker.bufferIndex = 1 - worker.bufferIndex;
    worker.pending = true;
    request.signal->signal();
}

/// Those of a listener's pairs that can be connected to at all.
std::span<const ConnectionTarget> packTargets(const PropagationScene& scene,
                                              const PropagationListener& listener,
                                              bool bidirectional, OpaqueBuffer<>& targets) {
    targets.clear();
    for (const uint32_t pair : listener.pairIndices()) {
        const Cluster& cluster = scene.clusters[pair];
        // Written as a negation, the test also drops a probability that is NaN.
        if (!(cluster.indirectProbability > 0.0f)) continue;
        const PropagationSource& first = scene.sources[scene.members(cluster)[0]];
        const bool isPlainPoint = cluster.memberCount == 1 && first.isPoint() && !first.dtf;
        targets.add(ConnectionTarget{
            first.worldCenter(), isPlainPoint, cluster.indirectProbability,
            cluster.weightScale * (isPlainPoint ? first.weightScale : 1.0f), cluster.maxIRLength,
            cluster.maxEchoTime, pair, bidirectional ? &scene.sourcePathCaches[pair] : nullptr});
    }
    // The span looks into the worker's buffer and ends with the next packing.
    return {targets.records<ConnectionTarget>(), targets.count()};
}

/// Calls `connect` for each target with its probability. The draws come 64 at a time and without a
/// branch, which the processor could not predict.
template <typename Connect>
void forEachTried(std::span<const ConnectionTarget> targets, math::RandomFloats& random,
                  Connect connect) {
    for (size_t first = 0; first < targets.size(); first += 64) {
        uint64_t tried = 0;
        // Counting down puts the block's first target in the lowest bit. If of three targets the
        // last two pass, `tried` grows 1, 3, 6, and binary 110 connects index 1, then 2.
        for (size_t i = std::min(first + 64, targets.size()); i-- > first;)
            tried = 2 * tried + (random.next() < targets[i].probability);
        for (; tried; tried &= tried - 1) connect(targets[first + std::countr_zero(tried)]);
    }
}

/// The cached vertices are drawn first and joined last: meanwhile they arrive from memory.
template <size_t B, bool Bidirectional>
void connectPathToSources(Junction<B>& junction, std::span<const ConnectionTarget> targets,
                          IndirectThreadData& worker) {
    math::RandomFloats& random = worker.random;
    OpaqueBuffer<>& drawnVertices = worker.drawnVertices;
    drawnVertices.clear();
    if constexpr (Bidirectional)
        forEachTried(targets, random, [&](const ConnectionTarget& target) {
            const DrawnVertex<B> drawn = drawCachedVertex(junction, target, random);
            // The vertex is null for an empty cache or path, or when the joined path would have
            // too many reflections. Joining dereferences it, so such a draw must not be kept.
            if (drawn.vertex) drawnVertices.add(drawn);
        });
    // These draws are independent of those above: a target may be tried both ways, one way or not
    // at all.
    forEachTried(targets, random, [&](const ConnectionTarget& target) {
        connectToSource<B, Bidirectional>(junction, target, random);
    });
    if constexpr (Bidirectional)
        for (const auto& drawn :
             std::span(drawnVertices.records<DrawnVertex<B>>(), drawnVertices.count()))
            connectToCachedVertex(junction, drawn);
}

template <size_t B, bool Bidirectional>
[[gnu::flatten]] void traceListenerPaths(const PathTracingRequest& request,
                                         IndirectThreadData& worker) {
    const PropagationListener& listener = request.scene->listeners[request.slot];
    const auto targets = packTargets(*request.scene, listener, Bidirectional, worker.targets);

    const auto connect = [&](const PropagationPath<B>& path) {
        // The buffer is looked up anew for each vertex, since a handover may have switched it.
        // What stays below a batch at the end is left in it.
        Junction<B> junction(request, path, worker.written());
        connectPathToSources<B, Bidirectional>(junction, targets, worker);
        if (worker.written().count() >= batchSize) handOver(request, worker);
    };

    uint64_t raysCast = 0;
    for (uint32_t i = 0; i < request.pathCount; ++i)
        raysCast += walkPath<B, Bidirectional>(request, listener, worker.random, connect);
    worker.raysCast[request.slot] += raysCast;
}

template <size_t B>
[[gnu::flatten]] void traceSourcePaths(const PathTracingRequest& request,
                                       math::RandomFloats& random) {
    const PropagationScene& scene = *request.scene;
    // Here the slot is a cluster, not a listener. A request fills only its own range of the cache:
    // with firstPath 32 and pathCount 16, paths 32 to 47.
    for (uint32_t i = request.firstPath; i < request.firstPath + request.pathCount; ++i) {
        PropagationPathVertex<B>* vertices = request.cache->vertices<B>(i);
        uint32_t count = 0;
        walkPath<B, true>(
            request, scene.drawMember(scene.clusters[request.slot], random), random,
            [&](const PropagationPath<B>& path) { vertices[count++] = cachedVertex(path); });
        // Set even when the walk left no vertex, so that a draw of this path finds 0 and not an
        // old count.
        request.cache->vertexCount(i) = count;
    }
}

} // namespace

void IndirectPathTracer::traceBackwardPaths(const PathTracingRequest& request,
                                            IndirectThreadData& worker) {
    withBandCount(request.scene->bandCount(),
                  [&]<size_t B>() { traceListenerPaths<B, false>(request, worker); });
}

void IndirectPathTracer::cacheTransducerPathsMIS(const PathTracingRequest& request,
                                                 IndirectThreadData& worker) {
    withBandCount(request.scene->bandCount(),
                  [&]<size_t B>() { traceSourcePaths<B>(request, worker.random); });
}

// The caches of the listener's pairs must have been filled before, with the same band count, since
// that fixes the type as which their vertices are read.
void IndirectPathTracer::traceBidirectionalPaths(const PathTracingRequest& request,
                                                 IndirectThreadData& worker) {
    withBandCount(request.scene->bandCount(),
                  [&]<size_t B>() { traceListenerPaths<B, true>(request, worker); });
}

} // namespace qeva
