#include "tracing/DirectRays.h"

#include <algorithm>

#include "math/Directions.h"
#include "scene/TransducerSampling.h"

namespace qeva {

namespace {

using math::Vector4;

constexpr float pi = std::numbers::pi_v<float>;

/// However low the budget, a sphere that fills the view gets half as many rays as this.
constexpr uint32_t minConeBudget = 200;

/// The squared sine of half the angle at which a sphere begins to look small: from 5.6 radii away.
/// It doesn't follow the budget, so that a source keeps its level while the quality changes.
constexpr float smallSineSquared = 0.032f;

/// Unlike `std::sqrt`, a single instruction.
float root(float x) { return sqrt(Vector4(x)).x(); }

float worldRadius(const PropagationTransducer& transducer) {
    const auto& [x, y, z] = transducer.transform.basis;
    return transducer.radius * root(std::max({dot3(x, x), dot3(y, y), dot3(z, z)}));
}

DirectRay between(Vector4 start, Vector4 end) {
    const float distance = math::distance(start, end);
    return {start, distance > 0.0f ? (end - start) / distance : Vector4(), distance};
}

/// Lets a ray from the listener's centre start on the listener's sphere, unless it ends within.
void startOnSphere(const PropagationTransducer& listener, DirectRay& ray) {
    if (listener.radius == 0.0f) return;
    const float toSurface =
        listener.radius / length(listener.inverseTransform.basis.transform(ray.direction));
    if (ray.length > toSurface) {
        ray.start += ray.direction * toSurface;
        ray.length -= toSurface;
    }
}

DirectRay rayFromSphere(const PropagationTransducer& listener, Vector4 end) {
    DirectRay ray = between(listener.worldCenter(), end);
    startOnSphere(listener, ray);
    return ray;
}

} // namespace

DirectRay rayToPoint(const PropagationTransducer& listener, const PropagationTransducer& source) {
    DirectRay ray = rayFromSphere(listener, source.worldCenter());
    ray.weight = 1.0f / (4.0f * pi);
    return ray;
}

std::array<DirectRay, smallSphereRayCount> raysToSmallSphere(const PropagationTransducer& listener,
                                                             const PropagationTransducer& source) {
    const Vector4 towardsListener =
        source.inverseTransform.transform(listener.worldCenter()) - source.localCenter;
    const auto frame = frameAround(normalize(towardsListener));
    const auto rayTo = [&](Vector4 pointOfUnitSphere) {
        const Vector4 end = source.localCenter + pointOfUnitSphere * source.radius;
        DirectRay ray = rayFromSphere(listener, source.transform.transform(end));
        // Twice the mean of the facing cosine, which is 2/3 over the disc that is seen from afar.
        ray.weight = (4.0f / 3.0f) / (4.0f * pi * float(smallSphereRayCount));
        return ray;
    };

    // The ring lies near the edge, to reach what shows of a sphere whose centre is in the ground.
    constexpr float ringRadius = 0.9f;
    constexpr size_t inRing = smallSphereRayCount - 1;
    const float ringHeight = root(1.0f - ringRadius * ringRadius);
    std::array<DirectRay, smallSphereRayCount> rays;
    for (size_t i = 0; i < inRing; ++i) {
        const auto around = math::fastSineAndCosine(2.0f * pi * float(i) / float(inRing));
        const Vector4 sideways = frame.x * around.cosine + frame.y * around.sine;
        rays[i] = rayTo(sideways * ringRadius + frame.z * ringHeight);
    }
    rays[inRing] = rayTo(frame.z);
    return rays;
}

RaysToSphere::RaysToSphere(const PropagationTransducer& listener,
                           const PropagationTransducer& source, uint32_t rayBudget, float gap)
    : listener_(listener), source_(source), listenerCentre_(listener.worldCenter()) {
    const DirectRay axis = between(listenerCentre_, source.worldCenter());
    frame_ = frameAround(axis.length > 0.0f ? axis.direction : Vector4(0.0f, 0.0f, -1.0f));

    const float sourceRadius = worldRadius(source);
    const float touching = sourceRadius + worldRadius(listener);
    overlaps = touching >= axis.length;
    distance_ = overlaps ? touching + gap : axis.length;
    if (overlaps) directionality = touching > 0.0f ? axis.length / touching : 0.0f;

    const float sine = std::min(1.0f, sourceRadius / distance_), sineSquared = sine * sine;
    coneDepth_ = sineSquared / (1.0f + root(1.0f - sineSquared));
    const float inCone = float(std::max(rayBudget, minConeBudget)) * (0.5f * sineSquared);
    looksSmall = !overlaps && sineSquared < smallSineSquared;
    count = overlaps ? rayBudget : std::max(uint32_t(inCone), uint32_t(smallSphereRayCount));
    weight_ = 1.0f / (2.0f * pi * float(count));
}

DirectRay RaysToSphere::draw(math::RandomFloats& random) const {
    const float depth = (1.0f - random.next()) * coneDepth_;
    const auto around = math::fastSineAndCosine(2.0f * pi * random.next());
    const float cosine = 1.0f - depth, sineSquared = depth * (2.0f - depth);
    const Vector4 sideways =
        (frame_.x * around.cosine + frame_.y * around.sine) * root(sineSquared);
    const Vector4 direction = sideways + frame_.z * cosine;

    // The sphere is met in its own frame, and measured from where the ray passes its centre. From
    // the ray's start, a small sphere far away would be lost in the rounding of the distance.
    const Vector4 passing = (sideways * cosine - frame_.z * sineSquared) * distance_;
    const Vector4 p = source_.inverseTransform.basis.transform(passing);
    const Vector4 v = source_.inverseTransform.basis.transform(direction);
    const float a = dot3(v, v), b = dot3(p, v), c = dot3(p, p) - source_.radius * source_.radius;
    const float beforePassing = (b + root(b * b - a * c)) / a;
    const float toSource = distance_ * cosine - beforePassing;
    if (std::isnan(toSource)) return {};

    DirectRay ray{listenerCentre_, direction, std::max(toSource, 0.0f)};
    startOnSphere(listener_, ray);
    const float facing =
        beforePassing / root(beforePassing * beforePassing + dot3(passing, passing));
    ray.weight = weight_ * std::min(facing, 1.0f);
    return ray;
}

RaysToShape::RaysToShape(const PropagationTransducer& listener, const PropagationTransducer& source,
                         uint32_t rayBudget)
    // About half the points of a surface face away.
    : count(rayBudget * (listener.shape ? 4 : 2)),
      listener_(listener),
      source_(source),
      weight_((listener.shape ? 1.0f : 1.0f / pi) / float(count)) {}

DirectRay RaysToShape::draw(math::RandomFloats& random) const {
    const auto endAtSource = [&](DirectRay ray, const RayStart& end, float listenerWeight) {
        const float facing = -dot3(end.direction, ray.direction);
        if (facing >= 0.0f) ray.weight = weight_ * listenerWeight * end.weight * facing;
        return ray;
    };
    if (!listener_.shape) {
        const RayStart end = sample(source_, random);
        return endAtSource(rayFromSphere(listener_, end.position), end, 1.0f);
    }
    const RayStart start = sample(listener_, random);
    const RayStart end = sample(source_, random);
    const DirectRay ray = between(start.position, end.position);
    const float facing = dot3(start.direction, ray.direction);
    return facing >= 0.0f ? endAtSource(ray, end, start.weight * facing) : ray;
}

} // namespace qeva
