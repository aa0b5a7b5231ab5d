#pragma once

#include <cstdint>

#include "math/SIMDScalar.h"
#include "math/Vector.h"
#include "platform/ArrayList.h"

namespace qeva::math {

/// Triangles over shared vertices. A triangle is known by its place in the list.
struct SimpleTriangleMesh {
    uint32_t getTriangleCount() const { return triangles.size(); }
    Vector<Vector4, 3> getCorners(uint32_t triangle) const {
        const Vector<uint32_t, 3>& corners = triangles[triangle];
        return {vertices[corners[0]], vertices[corners[1]], vertices[corners[2]]};
    }

    ArrayList<Vector4, uint32_t> vertices;
    ArrayList<Vector<uint32_t, 3>, uint32_t> triangles;
    /// For each triangle, the index of its material in its owner's list.
    ArrayList<uint32_t, uint32_t> materials;
};

} // namespace qeva::math
