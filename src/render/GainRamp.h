#pragma once

#include <cstddef>

namespace qeva {

/// A gain that moves to its target in a straight line, however the blocks are cut: a jump in gain
/// is heard as a click.
///
/// `mix` and `apply` look ahead from where it stands, so that all channels of a block get the same
/// gains. `advance` then moves on.
class GainRamp {
public:
    explicit GainRamp(float gain = 0.0f) : current_(gain), target_(gain) {}

    void jumpTo(float gain) { *this = GainRamp(gain); }
    /// Sets off anew from where it stands.
    void rampTo(float target, float seconds, float sampleRate);
    /// A ramp that is under way keeps its end. A new one takes the time of its direction.
    void steerTo(float target, float riseSeconds, float fallSeconds, float sampleRate);

    /// output += input × gain, frame by frame.
    void mix(const float* input, float* output, size_t frames) const;
    /// samples ×= gain, frame by frame.
    void apply(float* samples, size_t frames) const;
    void advance(size_t frames);

    float current() const { return current_; }
    float target() const { return target_; }
    bool isRamping() const { return framesLeft_ > 0; }
    /// At rest at 0.
    bool isSilent() const { return current_ == 0.0f && !isRamping(); }

private:
    float step() const { return isRamping() ? (target_ - current_) / float(framesLeft_) : 0.0f; }

    float current_;
    float target_;
    size_t framesLeft_ = 0;
};

} // namespace qeva
