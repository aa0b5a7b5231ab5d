#pragma once

#include <cmath>

#include "geometry/SimpleTriangleMesh.h"

namespace qeva::math {

/// A square of ground, its first corner at the origin, of cells × cells squares of two triangles
/// each that face upwards (+y). They have material 0, or 1 in the half with the larger x.
template <typename Height>
SimpleTriangleMesh terrain(uint32_t cells, float width, Height height,
                           const Vector4& origin = Vector4()) {
    SimpleTriangleMesh mesh;
    for (uint32_t i = 0; i < (cells + 1) * (cells + 1); ++i) {
        const float x = width * float(i % (cells + 1)) / float(cells);
        const float z = width * float(i / (cells + 1)) / float(cells);
        mesh.vertices.addNew(origin + Vector4(x, height(x, z), z));
    }
    for (uint32_t i = 0; i < cells * cells; ++i) {
        const uint32_t a = i / cells * (cells + 1) + i % cells, b = a + 1;
        const uint32_t c = b + cells + 1, d = a + cells + 1;
        mesh.triangles.addNew(Vector<uint32_t, 3>{a, c, b});
        mesh.triangles.addNew(Vector<uint32_t, 3>{a, d, c});
        for (int half = 0; half < 2; ++half) mesh.materials.addNew(i % cells < cells / 2 ? 0u : 1u);
    }
    return mesh;
}

inline SimpleTriangleMesh floor(uint32_t cells, float width) {
    return terrain(cells, width, [](float, float) { return 0.0f; });
}

/// With hills 7 m high.
inline SimpleTriangleMesh hills(uint32_t cells, float width, const Vector4& origin = Vector4()) {
    const auto height = [](float x, float z) {
        return 3.0f * std::sin(0.13f * x) * std::cos(0.17f * z) +
               0.5f * std::sin(0.3f * x + 0.2f * z);
    };
    return terrain(cells, width, height, origin);
}

/// Of all triangles with this material.
inline double areaOf(const SimpleTriangleMesh& mesh, uint32_t material) {
    double area = 0.0;
    for (uint32_t i = 0; i < mesh.getTriangleCount(); ++i) {
        if (mesh.materials[i] != material) continue;
        const Vector<Vector4, 3> corners = mesh.getCorners(i);
        const Vector4 normal = cross(corners[1] - corners[0], corners[2] - corners[0]);
        area += 0.5 * std::sqrt(dot3(normal, normal));
    }
    return area;
}

} // namespace qeva::math
