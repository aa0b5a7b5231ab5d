#pragma once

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

} // namespace QevHQ::Dsp
