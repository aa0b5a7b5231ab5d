#pragma once

#include <cstddef>

namespace qeva {

/// The delay of a sound on its way to the listener. It glides to its target: a jump would click,
/// while a glide bends the pitch as movement does (the Doppler effect).
class GlidingDelay {
public:
    struct Limits {
        float sampleRate;   ///< Hz
        float maxDelay;     ///< seconds
        float maxDelayRate; ///< seconds per second
    };

    /// Where one block is read in the ring that its sound was written to.
    struct Tap {
        double delaySamples; ///< how far the block's first frame lies behind its input
        double step;         ///< frames of the ring for each frame of the block
    };

    /// In seconds, and in seconds per second. A rate beyond the limit comes from a source that
    /// moves so fast: the delay then follows the rate, up to a quarter faster while it is late. It
    /// waits while it is ahead, as a source may keep its velocity while it stands still.
    ///
    /// `moved` is by how many seconds the source's movement has changed its delay since the last
    /// call. The target also jumps without any, and such a jump doesn't make the delay late.
    void setTarget(float delay, float rate, float moved = 0.0f);
    void jumpToTarget();
    /// In seconds, as far as it has glided.
    float current() const { return float(delay_); }

    /// Moves on by one block.
    Tap advance(size_t frames, const Limits& limits);

private:
    // Held in a float, a delay of 0.2 s would be off by a thousandth of a sample in every block.
    double delay_ = 0.0;
    float target_ = 0.0f;
    float rate_ = 0.0f;
    double place_ = 0.0; ///< where the source's movement has led; it glides to the target
};

} // namespace qeva
