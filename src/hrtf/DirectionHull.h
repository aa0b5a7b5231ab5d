#pragma once

#include <atomic>

#include "math/Vector.h"
#include "platform/ArrayList.h"
#include "platform/Mutex.h"

namespace qeva {

/// Finds the three measured directions around any direction, between which an HRTF is interpolated:
/// the corners of the triangle of their convex hull that it passes through.
///
/// The hull is built by the first question. Any number of threads may ask at once.
class DirectionHull {
public:
    using Direction = math::Vector<float, 3>;

    /// The hit triangle's place in the list of directions, and how much each corner counts. The
    /// weights add up to 1.
    struct Corners {
        size_t samples[3];
        float weights[3];
    };

    DirectionHull() = default;
    /// A copy is built anew when it is first asked.
    DirectionHull(const DirectionHull&) {}
    DirectionHull& operator=(const DirectionHull&);
    ~DirectionHull() { discard(); }

    /// `directions` must be the same at each call, until `discard`. False when they make no hull,
    /// or when it leaves `direction` open.
    bool find(const ArrayList<Direction>& directions, const Direction& direction,
              Corners& corners) const;

    /// To be called whenever the directions change, while nothing asks.
    void discard();

private:
    struct Built;
    const Built* build(const ArrayList<Direction>& directions) const;

    mutable std::atomic<const Built*> built_ = nullptr;
    mutable Mutex building_;
};

} // namespace qeva
