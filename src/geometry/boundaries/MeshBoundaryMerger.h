#pragma once

#include "geometry/AABBTree4.h"
#include "geometry/boundaries/MeshBoundaryList.h"
#include "geometry/simplification/BoundaryCylinder.h"
#include "platform/DisjointSet.h"

namespace qeva::math {

/// All edges of some boundaries, for a tree of triangles: of each, two corners are the same.
struct MeshBoundaryListGeometry {
    struct Primitive {
        uint32_t edge;
        uint32_t boundary;
    };

    uint32_t getTriangleCount() const { return primitives.size(); }
    Vector<Vector4, 3> getCorners(uint32_t primitive) const {
        const ConnectedMesh::Edge& edge = mesh->edges[primitives[primitive].edge];
        const Vector4 end = mesh->vertices[edge.vertex1].position;
        return {mesh->vertices[edge.vertex0].position, end, end};
    }

    const ConnectedMesh* mesh = nullptr;
    ArrayList<Primitive, uint32_t> primitives;
};

/// Joins boundaries that continue one another: their ends are close, they look the same way, and
/// together they are still thin. Keeps its memory from call to call.
class MeshBoundaryMerger {
public:
    /// Lengths are in mesh units and angles in degrees.
    struct Parameters {
        /// From the end of one boundary to a vertex of the other.
        float maxDistance = 0.0f;
        /// Of the cylinder around both: its radius as a share of its length.
        float maxRadiusRatio = 0.0f;
        /// How far the two may run side by side.
        float maxOverlap = 0.0f;
        /// Between their mean normals.
        float maxNormalAngle = 0.0f;
        /// Of the cylinder around both.
        float maxRadius = 0.0f;

        /// Where several boundaries could follow, the one with the least sum of these does: of the
        /// distance as a share of its maximum, the ratio, the angle between the axes, the overlap
        /// and the angle between the normals. Angles count in radians.
        float distanceWeight = 0.0f;
        float ratioWeight = 0.0f;
        float axisAngleWeight = 0.0f;
        float overlapWeight = 0.0f;
        float normalAngleWeight = 0.0f;
    };

    /// Appends the merged boundaries to the output, which loses its empty ones. The two lists
    /// mustn't be the same.
    void mergeBoundaries(const ConnectedMesh& mesh, const Parameters& parameters,
                         const MeshBoundaryList& input, MeshBoundaryList& output);

    /// The cylinder around two boundaries.
    static Cylinder getMergedBoundaryCylinder(const ConnectedMesh& mesh, const MeshBoundary& a,
                                              MeshBoundary b);

private:
    class Merge;

    struct BoundaryInfo {
        static constexpr uint32_t none = 0xFFFFFFFF;

        BoundaryInfo(const ConnectedMesh& mesh, const MeshBoundary& boundary);
        /// How far along the axis a point lies.
        float project(Vector4 point) const;

        Cylinder cylinder;
        /// Of the cylinder's axis.
        Vector4 direction;
        float length;
        Vector4 meanNormal;
        /// The place in the output of the edges of all that were joined. Only the root knows it.
        uint32_t output = none;
    };

    /// For each boundary. The root of those that were joined describes them all.
    DisjointSet<BoundaryInfo, uint32_t, AlignedAllocator<16>> infos_;
    MeshBoundaryListGeometry geometry_;
    AABBTree4<MeshBoundaryListGeometry> tree_;
    Geometry::PrimitiveList nearby_;
};

} // namespace qeva::math
