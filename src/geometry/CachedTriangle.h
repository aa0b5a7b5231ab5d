#pragma once

#include <cstdint>
#include <limits>

#include "geometry/Geometry.h"
#include "math/Vector.h"

namespace qeva::math {

/// Four triangles side by side, with what a ray test needs of them.
struct CachedTriangle {
    /// In a lane that holds no triangle nothing is a number: no test finds anything there.
    static constexpr float none = std::numeric_limits<float>::quiet_NaN();

    void set(size_t lane, const Vector<Vector4, 3>& corners, uint32_t triangleIndex);

    /// Which triangles overlap a box, one bit each. Lying in one of its sides isn't enough.
    unsigned overlap(const Range<Vector4>& box) const;

    /// x, y and z of each.
    Vector4 corner[3] = {none, none, none};
    /// From the first corner to the second, and to the third.
    Vector4 edge1[3], edge2[3];
    /// edge1 × edge2.
    Vector4 normal[3];
    uint32_t index[4] = {};
};

static_assert(sizeof(CachedTriangle) == 208);

} // namespace qeva::math
