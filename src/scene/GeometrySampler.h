#pragma once

#include <numbers>

#include "geometry/Range.h"

namespace qeva {

struct SurfaceMesh;

struct PropagationSphere {
    float area() const { return 4.0f * std::numbers::pi_v<float> * radius * radius; }
    math::Range<math::Vector4> bounds() const {
        const math::Vector4 reach(radius, radius, radius);
        return {center - reach, center + reach};
    }

    math::Vector4 center;
    float radius = 0; ///< 0 for a point
};

/// The shape of a source or a listener, in its own frame: the surface on which its rays start and
/// end.
struct GeometrySampler {
    /// Has an area above 0, and is kept alive by the `PropagationScene` that this belongs to. Null
    /// when the shape is the sphere.
    const SurfaceMesh* mesh = nullptr;
    PropagationSphere sphere;

    math::Range<math::Vector4> bounds;
    float area = 0;
    float weightScale = 1; ///< the square of the transducer's gain
};

} // namespace qeva
