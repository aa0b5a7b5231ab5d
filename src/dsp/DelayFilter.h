#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "dsp/AudioBuffer.h"
#include "dsp/GlidingDelay.h"
#include "platform/PODArray.h"

namespace qeva {

/// Delays all channels of a stream by the time that its sound travels: the propagation delay.
class DelayFilter {
public:
    struct Configuration {
        size_t channelCount;
        size_t blockFrames; ///< the most that one call of process() may pass
        GlidingDelay::Limits limits;
    };

    /// Starts a stream at a delay of 0. The only operation that allocates.
    void initialize(const Configuration& configuration);

    /// Takes effect with the next block.
    void setTarget(float delay, float rate, float moved = 0.0f) {
        delay_.setTarget(delay, rate, moved);
    }
    float currentDelay() const { return delay_.current(); }
    /// Fades over to the target in place of a glide, and skips the sound that lies between.
    void jumpToTarget();
    /// Fades the sound that has yet to come out to a gain, in a straight line from its next frame.
    void fadeSoundOnItsWay(float gain, float seconds);

    /// Input and output may be one buffer.
    void process(const AudioBuffer& input, AudioBuffer& output, size_t frames);

    /// Forgets what it has heard and starts again at the target delay.
    void reset();

    /// Reads `count` values of a ring, from the position of a block's first frame on, with linear
    /// interpolation. A value is a sample or a band vector.
    template <typename T>
    static void interpolateDelay(T* output, const T* ring, size_t ringLength, size_t blockStart,
                                 GlidingDelay::Tap tap, size_t count);

private:
    /// What a jump takes, however the blocks are cut.
    static constexpr float fadeSeconds = 0.01f;

    void fadeFromOldDelay(const float* ring, float* output, size_t frames);

    Configuration configuration_{};
    GlidingDelay delay_;
    float oldDelay_ = 0.0f;     ///< seconds; where the last jump began
    size_t fadeFramesLeft_ = 0; ///< after that jump
    PODArray<float> oldSound_;  ///< scratch for a block
    /// One row for each channel.
    PODArray<float, 2, size_t, AlignedAllocator<16>> ring_;
    size_t writePosition_ = 0;
};

template <typename T>
void DelayFilter::interpolateDelay(T* output, const T* ring, size_t ringLength, size_t blockStart,
                                   GlidingDelay::Tap tap, size_t count) {
    // Positions have 32 bits after the point. A float has too few for a long ring: the steps of a
    // slow glide would be uneven.
    constexpr double one = 0x1p32;
    const int64_t end = int64_t(ringLength) << 32;
    const int64_t step = std::llround(tap.step * one);
    int64_t position = (int64_t(blockStart) << 32) - std::llround(tap.delaySamples * one);

    const auto between = [](const T& a, const T& b, int64_t at) {
        return a + (b - a) * (float(uint32_t(at) >> 8) * 0x1p-24f);
    };
    const int64_t lastSlot = end - int64_t(one);
    while (count > 0) {
        if (position < 0) position += end;
        if (position >= end) position -= end;
        const size_t slot = size_t(position >> 32);

        // It reads straight on as far as the last slot, whose neighbour is the first.
        size_t run = 1;
        if (position >= lastSlot || step <= 0) {
            *output = between(ring[slot], ring[slot + 1 == ringLength ? 0 : slot + 1], position);
        } else if (step == int64_t(one)) {
            run = std::min(count, ringLength - 1 - slot);
            for (size_t i = 0; i < run; ++i)
                output[i] = between(ring[slot + i], ring[slot + i + 1], position);
        } else {
            run = std::min(count, size_t((lastSlot - 1 - position) / step) + 1);
            int64_t at = position;
            for (size_t i = 0; i < run; ++i, at += step)
                output[i] = between(ring[at >> 32], ring[(at >> 32) + 1], at);
        }
        output += run;
        count -= run;
        position += int64_t(run) * step;
    }
}

} // namespace qeva
