#pragma once

#include "math/SIMDArray.h"

namespace qeva::math {

/// e to the power of each lane, good to 3e-7 of the result. It is exactly 1 at 0, exactly 0 below
/// −87.3 and for NaN, and stops growing at 88.
inline Vector4 exponential(Vector4 x) {
    // e^x = 2^j × e^r, with j whole and r within ln 2 ÷ 2 of 0. ln 2 comes in two parts, the first
    // so short that its product with j is exact (Cody and Waite).
    const Vector4 isAboveZero = x >= -87.3f;
    x = min(x & isAboveZero, 88.0f);
    const __m128i j = _mm_cvtps_epi32((x * 1.44269502f).lanes);
    const Vector4 whole = _mm_cvtepi32_ps(j);
    const Vector4 r = x - whole * 0.693359375f + whole * 0.000212194442f;

    // In pairs, which don't wait for each other (Estrin's scheme).
    const Vector4 r2 = r * r;
    const Vector4 p = ((r * 0.000198756912f + 0.00139819994f) * (r2 * r2) +
                       (r * 0.00833345205f + 0.0416657962f) * r2) +
                      (r * 0.166666657f + 0.5f);
    const Vector4 power =
        _mm_castsi128_ps(_mm_slli_epi32(_mm_add_epi32(j, _mm_set1_epi32(127)), 23));
    return (p * r2 + r + 1.0f) * (power & isAboveZero);
}

template <size_t N>
SIMDArray<float, N> exponential(const SIMDArray<float, N>& x) {
    return SIMDArray<float, N>::combine([](Vector4 group) { return exponential(group); }, x);
}

} // namespace qeva::math
