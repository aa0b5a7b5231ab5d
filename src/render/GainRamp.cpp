/*
 * A gain that moves to its target in a straight line and then rests there. `mix` and `apply` leave
 * the ramp where it is, so that all channels of a block get the same gains; `advance` follows once
 * per block.
 */
#include "render/GainRamp.h"

#include <algorithm>
#include <cmath>

namespace qeva {

void GainRamp::rampTo(float target, float seconds, float sampleRate) {
    target_ = target;
    // At 48000 Hz, 0.01 seconds make 480 frames. A time that rounds to 0 frames jumps.
    framesLeft_ = target == current_ ? 0 : size_t(std::lround(seconds * sampleRate));
    if (framesLeft_ == 0) current_ = target;
}

void GainRamp::steerTo(float target, float riseSeconds, float fallSeconds, float sampleRate) {
    // A running ramp keeps its remaining frames and only aims elsewhere. Restarting the time on
    // each block's call would keep putting off the arrival.
    if (isRamping() && target != current_)
        target_ = target;
    else
        rampTo(target, target > current_ ? riseSeconds : fallSeconds, sampleRate);
}

// The ramps count in `int`, which SSE2 can turn into floats four at a time.

void GainRamp::mix(const float* input, float* output, size_t frames) const {
    const int ramp = int(std::min(frames, framesLeft_));
    const float start = current_, perFrame = step(), end = target_;
    for (int n = 0; n < ramp; ++n) output[n] += input[n] * (start + float(n) * perFrame);
    if (end == 0.0f) return;
    for (size_t n = size_t(ramp); n < frames; ++n) output[n] += input[n] * end;
}

void GainRamp::apply(float* samples, size_t frames) const {
    const int ramp = int(std::min(frames, framesLeft_));
    const float start = current_, perFrame = step(), end = target_;
    for (int n = 0; n < ramp; ++n) samples[n] *= start + float(n) * perFrame;
    if (end == 1.0f) return;
    for (size_t n = size_t(ramp); n < frames; ++n) samples[n] *= end;
}

void GainRamp::advance(size_t frames) {
    // Landing on the target itself leaves no rounding error, and the unsigned count can't wrap
    // below 0.
    if (frames >= framesLeft_) return jumpTo(target_);
    current_ += step() * float(frames);
    framesLeft_ -= frames;
}

} // namespace qeva
