#pragma once

#include "geometry/Range.h"

namespace qeva {

/// Four boxes abreast, one in each lane, with the measures by which sources are clustered and
/// pairs are ranked. Each measure gives one answer for each lane.
struct FourBoxes {
    FourBoxes() = default;
    /// The same box in all lanes.
    FourBoxes(const math::Range<math::Vector4>& box)
        : low{box.min.x(), box.min.y(), box.min.z()}, high{box.max.x(), box.max.y(), box.max.z()} {}

    void set(size_t lane, const math::Range<math::Vector4>& box) {
        for (size_t axis = 0; axis < 3; ++axis) {
            low[axis][lane] = box.min[axis];
            high[axis][lane] = box.max[axis];
        }
    }

    math::Vector4 extent(size_t axis) const { return high[axis] - low[axis]; }
    math::Vector4 centre(size_t axis) const { return (low[axis] + high[axis]) * 0.5f; }
    math::Vector4 volume() const { return extent(0) * extent(1) * extent(2); }

    /// By axis.
    math::Vector4 low[3], high[3];
};

inline FourBoxes unionOf(const FourBoxes& a, const FourBoxes& b) {
    FourBoxes around;
#pragma GCC unroll 3
    for (size_t axis = 0; axis < 3; ++axis) {
        around.low[axis] = min(a.low[axis], b.low[axis]);
        around.high[axis] = max(a.high[axis], b.high[axis]);
    }
    return around;
}

/// How far two room boxes are the same room.
struct RoomOverlap {
    RoomOverlap(const FourBoxes& a, const FourBoxes& b)
        : smaller(min(a.volume(), b.volume())), larger(max(a.volume(), b.volume())) {
        const auto common = [&](size_t axis) {
            return min(a.high[axis], b.high[axis]) - max(a.low[axis], b.low[axis]);
        };
        const math::Vector4 x = common(0), y = common(1), z = common(2);
        meet = min(min(x, y), z) >= 0.0f;
        shared = meet & (x * y * z);
    }

    /// A mask. Boxes without volume that meet share all that they have.
    math::Vector4 isAtLeast(float share) const { return meet & (shared >= larger * share); }

    /// A mask. Boxes that only touch do meet: a point in the open has a point as its room.
    math::Vector4 meet;
    /// The volume that both have in common, and their own.
    math::Vector4 shared, smaller, larger;
};

/// How large a box looks from the centre of another. The tangent of half the angle that it subtends
/// is `across` ÷ `along`; both are 0 when the centres coincide, which counts as 180°.
struct ApparentSize {
    ApparentSize(const FourBoxes& box, const FourBoxes& viewer) {
        const auto offset = [&](size_t axis) {
            return abs(box.centre(axis) - viewer.centre(axis));
        };
        const math::Vector4 x = offset(0), y = offset(1), z = offset(2);
        const math::Vector4 width = box.extent(0), height = box.extent(1), length = box.extent(2);
        // Along each axis one sees the larger of the two other extents; the offsets weight them.
        across = (x * max(height, length) + y * max(width, length) + z * max(width, height)) * 0.5f;
        const math::Vector4 distanceSquared = x * x + y * y + z * z;
        distance = sqrt(distanceSquared);
        along = (x + y + z) * max(distance, FLT_EPSILON);
        halfDepth = (x * width + y * height + z * length) * 0.5f / distanceSquared;
    }

    /// A mask. A box that reaches past the viewer is below no limit, however thin it is.
    math::Vector4 isBelow(float halfAngleTangent, float depthLimit) const {
        return (halfDepth < depthLimit) & (across < along * halfAngleTangent);
    }

    math::Vector4 across, along;
    /// Between the centres.
    math::Vector4 distance;
    /// Half the box's length along the line of sight ÷ the distance. From 1 on it reaches past the
    /// viewer. At 0.5, its far end is 3 times as far away as its near one.
    math::Vector4 halfDepth;
};

} // namespace qeva
