#pragma once

#include <compare>
#include <cstdint>

namespace qeva {

/// A duration, or a point on a clock that never jumps and counts from an arbitrary start.
struct Time {
    int64_t nanoseconds = 0;

    static Time getCurrent();

    double seconds() const { return double(nanoseconds) / 1e9; }

    friend Time operator-(Time a, Time b) { return {a.nanoseconds - b.nanoseconds}; }
    friend auto operator<=>(Time, Time) = default;
};

} // namespace qeva
