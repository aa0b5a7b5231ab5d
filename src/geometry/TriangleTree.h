#pragma once

#include "geometry/BoxTree.h"
#include "geometry/CachedTriangle.h"

namespace qeva::math {

/// A bounding-volume hierarchy that answers ray and box queries among triangles, whatever these
/// belong to.
class TriangleTree : public Geometry {
public:
    /// A triangle's corners, in the order in which it is wound.
    using Corners = Vector<Vector4, 3>;

    static void intersectRayVsTriangles(const Geometry* tree, GeometryRay* ray);
    static void intersectRayVsTrianglesAnyHit(const Geometry* tree, GeometryRay* ray);
    static bool testRangeVsTriangles(const Geometry* tree, const Range<Vector4>& range);
    static void queryRangeVsTriangles(const Geometry* tree, const Range<Vector4>& range,
                                      PrimitiveList& triangles);
    static Range<Vector4> getTreeAABB(const Geometry* tree);

protected:
    /// A triangle is known by its place in the source, which has getTriangleCount() and
    /// getCorners(triangle).
    template <typename Source>
    void build(const Source& source) {
        BoxTree<CachedTriangle>::Boxes boxes;
        boxes.resize(source.getTriangleCount());
        for (uint32_t i = 0; i < boxes.size(); ++i) {
            boxes[i] = {emptyBox(), i};
            for (const Vector4& corner : source.getCorners(i).elements)
                grow(boxes[i].box, {corner, corner});
        }
        tree_.build(boxes, [&](CachedTriangle& leaf, size_t lane, uint32_t triangle) {
            leaf.set(lane, source.getCorners(triangle), triangle);
        });
        installQueries();
    }

private:
    void installQueries();

    BoxTree<CachedTriangle> tree_;
};

} // namespace qeva::math
