#pragma once

#include <cstddef>

namespace qeva::math {

/// Rows × Columns values back to back. What their order means is up to the reader: rotations are
/// read in two orientations, so there is no operator that applies one.
template <typename T, size_t Rows, size_t Columns>
struct MatrixN {
    T elements[Rows * Columns];

    T& operator[](size_t i) { return elements[i]; }
    const T& operator[](size_t i) const { return elements[i]; }
};

} // namespace qeva::math
