#pragma once

#include <algorithm>
#include <cstddef>

namespace qeva {

/// Fades from one signal to another in a straight line, frame by frame.
class CrossFade {
public:
    void start(float samples) {
        weight_ = 0;
        samplesLeft_ = samples;
    }

    /// Mixes a frame of the new signal into one of the old. For each channel of the same frame.
    void mix(const float* to, float* from, size_t frameSize) const {
        const float step = stepOf(frameSize);
        for (int i = 0; i < int(frameSize); ++i) // an int turns into a float faster
            from[i] += (to[i] - from[i]) * (weight_ + float(i) * step);
    }

    /// Moves on by a frame. True when only the new signal is left.
    bool endFrame(size_t frameSize) {
        weight_ += stepOf(frameSize) * float(frameSize);
        samplesLeft_ -= float(frameSize);
        return samplesLeft_ <= 0;
    }

private:
    /// The fade never ends within a frame: the last one takes all that is left.
    float stepOf(size_t frameSize) const {
        return (1 - weight_) / std::max(samplesLeft_, float(frameSize));
    }

    float weight_ = 0; // of the new signal
    float samplesLeft_ = 0;
};

} // namespace qeva
