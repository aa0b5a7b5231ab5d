/*
 * Draws random points on a source or a listener, together with the densities that turn such draws
 * into weights. Starts of rays leave along the surface normal and are taken into the scene's
 * frame; points seen from a viewpoint stay in the transducer's own. Both use the same samplers for
 * a shape, which draw by area from its mesh or sphere. Without a shape the built-in sphere is
 * drawn by direction, except from a viewpoint inside it.
 */
#include "scene/TransducerSampling.h"

#include <algorithm>

#include "math/Directions.h"
#include "math/Icosahedron.h"
#include "scene/SurfaceMesh.h"

namespace qeva {

namespace {

using math::RandomFloats;
using math::Vector4;

constexpr float pi = std::numbers::pi_v<float>;
constexpr float perSteradian = 1.0f / (4.0f * pi);

/// Below this square of radius ÷ distance a sphere counts as its centre.
constexpr float pointLikeSize = 1e-6f;

struct SurfacePoint {
    Vector4 position;
    Vector4 normal;
    /// By area; 1 on a sphere of radius 0.
    float density;
};

// An area of 4 gives 0.25. One of 0, as of a sphere without radius, gives 1 instead of infinity,
// so weights can still be divided by it.
float areaDensity(float area) { return area >= FLT_MIN ? 1.0f / area : 1.0f; }

SurfacePoint sampleSphere(const PropagationSphere& sphere, RandomFloats& random) {
    const Vector4 normal = uniformDirection(random);
    return {sphere.center + normal * sphere.radius, normal, areaDensity(sphere.area())};
}

SurfacePoint sampleMesh(const SurfaceMesh& mesh, RandomFloats& random) {
    const auto& shares = mesh.sampler.cumulativeArea;
    // The first share above the draw wins, which skips triangles without area, as they have no
    // normal: with shares 0.25, 0.25 and 1, a draw of 0.25 gives triangle 2.
    const float* share = std::ranges::upper_bound(shares, random.next());
    // If rounding leaves the last share at or below the draw, this takes the first triangle that
    // reaches that share, not an empty one after it. The mesh must have a triangle, as `share[-1]`
    // is read.
    if (share == shares.end()) share = std::ranges::lower_bound(shares, share[-1]);

    const auto corners = mesh.triangleMesh.getCorners(uint32_t(share - shares.begin()));
    return {uniformPointIn(corners[0], corners[1], corners[2], random),
            normalize(cross(corners[1] - corners[0], corners[2] - corners[0])),
            areaDensity(mesh.sampler.totalArea)};
}

SurfacePoint sampleShape(const GeometrySampler& shape, RandomFloats& random) {
    return shape.mesh ? sampleMesh(*shape.mesh, random) : sampleSphere(shape.sphere, random);
}

RayStart toScene(const PropagationTransducer& transducer, Vector4 position, Vector4 direction,
                 float weight) {
    // A direction takes only the basis, since moving the transducer must not turn it, and loses
    // any scale in the normalization.
    return {transducer.transform.transform(position),
            normalize(transducer.transform.basis.transform(direction)), weight};
}

RayStartWithDensities leaveBuiltInSphere(const PropagationTransducer& transducer,
                                         Vector4 direction) {
    // One direction is both the normal and the way the ray leaves, so its density is by solid
    // angle and doesn't depend on the radius.
    const Vector4 position = transducer.localCenter + direction * transducer.radius;
    return {toScene(transducer, position, direction, perSteradian), perSteradian,
            transducer.radius == 0.0f ? 1.0f : perSteradian};
}

VisiblePoint seeSurfacePoint(const SurfacePoint& point, Vector4 viewpoint, float weightScale) {
    const Vector4 offset = viewpoint - point.position;
    const float cosine = dot3(normalize(offset), point.normal);
    // Distance squared over cosine turns a density by area into one by solid angle: 0.1 at a
    // distance of 2 and a cosine of 0.5 becomes 4 / 0.5 × 0.1 = 0.8.
    return {point.position, point.normal, point.density * weightScale,
            cosine > 0.0f ? dot3(offset, offset) / cosine * point.density : 0.0f, point.density};
}

/// Draws evenly from the cone of directions in which the sphere is seen. `size` is the square of
/// radius ÷ distance, below 1.
VisiblePoint seeSphere(const PropagationSphere& sphere, Vector4 viewpoint, float size,
                       RandomFloats& random) {
    // Angles are kept as 1 − cosine: the cosines of a narrow cone differ only in their last bits.
    const float rim = size / (1.0f + std::sqrt(1.0f - size));
    // Equal steps of 1 − cosine cover equal solid angles, so the draw is even. At a size of 0.75
    // the rim is 0.75 / 1.5 = 0.5, and the density 1 / (2π × 0.5) = 0.32.
    const float offAxis = (1.0f - random.next()) * rim;
    const float sineSquared = offAxis * (2.0f - offAxis);
    const auto around = math::fastSineAndCosine(2.0f * pi * random.next());

    // Where that ray meets the sphere, the normal makes an angle with the axis, of this cosine.
    const float cosine = sineSquared / std::sqrt(size) +
                         (1.0f - offAxis) * std::sqrt(std::max(0.0f, 1.0f - sineSquared / size));
    // The cosine runs from 1 at the nearest point to √size on the horizon. Rounding there can push
    // the roots' arguments below 0, hence the clamps.
    const float sine = std::sqrt(std::max(0.0f, 1.0f - cosine * cosine));
    // The frame's axis points away from the viewpoint, so the negative cosine turns the normal
    // back towards it.
    const Vector4 normal = frameAround(normalize(sphere.center - viewpoint))
                               .transform({sine * around.cosine, sine * around.sine, -cosine});

    const float density = areaDensity(sphere.area());
    return {sphere.center + normal * sphere.radius, normal, density, 1.0f / (2.0f * pi * rim),
            density};
}

} // namespace

RayStart sample(const PropagationTransducer& transducer, RandomFloats& random) {
    RayStart start = sampleWithDensities(transducer, random);
    // The undivided weight holds the density as a factor, so dividing leaves just the shape's
    // scale, or 1.
    start.weight = transducer.shape ? transducer.shape->weightScale : 1.0f;
    return start;
}

RayStartWithDensities sampleWithDensities(const PropagationTransducer& transducer,
                                          RandomFloats& random) {
    if (!transducer.shape) return leaveBuiltInSphere(transducer, uniformDirection(random));
    const auto [position, normal, density] = sampleShape(*transducer.shape, random);
    return {toScene(transducer, position, normal, density * transducer.shape->weightScale), density,
            density};
}

RayStartWithDensities sampleStratified(const PropagationTransducer& transducer, uint32_t& stratum,
                                       RandomFloats& random) {
    if (transducer.shape) return sampleWithDensities(transducer, random);

    using Solid = math::UnitIcosahedron;
    // Checked before use: after face 19 the caller holds 20, which starts over at 0 here.
    if (stratum >= std::size(Solid::TRIANGLES)) stratum = 0;
    const auto& face = Solid::TRIANGLES[stratum++];
    return leaveBuiltInSphere(
        transducer, normalize(uniformPointIn(Solid::VERTICES[face[0]], Solid::VERTICES[face[1]],
                                             Solid::VERTICES[face[2]], random)));
}

VisiblePoint sampleFromPointLocal(const PropagationTransducer& transducer, Vector4 viewpoint,
                                  RandomFloats& random) {
    if (const auto& shape = transducer.shape)
        return seeSurfacePoint(sampleShape(*shape, random), viewpoint, shape->weightScale);

    const PropagationSphere sphere{transducer.localCenter, transducer.radius};
    const Vector4 offset = sphere.center - viewpoint;
    const float radiusSquared = sphere.radius * sphere.radius;
    const float distanceSquared = dot3(offset, offset);
    // This comes first so that a radius of 0 ends here even when the viewpoint is the centre
    // itself, where both squares are 0.
    if (radiusSquared <= pointLikeSize * distanceSquared) return seePoint(sphere.center, viewpoint);
    // From within, no cone bounds the sphere. The outward normals face away, so the solid angle
    // density becomes 0.
    if (distanceSquared <= radiusSquared)
        return seeSurfacePoint(sampleSphere(sphere, random), viewpoint, 1.0f);
    // The size is below 1 here, as `seeSphere` needs for its root: radius 1 at distance 2 gives
    // 0.25.
    return seeSphere(sphere, viewpoint, radiusSquared / distanceSquared, random);
}

} // namespace qeva
