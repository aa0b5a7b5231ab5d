#pragma once

#include "ir/PressureIR.h"

namespace qeva {

/// Adds a pair's direct sound to the thread's `irBuffer`: `Crossover::fftSize` samples from `start`
/// on, for which that has room. All bins of the record sound at once.
///
/// In a binaural response, sound from a single direction goes through the HRTF interpolated for
/// that direction, and sound from a wide source or a cluster through the HRTF's spherical
/// harmonics.
void addDirectPressure(const PressureIRRequest& request, size_t start, IRThreadData& thread);

} // namespace qeva
