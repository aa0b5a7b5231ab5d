#pragma once

#include "math/Random.h"
#include "scene/IRThreadData.h"
#include "scene/IndirectThreadData.h"

namespace qeva {

/// What one thread of an update keeps to itself: generators and scratch. A context has one for each
/// worker of the background halves, and each scene has one for the thread that calls its updates.
struct WorkerThreadData {
    /// How many seeds `seed` uses up.
    static constexpr uint64_t generatorCount = 2;

    /// For a run that can be repeated. Until then the generators are seeded from the clock.
    void seed(uint64_t first) {
        random = math::RandomFloats(first);
        indirect.random = math::RandomFloats(first + 1);
    }

    math::RandomFloats random;
    IndirectThreadData indirect;
    IRThreadData ir;
};

} // namespace qeva
