#pragma once

#include <cmath>

#include "geometry/Geometry.h"
#include "geometry/SimpleTriangleMesh.h"
#include "math/Random.h"

namespace qeva::math {

/// A closed room of 12 × 4 × 8 m around the origin, whose walls are grids of cells × cells squares.
/// Their corners lie up to half of `bumps` metres off the wall in each direction.
inline SimpleTriangleMesh bumpyRoom(uint32_t cells, float bumps) {
    SimpleTriangleMesh mesh;
    const auto addCorner = [&](const Vector<uint32_t, 3>& cell) {
        // Walls that meet share the corners of their edge, so chance depends on the place alone.
        Random<float, Xoroshiro128Plus> random((cell[0] * 1024 + cell[1]) * 1024 + cell[2]);
        const Vector4 place =
            Vector4(float(cell[0]), float(cell[1]), float(cell[2])) / float(cells) - 0.5f;
        const Vector4 bump = Vector4(random.next(), random.next(), random.next()) - 0.5f;
        const Vector4 corner = place * Vector4(12.0f, 4.0f, 8.0f) + bump * bumps;
        mesh.vertices.addNew(corner.x(), corner.y(), corner.z());
    };
    for (uint32_t wall = 0; wall < 6; ++wall) {
        const uint32_t across = wall / 2, u = (across + 1) % 3, v = (across + 2) % 3;
        for (uint32_t i = 0; i < cells * cells; ++i) {
            const uint32_t first = mesh.vertices.size();
            for (const auto& [right, up] : {std::pair(0u, 0u), {1u, 0u}, {1u, 1u}, {0u, 1u}}) {
                Vector<uint32_t, 3> cell;
                cell[across] = wall % 2 * cells;
                cell[u] = i % cells + right;
                cell[v] = i / cells + up;
                addCorner(cell);
            }
            mesh.triangles.addNew(Vector<uint32_t, 3>{first, first + 1, first + 2});
            mesh.triangles.addNew(Vector<uint32_t, 3>{first, first + 2, first + 3});
        }
    }
    return mesh;
}

/// From somewhere well inside the room in any direction, of length 1.
inline GeometryRay rayInside(Random<float, Xoroshiro128Plus>& random) {
    const auto vector = [&] {
        return Vector4(random.next(), random.next(), random.next(), 0.5f) - 0.5f;
    };
    GeometryRay ray;
    ray.origin = vector() * Vector4(10.0f, 3.0f, 6.0f);
    do ray.direction = vector();
    while (dot3(ray.direction, ray.direction) > 0.25f);
    ray.direction /= std::sqrt(dot3(ray.direction, ray.direction));
    return ray;
}

} // namespace qeva::math
