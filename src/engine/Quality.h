#pragma once

#include <algorithm>

#include "scene/Tuning.h"
#include "scene/UpdateSettings.h"

namespace qeva {

/// The next quality factor for a half of an update, which took `lastTime` at the present one. It
/// goes a part of the way to where the half would meet its budget, so that one slow update doesn't
/// throw it. Times are in seconds; before the first is measured, the factor is 1.
inline float adaptQuality(const UpdateSettings& settings, float quality, float lastTime,
                          float budget) {
    if (!settings.has(qevAudioContextFlag_AdaptiveQuality) || !(lastTime > 0)) return 1;
    budget = std::max(budget, 0.0f);
    return std::clamp(budget / (0.25f * lastTime + 0.75f * budget) * quality, tuning::minQuality,
                      tuning::maxQuality);
}

} // namespace qeva
