#pragma once

#include <emmintrin.h>
#include <cstdint>

/// Floats in 16 bits, as long impulse responses are stored: 11 significant bits, magnitudes from
/// 2⁻¹⁴ to 65504.
///
/// n counts numbers. Any alignment will do.
namespace QevHQ::Dsp {

/// Cuts off the bits that don't fit. Larger numbers become infinite.
void convertFloatsToHalfsIEEE(const float* in, uint16_t* out, int n);

/// out = gain × in. Zeros and magnitudes in the range above are exact; smaller ones come out up to
/// 2⁻¹⁵ too large, and infinity as 65536.
void convertHalfsToFloatsIEEE(const uint16_t* in, float* out, int n, float gain = 1.0f);

/// out = gainA × a + gainB × b
void convertHalfsToFloatsIEEEandBlend(const uint16_t* a, const uint16_t* b, float* out, int n,
                                      float gainA, float gainB);

struct EightFloats {
    __m128 first, last;
};

/// For loops that multiply anyway: eight halves at a 16-byte boundary, normal ones or 0, as floats
/// that still need kUnpackedHalfsGain. Their bits are only moved to where floats have them.
inline EightFloats unpackHalfs(const uint16_t* in) {
    const __m128i bits = _mm_load_si128(reinterpret_cast<const __m128i*>(in));
    const __m128i lower = _mm_slli_epi16(bits, 13);
    const __m128i upper = _mm_and_si128(_mm_srai_epi16(bits, 3), _mm_set1_epi16(short(0x8FFF)));
    return {_mm_castsi128_ps(_mm_unpacklo_epi16(lower, upper)),
            _mm_castsi128_ps(_mm_unpackhi_epi16(lower, upper))};
}

/// The exponents of floats and halves start this far apart.
inline constexpr float kUnpackedHalfsGain = 0x1p112f;

} // namespace QevHQ::Dsp
