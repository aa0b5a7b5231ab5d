#pragma once

#include <cfloat>
#include <numbers>
#include <utility>

#include "math/Directions.h"
#include "scene/Directivity.h"
#include "scene/PropagationScene.h"
#include "scene/TransducerSampling.h"
#include "tracing/PathTracingRequest.h"
#include "tracing/SurfaceKey.h"

/// The random walk of path tracing. At each surface a path is either transmitted straight on or
/// reflected by Lambert's law; only its limits and a miss end it.
namespace qeva {

/// Paths of up to so many hits are early reflections, and have a key.
constexpr uint32_t maxKeyedBounces = 2;

/// A hit point is rounded to the grid of floats, which far from the origin may put it behind its
/// wall. This moves it a few steps of that grid along the normal.
inline math::Vector4 liftOff(math::Vector4 position, math::Vector4 normal) {
    const math::Vector4 size = abs(position);
    return position + normal * (0x1p-21f * std::max(std::max(size.x(), size.y()), size.z()));
}

/// A path at one of its vertices.
template <size_t B>
struct PropagationPath {
    math::Vector4 position;
    /// Just off the surface, in the room that the path came through.
    math::Vector4 inFront;
    /// Of the surface, towards the side that the path came from.
    math::Vector4 normal;
    math::Vector4 firstDirection;

    /// The energy that arrives here, but for what the media have taken: exp(`logAttenuation`).
    BandValues<B> throughput;
    BandValues<B> logAttenuation;
    /// No contribution of the path is stronger. Rare ones from very near a surface would be.
    BandValues<B> energyCap;

    const PropagationMaterial<B>* material = nullptr;
    /// On the side into which the path goes on.
    const PropagationMedium<B>* medium = nullptr;
    bool isTransmitted = false;
    /// What going on that way multiplies the energy by, divided by the chance of it.
    BandValues<B> response;

    float arrivalCosine = 1;
    float time = 0;           ///< seconds since the start
    uint32_t bounceCount = 0; ///< segments so far
    uint32_t key = 0;

    /// For multiple importance sampling, in bidirectional paths only: the running sums from which
    /// the densities of all other ways to find this path follow.
    float misAccum = 0;
    float misStep = 0;

    /// Of a reflected direction, over its cosine.
    float diffuseDensity() const {
        return (1.0f - material->transmissionProbability) * std::numbers::inv_pi_v<float>;
    }
    /// The two sums, once the density of walking this vertex backwards is known.
    float misSum() const {
        const float reverseDensity =
            isTransmitted ? material->transmissionProbability : diffuseDensity() * arrivalCosine;
        return misAccum * reverseDensity + misStep;
    }

