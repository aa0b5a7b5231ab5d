#pragma once

#include <algorithm>

#include "scene/PropagationScene.h"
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

/// What the counts of rays are multiplied by, in the half that this copy belongs to.
inline float qualityOf(const PropagationScene& scene) {
    return scene.quality * scene.settings.qualityScale;
}

/// A count of rays or segments: truncated, and at most the limit. NaN and negative numbers give 0.
inline uint32_t toCount(float wanted, uint32_t limit) {
    return wanted > 0 ? uint32_t(std::min(wanted, float(limit))) : 0;
}

} // namespace qeva
