#pragma once

#include "scene/UpdateSettings.h"

/// How a pair's impulse response follows its scene from one full update to the next: its smoothing
/// and its length. `dt` is the time between the two in seconds.
namespace qeva {

/// The share w that an update's new energy gets in the records: E ← (1 − w) E + w × new. After the
/// response time 0.0001 of the old energy is left; a young pair keeps a running mean until that
/// would forget more slowly. `updateCount` is the number of full updates before this one.
float smoothingWeight(const UpdateSettings& settings, float dt, uint32_t updateCount);

/// The longest path to trace in this update, from the last one's and the length up to which the
/// response was audible then. It always leaves room to grow. All in seconds.
float nextIRLength(const UpdateSettings& settings, float dt, float length, float targetLength);

} // namespace qeva
