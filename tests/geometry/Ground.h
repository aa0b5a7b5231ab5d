#pragma once

#include <algorithm>
#include <cstdlib>
#include <initializer_list>
#include <vector>

#include "geometry/Terrain.h"
#include "geometry/boundaries/MeshBoundaryList.h"

namespace qeva::math {

/// 8 × 8 squares of 1 m, with a vertex at each whole x and z, and edges also from each vertex to
/// the next on the diagonal, where both x and z are greater.
template <typename Height>
ConnectedMesh ground(Height height) {
    ConnectedMesh mesh;
    mesh.buildMesh(terrain(8, 8.0f, height));
    return mesh;
}

/// A table that ends at x = 4 and at z = 4. It falls away by 45° beyond, and by 60° from one slope
/// to the other at the ridge between them.
inline float table(float x, float z) { return -std::max({0.0f, x - 4.0f, z - 4.0f}); }

/// Along x: a ridge at 2, a valley at 4 and a ridge at 6, of 90° each.
inline float ridges(float x, float) { return -std::abs(std::abs(x - 4.0f) - 2.0f); }

struct GroundPoint {
    int x, z;
};

/// The edges on the way through these points, each of which must lie straight or on the diagonal
/// from the one before.
inline MeshBoundary path(const ConnectedMesh& mesh, std::initializer_list<GroundPoint> points) {
    const auto vertex = [](const GroundPoint& p) { return uint32_t(p.z * 9 + p.x); };
    const auto sign = [](int x) { return (x > 0) - (x < 0); };
    MeshBoundary edges;
    GroundPoint at = *points.begin();
    for (const GroundPoint& next : points) {
        while (at.x != next.x || at.z != next.z) {
            const GroundPoint step{at.x + sign(next.x - at.x), at.z + sign(next.z - at.z)};
            uint32_t edge;
            if (!mesh.findEdge(vertex(at), vertex(step), edge)) std::abort();
            edges.add(edge);
            at = step;
        }
    }
    return edges;
}

inline MeshBoundaryList listOf(std::initializer_list<MeshBoundary> boundaries) {
    MeshBoundaryList list;
    for (const MeshBoundary& boundary : boundaries) list.addNew(boundary);
    return list;
}

/// In an order that doesn't depend on that of the boundaries or of their edges.
inline std::vector<std::vector<uint32_t>> sorted(const MeshBoundaryList& boundaries) {
    std::vector<std::vector<uint32_t>> all;
    for (const MeshBoundary& boundary : boundaries) {
        all.emplace_back(boundary.begin(), boundary.end());
        std::sort(all.back().begin(), all.back().end());
    }
    std::sort(all.begin(), all.end());
    return all;
}

} // namespace qeva::math
