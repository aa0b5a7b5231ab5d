#include "dsp/GlidingDelay.h"

#include <algorithm>
#include <cmath>

namespace qeva {

void GlidingDelay::setTarget(float delay, float rate) {
    target_ = delay;
    rate_ = rate;
}

void GlidingDelay::jumpToTarget() {
    delay_ = target_;
    rate_ = 0.0f;
}

GlidingDelay::Tap GlidingDelay::advance(size_t frames, const Limits& limits) {
    const double maxDelay = limits.maxDelay;
    delay_ = std::clamp(delay_, 0.0, maxDelay); // after a jump to a target outside

    const double blockSeconds = double(frames) / limits.sampleRate;
    const double maxChange = limits.maxDelayRate * blockSeconds;
    const double distance = target_ - delay_;
    // Half of the way in each block, then all of the last half sample; never faster than allowed.
    const bool arrives = std::abs(distance) <= 0.5 / limits.sampleRate;

    double change = std::clamp(arrives ? distance : 0.5 * distance, -maxChange, maxChange);
    if (!arrives && std::abs(rate_) > limits.maxDelayRate) change = rate_ * blockSeconds;
    if (delay_ + change < 0.0) change = 0.0;
    change = std::min(change, maxDelay - delay_);

    const Tap tap{.delaySamples = delay_ * limits.sampleRate,
                  .step = 1.0 - change * limits.sampleRate / double(frames)};
    delay_ += change;
    return tap;
}

} // namespace qeva
