/*
 * Finds a geometry's box in the world by transforming the box it reports itself.
 */
#include "geometry/GeometryArray.h"

namespace qeva::math {

Range<Vector4> GeometryArray::getWorldAABB(uint32_t index) const {
    const Geometry* geometry = geometries[index].geometry;
    return transformBox(transforms[index].toWorld, geometry->getAABB(geometry));
}

} // namespace qeva::math
