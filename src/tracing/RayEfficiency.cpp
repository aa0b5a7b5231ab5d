/*
 * Walks a listener's paths with diffuse reflections alone, to count the segments they get before a
 * miss or a limit ends them.
 */
#include "tracing/RayEfficiency.h"

#include "tracing/PathWalk.h"

namespace qeva::rayEfficiency {

namespace {

template <size_t B>
uint32_t countSegments(const PathTracingRequest& request, math::RandomFloats& random) {
    const PropagationScene& scene = *request.scene;
    // Nothing is transmitted here, so a path stays in this one medium.
    const PropagationMedium<B>& medium = scene.medium<B>();
    const RayStart start = sample(scene.listeners[request.slot], random);
    math::GeometryRay ray;
    ray.origin = start.position;
    ray.direction = start.direction;
    ray.tMin = request.rayOffset;

    uint32_t segments = 0;
    for (float time = 0; segments < request.maxBounces && time < request.maxTime;) {
        // Counted before the cast, as in `walkPath`, so a ray that misses counts too: a probe that
        // escapes at once gives 1, not 0.
        ++segments;
        Arrival arrival;
        if (!castSegment(scene, medium, request.maxTime - time, ray, arrival)) break;
        time += arrival.metres * medium.inverseSpeed;
        ray.origin = liftOff(arrival.position, arrival.normal);
        ray.direction = diffuseDirection(arrival.normal, random).direction;
    }
    return segments;
}

} // namespace

void traceProbes(const PathTracingRequest& request, IndirectThreadData& worker) {
    withBandCount(request.scene->bandCount(), [&]<size_t B>() {
        // The counts add to what the worker already holds for this listener.
        for (uint32_t i = 0; i < request.pathCount; ++i)
            worker.raysCast[request.slot] += countSegments<B>(request, worker.random);
    });
}

} // namespace qeva::rayEfficiency
