/*
 * Answers ray and box queries by walking the box tree and testing the triangles in its leaves
 * several at a time. The queries are static functions that installQueries puts into the Geometry
 * base's pointers, and each casts the geometry it is given back to a TriangleTree. They must
 * therefore only be called with one.
 */
#include "geometry/TriangleTree.h"

#include "geometry/BoxTreeQueries.h"
#include "geometry/RayVsTriangles.h"

namespace qeva::math {

void TriangleTree::installQueries() {
    intersectRay = intersectRayVsTriangles;
    intersectRayAnyHit = intersectRayVsTrianglesAnyHit;
    testRange = testRangeVsTriangles;
    queryRange = queryRangeVsTriangles;
    getAABB = getTreeAABB;
}

void TriangleTree::intersectRayVsTriangles(const Geometry* geometry, GeometryRay* ray) {
    RayVsTriangles search(*ray);
    visitNearestFirst(
        static_cast<const TriangleTree*>(geometry)->tree_, *ray,
        [&](const CachedTriangle& triangles, float tMax) { return search.test(triangles, tMax); });
    const RayVsTriangles::Hit* hit = search.nearest();
    if (!hit) return;
    ray->tMax = hit->t;
    ray->primitiveIndex = hit->index();
    ray->normal = hit->get(hit->triangles->normal);
    ray->u = hit->u;
    ray->v = hit->v;
    ray->hitGeometry = geometry->userData;
}

void TriangleTree::intersectRayVsTrianglesAnyHit(const Geometry* geometry, GeometryRay* ray) {
    RayVsTriangles search(*ray);
    visitAlong(static_cast<const TriangleTree*>(geometry)->tree_, *ray,
               [&](const CachedTriangle& triangles) {
                   search.test(triangles, ray->tMax);
                   return search.nearest() != nullptr;
               });
    // Only primitiveIndex reports the hit; tMax, the normal and the weights stay as they were, and
    // the hit needn't be the nearest.
    if (const RayVsTriangles::Hit* hit = search.nearest()) ray->primitiveIndex = hit->index();
}

bool TriangleTree::testRangeVsTriangles(const Geometry* geometry, const Range<Vector4>& range) {
    bool overlaps = false;
    visitOverlapping(
        static_cast<const TriangleTree*>(geometry)->tree_, range,
        [&](const CachedTriangle& triangles) { return overlaps = triangles.overlap(range) != 0; });
    return overlaps;
}

void TriangleTree::queryRangeVsTriangles(const Geometry* geometry, const Range<Vector4>& range,
                                         PrimitiveList& found) {
    visitOverlapping(static_cast<const TriangleTree*>(geometry)->tree_, range,
                     [&](const CachedTriangle& triangles) {
                         // Each set bit is a lane whose triangle overlaps, and lanes & (lanes - 1)
                         // clears the lowest: 0b0101 adds the indices in lanes 0 and 2. Earlier
                         // contents of found are kept.
                         for (unsigned lanes = triangles.overlap(range); lanes; lanes &= lanes - 1)
                             found.addNew(triangles.index[std::countr_zero(lanes)]);
                         return false;
                     });
}

Range<Vector4> TriangleTree::getTreeAABB(const Geometry* geometry) {
    return static_cast<const TriangleTree*>(geometry)->tree_.getAABB();
}

} // namespace qeva::math
