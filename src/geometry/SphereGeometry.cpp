#include "geometry/SphereGeometry.h"

#include <cmath>

namespace qeva::math {

SphereGeometry::SphereGeometry() {
    intersectRay = intersectRayVsSphere;
    intersectRayAnyHit = intersectRayVsSphere;
    getAABB = getSphereAABB;
}

void SphereGeometry::intersectRayVsSphere(const Geometry* geometry, GeometryRay* ray) {
    const auto& sphere = *static_cast<const SphereGeometry*>(geometry);
    const Vector4 toCentre = sphere.centre - ray->origin;
    const float a = dot3(ray->direction, ray->direction);
    const float middle = dot3(toCentre, ray->direction) / a;

    // The chord's half length comes from the ray's distance to the centre. The difference of the
    // squared distance and radius would lose small spheres far away.
    const Vector4 miss = toCentre - ray->direction * middle;
    const float halfChord = std::sqrt((sphere.radius * sphere.radius - dot3(miss, miss)) / a);

    // From the surface or from inside, the far side is what the ray meets.
    float t = middle - halfChord;
    if (t < ray->tMin) t = middle + halfChord;
    // Not a number for a ray that passes by or has no direction.
    if (!(t >= ray->tMin && t <= ray->tMax)) return;

    ray->tMax = t;
    ray->normal = ray->origin + ray->direction * t - sphere.centre;
    ray->primitiveIndex = 0;
    ray->hitGeometry = geometry->userData;
}

Range<Vector4> SphereGeometry::getSphereAABB(const Geometry* geometry) {
    const auto& sphere = *static_cast<const SphereGeometry*>(geometry);
    return {sphere.centre - sphere.radius, sphere.centre + sphere.radius};
}

} // namespace qeva::math
