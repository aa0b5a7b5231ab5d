#pragma once

#include "geometry/SimpleTriangleMesh.h"

namespace qeva {

/// The table from which a mesh's triangles are drawn in proportion to their areas.
struct MeshSampler {
    void update(const math::SimpleTriangleMesh& mesh);

    /// For each triangle, the share of the area up to and including it; the last is exactly 1. All
    /// are 0 for a mesh without area.
    ArrayList<float, uint32_t> cumulativeArea;
    float totalArea = 0; ///< in the mesh's units
};

} // namespace qeva
