#pragma once

#include "platform/PODArray.h"

namespace qeva {

/// The engine's own block of sound: planar, channel after channel, with `frames()` samples from the
/// start of one channel to that of the next. The first begins on a 256-byte boundary.
class AudioBuffer {
public:
    /// The samples are undefined afterwards. Allocates only when they don't fit into the memory at
    /// hand, which never shrinks: a buffer that has seen its largest block allocates no more.
    void resize(size_t channels, size_t frames) {
        samples_.resize(channels * frames);
        channels_ = channels;
        frames_ = frames;
    }

    float* channel(size_t index) { return samples_.data() + index * frames_; }
    const float* channel(size_t index) const { return samples_.data() + index * frames_; }

    size_t channels() const { return channels_; }
    size_t frames() const { return frames_; }
    /// In samples, of all channels together.
    size_t capacity() const { return samples_.capacity(); }

private:
    PODArray<float, 1, size_t, AlignedAllocator<256>> samples_;
    size_t channels_ = 0;
    size_t frames_ = 0;
};

} // namespace qeva
