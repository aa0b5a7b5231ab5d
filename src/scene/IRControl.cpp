/*
 * Turns the time step, taken from the settings or the interval, into a smoothing weight and into
 * the next length to trace.
 */
#include "scene/IRControl.h"

#include <algorithm>
#include <cmath>

#include "scene/Tuning.h"

namespace qeva {

float smoothingWeight(const UpdateSettings& settings, float dt, uint32_t updateCount) {
    if (!settings.has(qevAudioContextFlag_IRCacheResponseTime)) return 1;
    const float step = settings.stepOrInterval(dt);
    if (step > tuning::irCacheResponseTime) return 1;
    // At half of the response time the power is 0.01 and the weight 0.99. With an `updateCount` of
    // 0 the second term is 1, so the first update replaces everything.
    return std::max(1 - std::pow(0.0001f, step / tuning::irCacheResponseTime),
                    1 / (float(updateCount) + 1));
}

float nextIRLength(const UpdateSettings& settings, float dt, float length, float targetLength) {
    if (!settings.has(qevAudioContextFlag_AdaptiveIRLength)) return tuning::maxIRLength;
    // With a target of 1 and a step of 0.1, a length of 2 drops to 1.1 at once, and a length of 1
    // still grows to 1.1. A target further above than one step is reached in a single update.
    const float step = settings.stepOrInterval(dt) * tuning::irLengthGrowthRate;
    const float next = length > targetLength + step
                           ? targetLength + step
                           : length + std::max(targetLength - length, step);
    return std::clamp(next, tuning::minIRLength, tuning::maxIRLength);
}

} // namespace qeva
