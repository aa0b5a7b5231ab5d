#pragma once

#include "math/Random.h"
#include "scene/PropagationTransducer.h"

/// Random points on a source or a listener: where its rays start, and where paths are joined to it.
/// Rays leave a surface along its normal. A weight holds for all bands; that of a shape includes
/// the shape's `weightScale`, while the transducer's own is left to the caller.
namespace qeva {

/// The start of a ray, in the scene's frame.
struct RayStart {
    math::Vector4 position;
    math::Vector4 direction; ///< the outward unit normal
    float weight;
};

struct RayStartWithDensities : RayStart {
    /// Of the whole draw: by direction for the built-in sphere, by area for a shape.
    float density;
    /// Of the position alone; 1 for a point.
    float positionDensity;
};

/// A point on a transducer as it is seen from elsewhere, in the transducer's own frame.
struct VisiblePoint {
    math::Vector4 position;
    math::Vector4 normal;
    float weight;
    /// Of the draw, where it is seen from. 0 when the point faces away: it is then of no use.
    float solidAngleDensity;
    /// With which a ray would start at this point.
    float areaDensity;
    /// It is all of the transducer, which has no surface or is too small to show one.
    bool isPointLike = false;
};

/// The weight is divided by the density of the draw.
RayStart sample(const PropagationTransducer& transducer, math::RandomFloats& random);

/// The same draw, with the weight undivided.
RayStartWithDensities sampleWithDensities(const PropagationTransducer& transducer,
                                          math::RandomFloats& random);

/// Like that, but successive rays of the built-in sphere go through the 20 faces of an icosahedron
/// in turn, so that few of them see all around. The caller keeps the stratum, from 0 on.
RayStartWithDensities sampleStratified(const PropagationTransducer& transducer, uint32_t& stratum,
                                       math::RandomFloats& random);

/// Of the built-in sphere it draws only the side that faces the viewpoint.
VisiblePoint sampleFromPointLocal(const PropagationTransducer& transducer, math::Vector4 viewpoint,
                                  math::RandomFloats& random);

/// What that gives for a point. It takes no draw.
inline VisiblePoint seePoint(math::Vector4 point, math::Vector4 viewpoint) {
    const math::Vector4 offset = viewpoint - point;
    // A sphere shows a quarter of its surface, however small it is.
    return {point, normalize(offset), 0.25f, dot3(offset, offset), 0.07957747f, true};
}

} // namespace qeva