    /// Lets a ray start here, on the side into which the path goes on. A reflected one skips
    /// nothing: in a corner it would jump the other wall.
    void startRay(math::GeometryRay& ray, float rayOffset) const {
        ray.origin = isTransmitted ? liftOff(position, -normal) : inFront;
        ray.tMin = isTransmitted ? rayOffset : 0.0f;
    }
};

struct DiffuseDirection {
    math::Vector4 direction;
    float cosine; ///< above 0
};

/// By Lambert's law: the density is the cosine to the normal ÷ π.
inline DiffuseDirection diffuseDirection(math::Vector4 normal, math::RandomFloats& random) {
    const float sineSquared = random.next();
    const auto [sine, cosine] =
        math::fastSineAndCosine(2.0f * std::numbers::pi_v<float> * random.next());
    const math::Vector4 roots = sqrt(math::Vector4(sineSquared, 1.0f - sineSquared, 0.0f));
    const math::Vector4 local(roots.x() * cosine, roots.x() * sine, roots.y());
    return {math::frameAround(normal).transform(local), roots.y()};
}

/// Where a segment of a path ends.
struct Arrival {
    math::Vector4 position;
    math::Vector4 normal; ///< of length 1, against the ray
    float cosine;         ///< between the two
    float metres;
    bool isFront; ///< the surface's own normal points to this side
};

/// Casts the ray as far as sound gets in the time that is left. False for a miss, and for a hit
/// without a normal.
template <size_t B>
bool castSegment(const PropagationScene& scene, const PropagationMedium<B>& medium,
                 float secondsLeft, math::GeometryRay& ray, Arrival& arrival) {
    ray.tMax = secondsLeft * medium.speed * scene.inverseUnitScale;
    if (!scene.traceFirstHit(ray)) return false;
    const math::Vector4 normal = normalize(ray.normal);
    const float along = dot3(normal, ray.direction);
    const math::Vector4 against = select(math::Vector4(along) <= 0.0f, normal, -normal);
    arrival = {ray.origin + ray.direction * ray.tMax, against, std::abs(along),
               ray.tMax * scene.unitScale, along <= 0.0f};
    return dot3(normal, normal) > 0.0f;
}

/// A point clear of the surface that the ray has hit, and on this side of all others. It lies back
/// along the ray, where the way is known to be free; a small step along the normal is for rays that
/// graze the surface.
inline math::Vector4 inFrontOf(const Arrival& arrival, const math::GeometryRay& ray,
                               float rayOffset) {
    const float back = std::min(rayOffset, 0.5f * (ray.tMax - ray.tMin));
    const math::Vector4 onRay = arrival.position - ray.direction * back;
    // Far from the origin, that may be rounded onto the other wall of a corner. So each coordinate
    // goes another step of the grid of floats towards the ray's start.
    const math::Vector4 step = abs(onRay) * FLT_EPSILON;
    const math::Vector4 clear = min(max(ray.origin, onRay - step), onRay + step);
    return liftOff(clear + arrival.normal * (0.125f * rayOffset), arrival.normal);
}

/// Exact unless the transducer is stretched.
inline float squareMetresPerLocalArea(const PropagationTransducer& transducer, float unitScale) {
    const math::AffineTransform::Basis& axes = transducer.transform.basis;
    const float metres = std::cbrt(dot3(axes.x, cross(axes.y, axes.z))) * unitScale;
    return metres * metres;
}

/// Of any path, however large the listener's gain. Impulse responses are smoothed over time, so an
/// energy that has overflowed would stay in them for ever.
constexpr float maxContribution = 1e20f;

/// Draws a path's first ray from a transducer.
template <size_t B, bool Bidirectional>
PropagationPath<B> startPath(const PathTracingRequest& request, const PropagationTransducer& from,
                             math::RandomFloats& random, math::GeometryRay& ray) {
    const RayStartWithDensities start = sampleWithDensities(from, random);
    ray.origin = start.position;
    ray.direction = start.direction;
    ray.tMin = request.rayOffset;

    PropagationPath<B> path;
    path.firstDirection = start.direction;
    path.medium = &request.scene->medium<B>();
    path.throughput = directivityGain<B>(from, start.direction) *
                      (start.weight / start.density * from.weightScale * path.medium->impedance *
                       request.energyScale);
    // In this order the minimum turns NaN into the limit.
    path.energyCap = min(path.throughput * 0.1f, BandValues<B>(maxContribution));
    if constexpr (Bidirectional) {
        path.misAccum = from.isPoint() ? 0.0f : 1.0f / start.density;
        path.misStep = start.positionDensity / start.density;
        // A shape's density is by area, and all the others that it is weighed against are in
        // metres.
        if (from.shape && from.shape->area > 0.0f)
            path.misAccum *= squareMetresPerLocalArea(from, request.scene->unitScale);
    }
    return path;
}

/// Chooses between transmission and reflection at the path's vertex, and returns the chance of what
/// was chosen.
template <size_t B>
float chooseEvent(PropagationPath<B>& path, const HitSurface<B>& surface, bool isFront,
                  const PropagationMedium<B>& outside, math::RandomFloats& random) {
    const PropagationMaterial<B>& material = surface.material;
    const float p = material.transmissionProbability;
    path.material = &material;
    path.isTransmitted = random.next() < p;
    if (!path.isTransmitted) {
        const float chance = 1.0f - p > FLT_EPSILON ? 1.0f - p : 1.0f;
        path.response = material.reflection / chance;
        return chance;
    }
    path.response = surface.transmission() / p;
    path.medium = isFront && !surface.isThin ? &material.interior : &outside;
    return p;
}

/// Walks one path from a transducer, and calls `atVertex(path)` at every surface, when it is known
/// which way the path goes on. Returns the number of rays that it has cast for its segments.
template <size_t B, bool Bidirectional, typename AtVertex>
uint32_t walkPath(const PathTracingRequest& request, const PropagationTransducer& from,
                  math::RandomFloats& random, AtVertex&& atVertex) {
    const PropagationScene& scene = *request.scene;
    math::GeometryRay ray;
    PropagationPath<B> path = startPath<B, Bidirectional>(request, from, random, ray);
    float thinningTime = request.thinningTime;

    while (path.bounceCount < request.maxBounces && path.time < request.maxTime) {
        if (path.time > thinningTime) {
            constexpr float thinning = 8.0f;
            if (random.next() * thinning >= 1.0f) break;
            path.throughput *= thinning;
            thinningTime = FLT_MAX;
        }
        const float secondsLeft = path.bounceCount == 0
                                      ? std::max(request.maxTime, request.maxEchoTime)
                                      : request.maxTime - path.time;
        ++path.bounceCount;
        Arrival arrival;
        if (!castSegment(scene, *path.medium, secondsLeft, ray, arrival)) break;
        path.position = arrival.position;
        path.inFront = inFrontOf(arrival, ray, request.rayOffset);
        path.normal = arrival.normal;
        path.arrivalCosine = arrival.cosine;
        path.logAttenuation += path.medium->attenuation * arrival.metres;
        path.time += arrival.metres * path.medium->inverseSpeed;
        if constexpr (Bidirectional) {
            path.misStep *= arrival.metres * arrival.metres / arrival.cosine;
            path.misAccum /= arrival.cosine;
        }

        const HitSurface<B> surface = scene.getSurface<B>(ray);
        if (path.bounceCount <= maxKeyedBounces)
            path.key += surfaceKey(surface.objectIndex, surface.inverseTransform, path.position,
                                   path.normal, scene.unitScale);
        else
            path.key = 0;

        const float chance = chooseEvent(path, surface, arrival.isFront, scene.medium<B>(), random);
        float cosine = arrival.cosine, density = chance;
        path.startRay(ray, request.rayOffset);
        if (!path.isTransmitted) {
            const DiffuseDirection reflected = diffuseDirection(path.normal, random);
            ray.direction = reflected.direction;
            cosine = reflected.cosine;
            density *= cosine * std::numbers::inv_pi_v<float>;
        }

        atVertex(std::as_const(path));

        path.throughput *= path.response;
        if constexpr (Bidirectional) {
            path.misAccum = path.misSum() * cosine / density;
            path.misStep = 1.0f / density;
        }
    }
    return path.bounceCount;
}

} // namespace qeva
