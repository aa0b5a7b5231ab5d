#pragma once

#include "platform/PODArray.h"

namespace qeva {

/// The engine's own block of sound: planar, channel after channel, with `frames()` samples from the
/// start of one channel to that of the next. The first begins on a 256-byte boundary.
class AudioBuffer {
public:
    /// Samples whose channel and frame exist before and after are kept; new ones are undefined.
    /// Allocates only when they don't fit into the memory at hand, which never shrinks: a buffer
    /// that has seen its largest block allocates no more.
    void resize(size_t channels, size_t frames) { samples_.resize(channels, frames); }

    /// The same, with all samples 0.
    void silence(size_t channels, size_t frames) {
        resize(0, frames); // nothing is kept, so nothing moves
        resize(channels, frames);
        std::fill_n(samples_.data(), samples_.size(), 0.0f);
    }

    float* channel(size_t index) { return samples_.row(index); }
    const float* channel(size_t index) const { return samples_.row(index); }

    size_t channels() const { return samples_.extent(0); }
    size_t frames() const { return samples_.extent(1); }
    /// In samples, of all channels together.
    size_t capacity() const { return samples_.capacity(); }

private:
    PODArray<float, 2, size_t, AlignedAllocator<256>> samples_;
};

} // namespace qeva
