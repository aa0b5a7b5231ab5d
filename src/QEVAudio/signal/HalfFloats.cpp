/*
 * Converts between floats of 32 and 16 bits by moving their bits. On the way down, sign and
 * exponent select an entry of a table built at compile time, which says how far to shift the
 * mantissa and what to add. On the way up, the exponent gets its new offset and the caller's gain
 * is applied last.
 */
#include "QEVAudio/signal/HalfFloats.h"

#include <array>
#include <bit>

namespace QevHQ::Dsp {

namespace {

/// What a float's sign and exponent say about its half: base + (mantissa >> shift).
struct Conversion {
    uint16_t base;
    uint16_t shift;
};

constexpr Conversion conversionFor(int exponent) {
    // Shifting by 24 drops all 23 bits of the mantissa, which leaves a zero with its sign.
    if (exponent < -24) return {0, 24};
    // Halves this small have no implied leading one, so the base supplies it. 1.5 × 2⁻¹⁵ has base
    // 0x200 and shift 14: 0x200 + 0x100 = 0x300, in units of 2⁻²⁴.
    if (exponent < -14) return {uint16_t(0x400 >> (-exponent - 14)), uint16_t(-exponent - 1)};
    if (exponent <= 15) return {uint16_t((exponent + 15) << 10), 13};
    return {0x7C00, uint16_t(exponent == 128 ? 13 : 24)}; // infinity, or else NaN
}

/// By the upper nine bits of a float (van der Zijp, Fast Half Float Conversions).
constexpr auto kConversions = [] {
    std::array<Conversion, 512> conversions;
    for (int i = 0; i < 256; ++i) {
        conversions[i] = conversions[i + 256] = conversionFor(i - 127);
        conversions[i + 256].base |= 0x8000;
    }
    return conversions;
}();

float toFloat(uint16_t half) {
    constexpr uint32_t exponentOffset = (127 - 15) << 23;
    const uint32_t magnitude = uint32_t(half & 0x7FFF) << 13;
    const uint32_t sign = uint32_t(half & 0x8000) << 16;
    // 1.0 is 0x3C00, shifted 0x07800000, and with the offset 0x3F800000. Zero goes without the
    // offset, which would make it 2⁻¹⁵.
    return std::bit_cast<float>(sign | (magnitude == 0 ? 0 : magnitude + exponentOffset));
}

} // namespace

void convertFloatsToHalfsIEEE(const float* in, uint16_t* out, int n) {
    for (int i = 0; i < n; ++i) {
        const uint32_t bits = std::bit_cast<uint32_t>(in[i]);
        const Conversion& conversion = kConversions[bits >> 23];
        out[i] = uint16_t(conversion.base + ((bits & 0x7FFFFF) >> conversion.shift));
    }
}

void convertHalfsToFloatsIEEE(const uint16_t* in, float* out, int n, float gain) {
    for (int i = 0; i < n; ++i) out[i] = gain * toFloat(in[i]);
}

void convertHalfsToFloatsIEEEandBlend(const uint16_t* a, const uint16_t* b, float* out, int n,
                                      float gainA, float gainB) {
    for (int i = 0; i < n; ++i) out[i] = gainA * toFloat(a[i]) + gainB * toFloat(b[i]);
}

} // namespace QevHQ::Dsp
