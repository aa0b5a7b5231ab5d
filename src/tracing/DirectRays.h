#pragma once

#include <array>
#include <cfloat>

#include "math/Random.h"
#include "scene/PropagationTransducer.h"

/// The rays that stand for the direct sound of one source, by what the source and the listener look
/// like. Nothing here knows of bands, walls or air. Lengths are in scene units.
namespace qeva {

/// From a point of the listener to a point of the source.
struct DirectRay {
    /// Its ends face each other. One whose ends don't still tells how near the source is.
    bool carriesSound() const { return weight >= 0.0f; }

    math::Vector4 start;
    math::Vector4 direction; ///< a unit vector, or 0 when the ends coincide
    float length = FLT_MAX;  ///< stays so when the ray misses the source
    /// Its share of the source's power, before the distance law.
    float weight = -1.0f;
};

/// The one ray to a source without a size.
DirectRay rayToPoint(const PropagationTransducer& listener, const PropagationTransducer& source);

/// To the middle of what the listener sees of a sphere, and to a ring around it. A sphere that is
/// small or far away is heard by these, from every side and however it is stretched: few random
/// rays could all end beneath the ground that it lies on.
constexpr size_t smallSphereRayCount = 8;
std::array<DirectRay, smallSphereRayCount> raysToSmallSphere(const PropagationTransducer& listener,
                                                             const PropagationTransducer& source);

/// Random rays to a sphere, spread evenly over the cone in which the listener's centre sees it.
class RaysToSphere {
public:
    /// Where the two spheres overlap, the listener is moved back until they are `gap` apart.
    RaysToSphere(const PropagationTransducer& listener, const PropagationTransducer& source,
                 uint32_t rayBudget, float gap);

    DirectRay draw(math::RandomFloats& random) const;

    /// Then these would be few, and `raysToSmallSphere` are better.
    bool looksSmall;
    uint32_t count;
    /// Then no wall lies between the two, and the rays must not be tested against any.
    bool overlaps;
    /// How much the sound has a direction: it falls from 1 to 0 as the listener moves from the
    /// surface to the centre, where the sound is all around.
    float directionality = 1.0f;

private:
    const PropagationTransducer& listener_;
    const PropagationTransducer& source_;
    math::Vector4 listenerCentre_;
    math::AffineTransform::Basis frame_; ///< z points to the source
    float distance_;                     ///< between the centres
    float coneDepth_;                    ///< 1 − the cosine of half the cone's angle
    float weight_;
};

/// Random rays between surfaces, when the source or the listener has a shape.
class RaysToShape {
public:
    RaysToShape(const PropagationTransducer& listener, const PropagationTransducer& source,
                uint32_t rayBudget);

    DirectRay draw(math::RandomFloats& random) const;

    uint32_t count;

private:
    const PropagationTransducer& listener_;
    const PropagationTransducer& source_;
    float weight_;
};

} // namespace qeva
