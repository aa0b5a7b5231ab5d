#pragma once

#include <benchmark/benchmark.h>

#include "math/SIMDArray.h"

/// A floor: nothing but as many multiplications and additions, on data in the fastest cache, with
/// enough sums side by side that none waits for another.
inline void multiplyAdd(size_t count) {
    using Sums = qeva::math::SIMDArray<float, 32>;
    static Sums x[64];
    Sums sums;
    for (size_t done = 0; done < count; done += 64 * Sums::size()) {
        for (const Sums& row : x) sums += row * 0.5f;
        benchmark::DoNotOptimize(sums);
        benchmark::ClobberMemory();
    }
}
