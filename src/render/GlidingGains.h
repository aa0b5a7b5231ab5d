#pragma once

#include <algorithm>

#include "math/SIMDScalar.h"
#include "platform/PODArray.h"

namespace qeva {

/// Many gains, each for four frequency bands, that glide to new values together: a jump in gain is
/// heard as a click.
class GlidingGains {
public:
    using Gain = math::SIMDScalar<float, 4>;

    /// The values are undefined until the first glide.
    void resize(size_t count) {
        current_.resize(count);
        target_.resize(count);
    }

    /// Where the next glide leads; to be written before it starts.
    Gain* targets() { return target_.data(); }

    /// Gains glide on from where they are: one that is infinite or NaN would stay so for ever.
    void zeroNonFiniteTargets() {
        for (size_t i = 0; i < size(); ++i) {
            Gain& gain = target_[i];
            gain = gain & (gain - gain == Gain(0.0f));
        }
    }

    /// Sets off from where the gains are now. With 0 frames they jump.
    void startGlide(size_t frames) {
        if (frames == 0) current_ = target_;
        framesLeft_ = frames;
        perFrame_ = frames ? 1.0f / float(frames) : 0.0f;
    }

    /// Moves on by at most framesLeft().
    void advance(size_t frames) {
        if (frames < framesLeft_)
            for (size_t i = 0; i < size(); ++i) current_[i] = at(i, float(frames));
        startGlide(framesLeft_ - frames);
    }

    /// Moves on by a block in which nothing is heard.
    void skip(size_t frames) {
        if (framesLeft_ > 0) advance(std::min(frames, framesLeft_));
    }

    size_t size() const { return current_.size(); }
    size_t framesLeft() const { return framesLeft_; }
    Gain operator[](size_t index) const { return current_[index]; }
    /// By how much it changes in each frame of the glide.
    Gain step(size_t index) const { return (target_[index] - current_[index]) * perFrame_; }
    /// The gain after as many more frames of the glide.
    Gain at(size_t index, float frames) const {
        return current_[index] + (target_[index] - current_[index]) * (perFrame_ * frames);
    }

private:
    PODArray<Gain, 1, size_t, AlignedAllocator<16>> current_, target_;
    size_t framesLeft_ = 0;
    float perFrame_ = 0.0f;
};

} // namespace qeva
