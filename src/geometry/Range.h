#pragma once

#include <cfloat>

#include "math/AffineTransform.h"

namespace qeva::math {

/// From min to max: an interval of indices or, of points, an axis-aligned box.
template <typename T>
struct Range {
    T min;
    T max;
};

/// A box that holds nothing: growing it by a box gives that box.
inline Range<Vector4> emptyBox() { return {FLT_MAX, -FLT_MAX}; }

inline bool isEmpty(const Range<Vector4>& box) { return maskBits(box.max < box.min) & 7; }

inline bool isFinite(const Range<Vector4>& box) { return isFinite(box.min) && isFinite(box.max); }

/// Coordinates that aren't numbers leave the bounds as they are.
inline void grow(Range<Vector4>& box, const Range<Vector4>& other) {
    box.min = min(other.min, box.min);
    box.max = max(other.max, box.max);
}

/// The box around a box that has been moved, turned and scaled.
inline Range<Vector4> transformBox(const AffineTransform& transform, const Range<Vector4>& box) {
    const AffineTransform::Basis& axes = transform.basis;
    const Vector4 centre = (box.min + box.max) * 0.5f;
    const Vector4 half = box.max - centre;
    const Vector4 reach = abs(axes.x * half.x()) + abs(axes.y * half.y()) + abs(axes.z * half.z());
    const Vector4 newCentre = transform.transform(centre);
    return {newCentre - reach, newCentre + reach};
}

/// Boxes that only touch don't overlap.
inline bool overlap(const Range<Vector4>& a, const Range<Vector4>& b) {
    return (maskBits((a.min < b.max) & (b.min < a.max)) & 7) == 7;
}

} // namespace qeva::math
