#pragma once

#include "geometry/simplification/CollapseHeap.h"
#include "geometry/simplification/ErrorQuadric.h"
#include "platform/ThreadPool.h"

namespace qeva::math {

/// Simplifies a mesh for sound: merges the ends of the edge that changes the surface least, again
/// and again, while the merged vertex stays within a distance of the old faces' planes. The surface
/// itself can stray further at a few places.
///
/// Open borders of the mesh and borders between materials stay where they are.
class EdgeCollapser {
public:
    /// Distances are in mesh units and angles in degrees.
    struct Parameters {
        float maxError = 0.0f;
        /// How far a face may turn away from where it faced at first; below 90.
        float maxNormalAngle = 20.0f;
        /// As long as there are more faces than this, the error may grow beyond its maximum. Passes
        /// on several threads ignore it.
        uint32_t targetFaceCount = 0xFFFFFFFF;

        /// The work runs in passes; each sums up the errors anew.
        uint64_t maxPasses = ~uint64_t(0);
        /// Every pass but the last leaves this share of its edges to the next.
        float deferFraction = 0.0f;
        /// There is a next pass only if the last one collapsed more than this share of its edges.
        float minProgressFraction = 0.01f;
        /// Measures each pass's errors from the surface that it starts with, not from the first.
        bool recomputePlanes = false;

        bool preserveMaterials = true;
        /// Turns edges between thin triangles, opposite to corners of more than 180° − flipAngle,
        /// where the surface moves by no more than this share of the maximum error.
        bool flipEdges = false;
        float flipAngle = 20.0f;
        float flipDistanceFactor = 0.15f;

        /// Helps with passes over more edges than one job is worth.
        ThreadPool* threadPool = nullptr;
        uint32_t edgesPerJob = 16384;
    };

    EdgeCollapser(const Parameters& parameters, ConnectedMesh& mesh);

    void collapseEdges();

    /// Turns an edge if the narrowest corner of its two triangles gets wider. One of the corners
    /// opposite to it must have a cosine below `cosOpposite` and lie within the distance of the
    /// other triangle's plane.
    static void tryFlipEdge(ConnectedMesh& mesh, uint32_t edge, float cosOpposite,
                            float maxDistance);

private:
    struct Plane {
        Vector4 normal;
        double offset;
    };
    /// What became of the edges of a pass, or of a part of it.
    struct Progress {
        Progress& operator+=(const Progress& other);

        uint32_t candidates = 0;
        uint32_t collapsed = 0;
        /// Those not tried yet.
        uint32_t left = 0;
    };

    Progress runSerialPass(bool isLast);
    Progress runParallelPass(bool isLast, uint32_t remaining);
    void initializeQEMMatrices(bool computePlanes);
    bool isCandidate(uint32_t edge) const;
    void rate(uint32_t edge);
    Vector4 computeCollapseTarget(const ErrorQuadric& quadric, uint32_t edge) const;
    bool canCollapseEdge(uint32_t edge) const;
    bool canMoveEnd(uint32_t edge, uint32_t end, Vector4 target, uint32_t material) const;
    Progress doCollapseEdges(CollapseHeap& heap, uint32_t validFaces, bool isLast);
    void tryFlipEdge(uint32_t edge);

    const Parameters parameters_;
    /// Between the normals of a face at first and now.
    const float lowestCosine_;
    ConnectedMesh& mesh_;
    /// For each vertex.
    PODArray<ErrorQuadric, 1, uint32_t> quadrics_;
    /// For each face.
    PODArray<Plane, 1, uint32_t, AlignedAllocator<16>> planes_;
    /// For each edge.
    EdgeCollapseRecords records_;
};

} // namespace qeva::math
