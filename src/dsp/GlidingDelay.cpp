#include "dsp/GlidingDelay.h"

#include <algorithm>
#include <cmath>

namespace qeva {

void GlidingDelay::setTarget(float delay, float rate, float moved) {
    place_ = std::abs(moved) < 1.0f ? place_ + moved : delay; // it may not even be finite
    target_ = delay;
    rate_ = rate;
}

void GlidingDelay::jumpToTarget() {
    delay_ = place_ = target_;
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

    place_ += std::clamp(target_ - place_, -maxChange, maxChange);
    if (target_ >= maxDelay) place_ = target_; // movement beyond isn't followed

    double change = std::clamp(arrives ? distance : 0.5 * distance, -maxChange, maxChange);
    if (std::abs(rate_) > limits.maxDelayRate) {
        // In seconds of movement. Up to 0.1 s pass from one update to the next.
        double late = (place_ - delay_) / rate_;
        late -= std::clamp(late, -0.1, 0.1);
        change = rate_ * blockSeconds * std::clamp(1.0 + late / 0.2, 0.0, 1.25);
    }
    if (delay_ + change < 0.0) change = 0.0;
    change = std::min(change, maxDelay - delay_);

    const Tap tap{.delaySamples = delay_ * limits.sampleRate,
                  .step = 1.0 - change * limits.sampleRate / double(frames)};
    delay_ += change;
    return tap;
}

} // namespace qeva
