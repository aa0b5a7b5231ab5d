#pragma once

#include "geometry/GeometryArray.h"
#include "geometry/TriangleTree.h"

namespace qeva::math {

/// A bounding-volume hierarchy that finds the parts of its source that a ray or a box meets. The
/// owner sets `source` and `userData` and rebuilds the tree after every change of the source, while
/// nothing asks it anything.
///
/// A source of triangles has getTriangleCount() and getCorners(triangle).
template <typename Source>
class AABBTree4 : public TriangleTree {
public:
    /// False without a source.
    bool rebuild() {
        if (!source) return false;
        build(*source);
        return true;
    }

    const Source* source = nullptr;
};

/// A scene's geometries. Rays are carried into the frame of each, and what they hit there back.
template <>
class AABBTree4<GeometryArray> : public Geometry {
public:
    /// Allocates only for more geometries than it ever had. False without a source.
    bool rebuild();
    /// The same for a caller who has the world box of each geometry at hand.
    bool rebuild(const Range<Vector4>* worldBoxes);

    static void intersectRayVsGeometry(const Geometry* tree, GeometryRay* ray);
    static void intersectRayVsGeometryAnyHit(const Geometry* tree, GeometryRay* ray);
    /// These find geometries by their boxes alone.
    static bool testRangeVsGeometry(const Geometry* tree, const Range<Vector4>& range);
    static void queryRangeVsGeometry(const Geometry* tree, const Range<Vector4>& range,
                                     PrimitiveList& geometries);
    static Range<Vector4> getTreeAABB(const Geometry* tree);

    const GeometryArray* source = nullptr;

private:
    struct Leaf {
        uint32_t count = 0;
        uint32_t geometries[BoxNodes::leafSize];
    };

    template <typename GetBox>
    bool build(GetBox getWorldBox);

    BoxTree<Leaf> tree_;
    BoxNodes::Boxes boxes_;
    BoxNodes::Nodes scratch_;
};

} // namespace qeva::math
