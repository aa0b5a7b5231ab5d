#include "dsp/GlidingDelay.h"

#include <algorithm>
#include <cmath>

namespace qeva {

void GlidingDelay::setTarget(float delay, float rate, float moved) {
    ahead_ -= moved;
    if (!(ahead_ * rate > 0.0)) ahead_ = 0.0; // it only counts the way the source moves
    target_ = delay;
    rate_ = rate;
}

void GlidingDelay::jumpToTarget() {
    delay_ = target_;
    rate_ = 0.0f;
    ahead_ = 0.0;
}

GlidingDelay::Tap GlidingDelay::advance(size_t frames, const Limits& limits) {
    const double maxDelay = limits.maxDelay;
    delay_ = std::clamp(delay_, 0.0, maxDelay); // after a jump to a target outside

    const double blockSeconds = double(frames) / limits.sampleRate;
    const double maxChange = limits.maxDelayRate * blockSeconds;
    const double distance = target_ - delay_;
    // Half of the way in each block, then all of the last half sample; never faster than allowed.
    const bool arrives = std::abs(distance) <= 0.5 / limits.sampleRate;

    const bool isFast = std::abs(rate_) > limits.maxDelayRate;
    double change = std::clamp(arrives ? distance : 0.5 * distance, -maxChange, maxChange);
    if (isFast) {
        constexpr double fullUpTo = 0.2; // seconds of movement
        change = rate_ * blockSeconds * std::clamp(2.0 - ahead_ / rate_ / fullUpTo, 0.0, 1.0);
    }
    if (delay_ + change < 0.0) change = 0.0;
    change = std::min(change, maxDelay - delay_);

    const Tap tap{.delaySamples = delay_ * limits.sampleRate,
                  .step = 1.0 - change * limits.sampleRate / double(frames)};
    delay_ += change;
    ahead_ = isFast ? ahead_ + change : 0.0;
    return tap;
}

} // namespace qeva
