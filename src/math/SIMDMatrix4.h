#pragma once

#include "math/SIMDScalar.h"

namespace qeva::math {

/// Four rows of four floats.
struct SIMDMatrix4 {
    Vector4 rows[4];

    SIMDMatrix4& operator+=(const SIMDMatrix4& other) {
        for (size_t i = 0; i < 4; ++i) rows[i] += other.rows[i];
        return *this;
    }
};

} // namespace qeva::math
