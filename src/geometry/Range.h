#pragma once

#include <cfloat>

#include "math/SIMDScalar.h"

namespace qeva::math {

/// From min to max: an interval of indices or, of points, an axis-aligned box.
template <typename T>
struct Range {
    T min;
    T max;
};

/// A box that holds nothing: growing it by a box gives that box.
inline Range<Vector4> emptyBox() { return {FLT_MAX, -FLT_MAX}; }

/// Coordinates that aren't numbers leave the bounds as they are.
inline void grow(Range<Vector4>& box, const Range<Vector4>& other) {
    box.min = min(other.min, box.min);
    box.max = max(other.max, box.max);
}

/// Boxes that only touch don't overlap.
inline bool overlap(const Range<Vector4>& a, const Range<Vector4>& b) {
    return (maskBits((a.min < b.max) & (b.min < a.max)) & 7) == 7;
}

} // namespace qeva::math
