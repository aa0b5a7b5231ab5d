/*
 * Grows chains of sharp edges greedily. The outside angle of each edge is computed once into
 * outsideAngles_, which also serves as the record of edges already used. Each sharp edge still
 * free then starts a boundary, which is extended from both of its ends until no edge goes on
 * straight enough.
 */
#include "geometry/boundaries/ColinearMeshBoundaryFinder.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numbers>

namespace qeva::math {

namespace {

constexpr float pi = std::numbers::pi_v<float>;
/// In place of the angle of an edge that no boundary may take, or that one has taken.
constexpr float unavailable = FLT_MAX;

} // namespace

void ColinearMeshBoundaryFinder::findBoundaries(const ConnectedMesh& mesh,
                                                const Parameters& parameters,
                                                MeshBoundaryList& boundaries) {
    outsideAngles_.resize(mesh.edges.size());
    for (uint32_t i = 0; i < mesh.edges.size(); ++i) {
        // Only an edge between exactly two faces has an angle between them.
        const bool isManifold = mesh.edges[i].isValid() && mesh.edges[i].faces.size() == 2;
        outsideAngles_[i] = isManifold ? mesh.getManifoldEdgeOutsideAngle(i) : unavailable;
    }

    // A flat edge has an outside angle of 180 degrees, so a minBend of 30 asks for at least 210.
    // The cap keeps the threshold within the 360 that isSharp accepts.
    const float minAngle = pi + std::min(parameters.minBend * (pi / 180.0f), pi);
    // A smaller turn has a larger cosine, so the largest turn becomes the smallest cosine: 60
    // degrees gives 0.5.
    const float minCosine = std::cos(std::clamp(parameters.maxTurn * (pi / 180.0f), 0.0f, pi));
    for (uint32_t i = 0; i < mesh.edges.size(); ++i) {
        if (!isSharp(i, minAngle)) continue;
        MeshBoundary& boundary = *boundaries.addNew();
        boundary.add(i);
        // Taken before growing, so that a chain that closes on itself stops here instead of adding
        // its first edge again.
        outsideAngles_[i] = unavailable;
        for (uint32_t end : {mesh.edges[i].vertex0, mesh.edges[i].vertex1})
            growBoundary(mesh, i, end, minAngle, minCosine, boundary);
    }
}

void ColinearMeshBoundaryFinder::growBoundary(const ConnectedMesh& mesh, uint32_t seed,
                                              uint32_t end, float minAngle, float minCosine,
                                              MeshBoundary& boundary) {
    const auto getDirection = [&](uint32_t from, uint32_t to) {
        return normalize(mesh.vertices[to].position - mesh.vertices[from].position);
    };
    uint32_t last = seed;
    for (;;) {
        // Turns are measured from the latest edge, not from the seed, so a chain may bend
        // gradually: with a maxTurn of 10 degrees, nine edges can turn by 80 in all.
        const Vector4 direction = getDirection(mesh.edges[last].getOtherEnd(end), end);
        uint32_t straightest = ConnectedMesh::INVALID_ID;
        float best = -FLT_MAX;
        for (uint32_t edge : mesh.vertices[end].edges) {
            if (!isSharp(edge, minAngle)) continue;
            const Vector4 onwards = getDirection(end, mesh.edges[edge].getOtherEnd(end));
            const float cosine = dot3(onwards, direction);
            if (cosine < minCosine || cosine <= best) continue;
            best = cosine;
            straightest = edge;
        }
        if (straightest == ConnectedMesh::INVALID_ID) return;
        boundary.add(straightest);
        // Every round uses up an edge, which is what ends the loop on closed chains.
        outsideAngles_[straightest] = unavailable;
        last = straightest;
        end = mesh.edges[last].getOtherEnd(end);
    }
}

bool ColinearMeshBoundaryFinder::isSharp(uint32_t edge, float minAngle) const {
    // The upper bound is what rejects `unavailable`, which lies far above 2 pi.
    return outsideAngles_[edge] >= minAngle && outsideAngles_[edge] <= 2.0f * pi;
}

} // namespace qeva::math
