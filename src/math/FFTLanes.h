#pragma once

#include "math/FFTButterflies.h"

namespace qeva::math {

// The passes transform four sequences at once: lane l has the values l, l + 4, l + 8, … Here their
// spectra become that of the whole, and back.

/// Takes four bins of the lanes' spectra: z[i] is bin k + i, and k a multiple of 4. Leaves the bins
/// that they make up in each quarter of the whole spectrum: lane i of z[q] is bin k + i + q × N/4.
inline void mergeLanes(ComplexVector (&z)[4], const Vector4* twiddles) {
    _MM_TRANSPOSE4_PS(z[0].re.lanes, z[1].re.lanes, z[2].re.lanes, z[3].re.lanes);
    _MM_TRANSPOSE4_PS(z[0].im.lanes, z[1].im.lanes, z[2].im.lanes, z[3].im.lanes);
    for (size_t i = 1; i < 4; ++i)
        z[i] = multiply<false>(z[i], {twiddles[2 * i - 2], twiddles[2 * i - 1]});
    Butterfly<4>::transform<false>(z);
}

/// The inverse, times four.
inline void splitLanes(ComplexVector (&z)[4], const Vector4* twiddles) {
    Butterfly<4>::transform<true>(z);
    for (size_t i = 1; i < 4; ++i)
        z[i] = multiply<true>(z[i], {twiddles[2 * i - 2], twiddles[2 * i - 1]});
    _MM_TRANSPOSE4_PS(z[0].re.lanes, z[1].re.lanes, z[2].re.lanes, z[3].re.lanes);
    _MM_TRANSPOSE4_PS(z[0].im.lanes, z[1].im.lanes, z[2].im.lanes, z[3].im.lanes);
}

/// Four complex values, real and imaginary parts in turn at a 16-byte boundary.
inline ComplexVector loadComplex(const float* values) {
    const __m128 a = _mm_load_ps(values), b = _mm_load_ps(values + 4);
    return {_mm_shuffle_ps(a, b, _MM_SHUFFLE(2, 0, 2, 0)),
            _mm_shuffle_ps(a, b, _MM_SHUFFLE(3, 1, 3, 1))};
}
inline void storeComplex(ComplexVector z, float* values) {
    _mm_store_ps(values, _mm_unpacklo_ps(z.re.lanes, z.im.lanes));
    _mm_store_ps(values + 4, _mm_unpackhi_ps(z.re.lanes, z.im.lanes));
}

} // namespace qeva::math
