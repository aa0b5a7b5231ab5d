#include "geometry/GeometryArray.h"

namespace qeva::math {

Range<Vector4> GeometryArray::getWorldAABB(uint32_t index) const {
    const Geometry* geometry = geometries[index].geometry;
    const Range<Vector4> local = geometry->getAABB(geometry);
    const AffineTransform& toWorld = transforms[index].toWorld;
    const Vector4 centre = (local.min + local.max) * 0.5f;
    const Vector4 half = local.max - centre;
    const Vector4 reach = abs(toWorld.basis.x * half.x()) + abs(toWorld.basis.y * half.y()) +
                          abs(toWorld.basis.z * half.z());
    const Vector4 worldCentre = toWorld.transform(centre);
    return {worldCentre - reach, worldCentre + reach};
}

} // namespace qeva::math
