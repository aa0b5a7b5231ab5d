#pragma once

#include <cstddef>

namespace qeva::math {

/// N plain values back to back: a 12-byte direction, or a triangle's vertex indices.
template <typename T, size_t N>
struct Vector {
    T elements[N];

    T& operator[](size_t i) { return elements[i]; }
    const T& operator[](size_t i) const { return elements[i]; }
    bool operator==(const Vector&) const = default;
};

} // namespace qeva::math
