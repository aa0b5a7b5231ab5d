#pragma once

#include "geometry/boundaries/MeshBoundaryList.h"

namespace qeva::math {

/// Finds nearly straight chains of sharp convex edges, such as the sides of a box.
class ColinearMeshBoundaryFinder {
public:
    /// In degrees.
    struct Parameters {
        /// From one edge of a chain to the next.
        float maxTurn = 0.0f;
        /// From one face of an edge to the other.
        float minBend = 0.0f;
    };

    /// Appends a boundary for each chain. No edge is in two of them.
    void findBoundaries(const ConnectedMesh& mesh, const Parameters& parameters,
                        MeshBoundaryList& boundaries);

private:
    /// Follows a boundary onwards from one end of its first edge.
    void growBoundary(const ConnectedMesh& mesh, uint32_t seed, uint32_t end, float minAngle,
                      float minCosine, MeshBoundary& boundary);
    bool isSharp(uint32_t edge, float minAngle) const;

    /// For each edge, in radians.
    PODArray<float, 1, uint32_t> outsideAngles_;
};

} // namespace qeva::math
