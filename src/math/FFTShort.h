#pragma once

#include <algorithm>

#include "math/FFTPlan.h"

namespace qeva::math {

/// Transforms too short for the passes, as plain sums: N complex values, at most 16.
template <bool inverse>
void transformShort(const FFTPlan& plan, const float* input, float* output) {
    float sums[32] = {};
    for (int k = 0; k < plan.N; ++k) {
        for (int t = 0; t < plan.N; ++t) {
            const float* w = plan.twiddle + 2 * (k * t % plan.N);
            const float cosine = w[0], sine = inverse ? w[1] : -w[1];
            const float re = input[2 * t], im = input[2 * t + 1];
            sums[2 * k] += re * cosine - im * sine;
            sums[2 * k + 1] += re * sine + im * cosine;
        }
    }
    std::copy_n(sums, 2 * plan.N, output);
}

} // namespace qeva::math
