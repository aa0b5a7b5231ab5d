#pragma once

#include <algorithm>

#include "dsp/AudioBuffer.h"
#include "platform/PODArray.h"

namespace qeva {

/// Samples of some channels in rings. They stand between the caller's blocks, of any length, and
/// the engine's frames, of fixed ones.
class CircularQueue {
public:
    size_t length() const { return samples_.extent(1); }

protected:
    using Samples = PODArray<float, 2, size_t, AlignedAllocator<256>>;

    explicit CircularQueue(size_t channels) { samples_.resize(channels, 0); }

    size_t channels() const { return samples_.extent(0); }

    /// Calls run(place in the rings, samples done before, samples up to the rings' end) once or
    /// twice.
    template <typename Run>
    void forEachStretch(size_t position, size_t count, Run run) const {
        position %= length();
        const size_t first = std::min(count, length() - position);
        run(position, size_t(0), first);
        if (first < count) run(size_t(0), first, count - first);
    }

    void copy(size_t channel, size_t position, size_t count, float* target) const {
        forEachStretch(position, count, [&](size_t place, size_t done, size_t n) {
            std::copy_n(samples_.row(channel) + place, n, target + done);
        });
    }

    /// Makes the rings longer. What they hold, from the position on, then starts at `target`, with
    /// silence around it.
    void grow(size_t newLength, size_t target) {
        Samples grown;
        grown.resize(channels(), newLength);
        std::fill_n(grown.data(), grown.size(), 0.0f);
        if (length() != 0) {
            for (size_t channel = 0; channel < channels(); ++channel)
                copy(channel, position_, length(), grown.row(channel) + target);
        }
        samples_ = std::move(grown);
        position_ = 0;
    }

    Samples samples_;
    /// Where the oldest sample is.
    size_t position_ = 0;
};

/// The newest samples of an input.
class InputHistory : public CircularQueue {
public:
    explicit InputHistory(size_t channels) : CircularQueue(channels) {}

    void grow(size_t newLength) { CircularQueue::grow(newLength, newLength - length()); }
    void clear() { std::fill_n(samples_.data(), samples_.size(), 0.0f); }

    void append(const AudioBuffer& block, size_t firstFrame, size_t frames) {
        for (size_t channel = 0; channel < channels(); ++channel) {
            const float* source = block.channel(channel) + firstFrame;
            forEachStretch(position_, frames, [&](size_t place, size_t done, size_t n) {
                std::copy_n(source + done, n, samples_.row(channel) + place);
            });
        }
        position_ = (position_ + frames) % length();
    }

    /// Copies the samples that were the newest ones `age` samples ago.
    void copyNewest(size_t channel, size_t age, size_t count, float* target) const {
        copy(channel, position_ + length() - age - count, count, target);
    }
};

/// Output that is still to be heard. Frames of different lengths add up in it.
class OutputQueue : public CircularQueue {
public:
    explicit OutputQueue(size_t channels) : CircularQueue(channels) {}

    void grow(size_t newLength) { CircularQueue::grow(newLength, 0); }

    /// Adds samples from the next one on that will be taken.
    void add(size_t channel, const float* samples, size_t count) {
        forEachStretch(position_, count, [&](size_t place, size_t done, size_t n) {
            float* target = samples_.row(channel) + place;
            for (size_t i = 0; i < n; ++i) target[i] += samples[done + i];
        });
    }

    void take(AudioBuffer& block, size_t firstFrame, size_t frames) {
        for (size_t channel = 0; channel < channels(); ++channel) {
            float* target = block.channel(channel) + firstFrame;
            forEachStretch(position_, frames, [&](size_t place, size_t done, size_t n) {
                std::copy_n(samples_.row(channel) + place, n, target + done);
                std::fill_n(samples_.row(channel) + place, n, 0.0f);
            });
        }
        position_ = (position_ + frames) % length();
    }
};

} // namespace qeva
