/*
 * Builds a tree over the world boxes of a scene's geometries and answers ray and box queries with
 * it. Both rebuilds end in build(), which also sets the function pointers of the base, so that a
 * caller can query the tree like any other geometry. Ray queries walk the tree in world space and
 * hand each geometry they reach a copy of the ray in its own frame. Box queries go no deeper than
 * the geometries' boxes.
 */
#include "geometry/AABBTree4.h"

#include "geometry/BoxTreeQueries.h"

namespace qeva::math {

using GeometryTree = AABBTree4<GeometryArray>;

template <typename GetBox>
bool GeometryTree::build(GetBox getWorldBox) {
    if (!source) return false;
    boxes_.resize(source->geometries.size());
    // Each box carries its geometry's index, because building reorders the boxes.
    for (uint32_t i = 0; i < boxes_.size(); ++i) boxes_[i] = {getWorldBox(i), i};
    // The count follows the last place filled, so places must come in rising order: 0, 1, 2 leave
    // a count of 3.
    const auto fill = [](Leaf& leaf, size_t place, uint32_t geometry) {
        leaf.geometries[place] = geometry;
        leaf.count = uint32_t(place + 1);
    };
    tree_.reserve(boxes_.size());
    tree_.build(boxes_, fill, &scratch_);

    intersectRay = intersectRayVsGeometry;
    intersectRayAnyHit = intersectRayVsGeometryAnyHit;
    testRange = testRangeVsGeometry;
    queryRange = queryRangeVsGeometry;
    getAABB = getTreeAABB;
    return true;
}

bool GeometryTree::rebuild() {
    return build([this](uint32_t i) { return source->getWorldAABB(i); });
}

// Needs one box for each geometry of the source, in the same order, and reads them only during the
// call.
bool GeometryTree::rebuild(const Range<Vector4>* worldBoxes) {
    return build([=](uint32_t i) { return worldBoxes[i]; });
}

void GeometryTree::intersectRayVsGeometry(const Geometry* geometry, GeometryRay* ray) {
    const auto& tree = *static_cast<const GeometryTree*>(geometry);
    const GeometryArray& array = *tree.source;
    // Its tMax is kept from one geometry to the next, so a later one can only replace a hit with a
    // nearer one.
    GeometryRay local = *ray;
    visitNearestFirst(tree.tree_, *ray, [&](const Leaf& leaf, float) {
        for (uint32_t i = 0; i < leaf.count; ++i) {
            const uint32_t index = leaf.geometries[i];
            // The direction isn't normalised, so that distances stay those of the world.
            const AffineTransform& toLocal = array.transforms[index].toLocal;
            local.origin = toLocal.transform(ray->origin);
            local.direction = toLocal.basis.transform(ray->direction);
            // Cleared for each geometry, or an earlier hit would be taken for one on this
            // geometry.
            local.primitiveIndex = GeometryRay::noPrimitive;
            const Geometry* target = array.geometries[index].geometry;
            target->intersectRay(target, &local);
            if (!local.hasHit()) continue;

            // Through the transposed inverse: carried like a direction, the normal of a stretched
            // surface would no longer be at right angles to it.
            const AffineTransform::Basis& basis = toLocal.basis;
            const Vector4 normal = local.normal;
            // The length isn't restored: with a stretch of 2 along x, a local normal of (1, 1, 0)
            // becomes (0.5, 1, 0).
            ray->normal = {dot3(basis.x, normal), dot3(basis.y, normal), dot3(basis.z, normal)};
            ray->tMax = local.tMax;
            ray->primitiveIndex = local.primitiveIndex;
            ray->u = local.u;
            ray->v = local.v;
            ray->hitGeometry = local.hitGeometry;
            ray->geometryIndex = index;
        }
        // Tells the walk how far the nearest hit is, so that it can pass over boxes beyond it.
        return ray->tMax;
    });
}

void GeometryTree::intersectRayVsGeometryAnyHit(const Geometry* geometry, GeometryRay* ray) {
    const auto& tree = *static_cast<const GeometryTree*>(geometry);
    const GeometryArray& array = *tree.source;
    GeometryRay local = *ray;
    local.primitiveIndex = GeometryRay::noPrimitive;
    visitAlong(tree.tree_, *ray, [&](const Leaf& leaf) {
        for (uint32_t i = 0; i < leaf.count && !local.hasHit(); ++i) {
            const AffineTransform& toLocal = array.transforms[leaf.geometries[i]].toLocal;
            local.origin = toLocal.transform(ray->origin);
            local.direction = toLocal.basis.transform(ray->direction);
            const Geometry* target = array.geometries[leaf.geometries[i]].geometry;
            target->intersectRayAnyHit(target, &local);
        }
        return local.hasHit();
    });
    // Only the primitive index is handed back, and without a hit the ray stays as it was. The
    // caller must therefore have cleared the index beforehand.
    if (local.hasHit()) ray->primitiveIndex = local.primitiveIndex;
}

bool GeometryTree::testRangeVsGeometry(const Geometry* geometry, const Range<Vector4>& range) {
    const auto& tree = *static_cast<const GeometryTree*>(geometry);
    bool overlaps = false;
    visitOverlapping(tree.tree_, range, [&](const Leaf& leaf) {
        // A leaf may be reached through a box around several geometries, so each is tested by its
        // own, taken afresh from the source.
        for (uint32_t i = 0; i < leaf.count && !overlaps; ++i)
            overlaps = overlap(tree.source->getWorldAABB(leaf.geometries[i]), range);
        return overlaps;
    });
    return overlaps;
}

void GeometryTree::queryRangeVsGeometry(const Geometry* geometry, const Range<Vector4>& range,
                                        PrimitiveList& found) {
    const auto& tree = *static_cast<const GeometryTree*>(geometry);
    visitOverlapping(tree.tree_, range, [&](const Leaf& leaf) {
        for (uint32_t i = 0; i < leaf.count; ++i) {
            if (overlap(tree.source->getWorldAABB(leaf.geometries[i]), range))
                found.addNew(leaf.geometries[i]);
        }
        // Never ends the walk early, since all overlapping geometries are wanted. They are added
        // to what the list already holds.
        return false;
    });
}

Range<Vector4> GeometryTree::getTreeAABB(const Geometry* geometry) {
    return static_cast<const GeometryTree*>(geometry)->tree_.getAABB();
}

} // namespace qeva::math
