#pragma once

#include "ir/PressureIR.h"
#include "scene/pairs/FatIRSample.h"

namespace qeva {

/// Samples from the start of a pair's direct sound until it has rung out.
size_t directPressureLength(const FatIRFormat& format);

/// Adds a pair's direct sound to the thread's `irBuffer`, which has room for it from `start` on.
/// All bins of the record sound at once.
///
/// In a binaural response, sound from a single direction goes through the HRTF interpolated for
/// that direction, and sound from a wide source or a cluster through the HRTF's spherical
/// harmonics.
void addDirectPressure(const PressureIRRequest& request, size_t start, IRThreadData& thread);

} // namespace qeva
