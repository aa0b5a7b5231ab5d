/*
 * Sorts the edges between differing face clusters by the pair of clusters they separate. A hash
 * map collects one boundary for each pair, and the finished boundaries are moved to the caller's
 * list at the end.
 */
#include "geometry/boundaries/FaceClusterMeshBoundaryFinder.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/HashMap.h"

namespace qeva::math {

void FaceClusterMeshBoundaryFinder::findBoundaries(const ConnectedMesh& mesh,
                                                   const Parameters& parameters,
                                                   const FaceClusterer::Clusters& clusters,
                                                   MeshBoundaryList& boundaries) {
    const float maxCosine = std::cos(std::clamp(parameters.minAngle, 0.0f, 180.0f) *
                                     (std::numbers::pi_v<float> / 180.0f));
    HashMap<ClusterPair, MeshBoundary, uint32_t, uint32_t> found;
    for (uint32_t i = 0; i < mesh.edges.size(); ++i) {
        const ConnectedMesh::Edge& edge = mesh.edges[i];
        if (!edge.isValid() || edge.faces.size() != 2) continue;
        const uint32_t a = clusters.findRoot(edge.faces[0]);
        const uint32_t b = clusters.findRoot(edge.faces[1]);
        if (a == b) continue;
        // A larger cosine means a smaller angle: for a minAngle of 60 the limit is 0.5, so walls
        // at 90 degrees, with cosine 0, pass, and clusters 20 degrees apart, with 0.94, are
        // skipped.
        if (dot3(normalize(clusters[a].normal), normalize(clusters[b].normal)) > maxCosine)
            continue;

        // Ordered, because an edge may list its faces either way round: roots 7 and 3 have to give
        // the same key and hash as 3 and 7.
        const ClusterPair pair{std::min(a, b), std::max(a, b)};
        const uint32_t hash = pair.larger * 0xCB1AB31F ^ pair.smaller * 0x8DA6B343;
        MeshBoundary* boundary = found.find(hash, pair);
        if (!boundary) boundary = found.addNew(hash, pair);
        boundary->add(i);
    }
    for (auto [pair, boundary] : found) boundaries.addNew(std::move(boundary));
}

} // namespace qeva::math
