#pragma once

#include "geometry/Geometry.h"
#include "math/AffineTransform.h"

namespace qeva::math {

/// The geometries of a scene and where each stands in the world.
class GeometryArray {
public:
    struct GeometryInfo {
        const Geometry* geometry;
    };

    /// Each the other's inverse.
    struct GeometryTransform {
        AffineTransform toLocal;
        AffineTransform toWorld;
    };

    /// The box in the world around a geometry's own box.
    Range<Vector4> getWorldAABB(uint32_t index) const;

    /// Parallel. Each geometry has a `getAABB`, and its box isn't empty.
    ArrayList<GeometryInfo, uint32_t> geometries;
    ArrayList<GeometryTransform, uint32_t, AlignedAllocator<128>> transforms;
};

} // namespace qeva::math
