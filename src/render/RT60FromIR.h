#pragma once

#include "math/SIMDArray.h"

/// Estimates the reverberation time (RT60) from the energy histogram of an impulse response.
namespace qeva::RT60FromIR {

/// Integrates each band backwards into a decay curve (Schroeder's method), as if the decay went on
/// after the histogram's end, and takes the time from a line through its first 30 dB.
///
/// `decayCurve` is room for `binCount` elements. Bins up to `energyFloor` count as silent. A band's
/// time is in seconds: 0 if it has too few bins, infinite if the line doesn't fall. `decayStart` is
/// the bin at which the latest band's line begins, one past its first; 0 when all is silent.
template <size_t Bands>
void estimateRT60Robust(const math::SIMDArray<float, Bands>* energy,
                        math::SIMDArray<float, Bands>* decayCurve, size_t binCount, float binWidth,
                        float energyFloor, math::SIMDArray<float, Bands>& rt60, size_t& decayStart);

} // namespace qeva::RT60FromIR
