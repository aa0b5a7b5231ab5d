#pragma once

#include "scene/SourcePathCache.h"
#include "tracing/Junction.h"

/// Bidirectional path tracing: a vertex of a listener's path is joined to one of a source's path.
/// That finds the sound of a source which few of the listener's vertices can see.
namespace qeva {

/// What a source's path leaves in its cache at a vertex.
template <size_t B>
PropagationPathVertex<B> cachedVertex(const PropagationPath<B>& path) {
    return {path.inFront,
            path.normal,
            path.throughput * math::exponential(path.logAttenuation) * path.material->reflection *
                std::numbers::inv_pi_v<float>,
            path.time,
            path.key,
            path.misAccum,
            path.misStep,
            path.arrivalCosine,
            path.diffuseDensity()};
}

/// A cached vertex that a connection is to be tried to.
template <size_t B>
struct DrawnVertex {
    const ConnectionTarget* target;
    const PropagationPathVertex<B>* vertex; ///< null when the draw has found none
    uint32_t reflections;                   ///< of the joined path
    uint32_t vertexCount;                   ///< of its own path
};

/// Any vertex of any path in the pair's cache. It is only beginning to be fetched from memory.
template <size_t B>
DrawnVertex<B> drawCachedVertex(const Junction<B>& junction, const ConnectionTarget& target,
                                math::RandomFloats& random) {
    const SourcePathCache& cache = *target.cache;
    const auto drawBelow = [&](uint32_t count) {
        return std::min(count - 1, uint32_t(random.next() * float(count)));
    };
    if (cache.pathCount() == 0) return {};
    const uint32_t sourcePath = drawBelow(cache.pathCount());
    const uint32_t vertexCount = cache.vertexCount(sourcePath);
    if (vertexCount == 0) return {};
    const uint32_t index = drawBelow(vertexCount);
    const uint32_t reflections = junction.path.bounceCount + index + 1;
    if (reflections > junction.request.maxBounces) return {};

    const PropagationPathVertex<B>* vertex = cache.vertices<B>(sourcePath) + index;
    __builtin_prefetch(vertex);
    __builtin_prefetch(&vertex->diffuseDensity);
    return {&target, vertex, reflections, vertexCount};
}

template <size_t B>
void connectToCachedVertex(Junction<B>& junction, const DrawnVertex<B>& drawn) {
    const PropagationPath<B>& path = junction.path;
    const PropagationPathVertex<B>& vertex = *drawn.vertex;
    const ConnectionTarget& target = *drawn.target;
    const SourcePathCache& cache = *target.cache;
    Segment segment;
    if (!junction.aimAt(vertex.position, segment)) return;
    const float farCosine = -dot3(vertex.normal, segment.direction);
    const float delay = segment.delay + vertex.time;
    if (farCosine <= 0.0f || delay > target.maxTime || junction.isBlocked(segment)) return;

    const float spreading = 1.0f / (segment.metres * segment.metres);
    const float viaLongerSourcePath =
        path.misSum() * segment.cosine * vertex.diffuseDensity * vertex.arrivalCosine;
    const float viaLongerListenerPath =
        (vertex.misAccum * vertex.diffuseDensity * farCosine + vertex.misStep) *
        junction.forwardDensity(segment) * farCosine;
    const float weight = misWeight((viaLongerSourcePath + viaLongerListenerPath) * spreading,
                                   drawn.reflections, cache.vertexCapacity());

    // The vertex stands for all that it was drawn from. Both halves carry the scene's impedance.
    const float scale = float(cache.pathCount()) * float(drawn.vertexCount) *
                        std::numbers::pi_v<float> /
                        junction.request.scene->template medium<B>().impedance;
    junction.emit(target, segment,
                  vertex.energy * (segment.cosine * farCosine * spreading * scale * weight), delay,
                  drawn.reflections <= maxKeyedBounces ? path.key + vertex.key : 0);
}

} // namespace qeva
