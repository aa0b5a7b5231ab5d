#pragma once

#include <algorithm>

#include "platform/ArrayList.h"
#include "platform/PODArray.h"

namespace qeva {

/// The spectra of the newest frames of a signal, in a ring. Each holds all channels, one after the
/// other.
class SpectrumHistory {
public:
    explicit SpectrumHistory(size_t floatsPerFrame) : floatsPerFrame_(floatsPerFrame) {}

    /// Makes room for more frames. Those that are there stay where they are.
    void grow(size_t moreFrames) {
        Spectra& chunk = *chunks_.addNew();
        chunk.resize(moreFrames * floatsPerFrame_);
        const size_t oldCapacity = frames_.size();
        frames_.resize(oldCapacity + moreFrames);
        for (size_t i = 0; i < moreFrames; ++i) frames_.addNew(&chunk[i * floatsPerFrame_]);
        // The new places come next: between the newest frame and the oldest.
        if (oldCapacity != 0)
            std::rotate(frames_.begin() + newest_ + 1, frames_.begin() + oldCapacity,
                        frames_.end());
    }

    void clear() { size_ = 0; }

    /// The place for the next frame's spectra.
    float* addNew() {
        newest_ = (newest_ + 1) % frames_.size();
        size_ = std::min(size_ + 1, frames_.size());
        return frames_[newest_];
    }

    /// The spectra of the frame that was the newest `age` frames ago.
    const float* operator[](size_t age) const {
        return frames_[newest_ >= age ? newest_ - age : newest_ + frames_.size() - age];
    }

    size_t size() const { return size_; }
    size_t capacity() const { return frames_.size(); }

private:
    using Spectra = PODArray<float, 1, size_t, AlignedAllocator<256>>;

    const size_t floatsPerFrame_;
    ArrayList<Spectra> chunks_;
    ArrayList<float*> frames_;
    size_t newest_ = 0;
    size_t size_ = 0;
};

} // namespace qeva
