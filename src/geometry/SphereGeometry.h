#pragma once

#include "geometry/Geometry.h"

namespace qeva::math {

/// A sphere, seen by rays from outside and inside. It answers no questions about boxes.
struct SphereGeometry : Geometry {
    SphereGeometry();

    /// Also finds hits at exactly tMin and tMax.
    static void intersectRayVsSphere(const Geometry* sphere, GeometryRay* ray);
    static Range<Vector4> getSphereAABB(const Geometry* sphere);

    Vector4 centre;
    float radius = 0.5f;
};

} // namespace qeva::math
