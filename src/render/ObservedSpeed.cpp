/*
 * Estimates a speed from how travel time grows between updates, and keeps reported speeds close to
 * it.
 */
#include "render/ObservedSpeed.h"

#include <algorithm>
#include <cmath>

namespace qeva {

bool ObservedSpeed::observe(float growth, float seconds) {
    constexpr float smoothingTime = 0.04f, topSpeedTime = 0.3f;

    const float expected = speed_.value_or(growth / seconds);
    const float surprise = growth - expected * seconds;
    // Negated, so that NaN, as from 0 seconds, counts as a jump.
    if (!(std::abs(surprise) <= 0.01f + 0.1f * seconds)) { // 3.4 m, and 34 m/s
        speed_.reset();
        topSpeed_ = 0.0f;
        return false;
    }
    const float lastTop = speed_ ? topSpeed_ * std::max(1.0f - seconds / topSpeedTime, 0.0f) : 0.0f;
    speed_ = expected + surprise / std::max(seconds, smoothingTime);
    topSpeed_ = std::max(std::abs(*speed_), lastTop);
    return true;
}

float ObservedSpeed::limit(float reported) const {
    // Before the first observation, reports below 0.2 pass; after a jump none does, since
    // topSpeed_ is 0.
    if (!speed_) return std::abs(reported) < topSpeed_ ? reported : 0.0f;
    const float tolerance = 0.5f * topSpeed_;
    return std::clamp(reported, *speed_ - tolerance, *speed_ + tolerance);
}

} // namespace qeva
