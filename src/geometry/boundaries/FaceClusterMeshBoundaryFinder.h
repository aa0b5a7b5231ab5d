#pragma once

#include "geometry/boundaries/MeshBoundaryList.h"
#include "platform/DisjointSet.h"

namespace qeva::math {

/// Faces that belong together, such as those of one wall. Whoever wants their boundaries forms
/// them.
struct FaceClusterer {
    struct ClusterData {
        /// Of any length. Only that of a cluster's root counts.
        Vector4 normal;
    };
    /// One element for each face of a mesh.
    using Clusters = DisjointSet<ClusterData, uint32_t>;
};

/// Finds where clusters of faces meet at an angle.
class FaceClusterMeshBoundaryFinder {
public:
    struct Parameters {
        /// Between the normals of two clusters, in degrees.
        float minAngle = 0.0f;
    };

    /// Appends one boundary for each two clusters that meet, however many seams they share.
    static void findBoundaries(const ConnectedMesh& mesh, const Parameters& parameters,
                               const FaceClusterer::Clusters& clusters,
                               MeshBoundaryList& boundaries);

private:
    struct ClusterPair {
        bool operator==(const ClusterPair&) const = default;

        uint32_t smaller, larger;
    };
};

} // namespace qeva::math
