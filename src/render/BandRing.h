#pragma once

#include <variant>

#include "dsp/BandValues.h"
#include "dsp/GlidingDelay.h"
#include "dsp/MultibandCrossover.h"
#include "platform/PODArray.h"

namespace qeva {

/// The recent past of a sound, split into frequency bands: a ring of band vectors. A pair's sound
/// is split once, and its paths and its reverberation network all read it here.
class BandRing {
public:
    /// It holds a block and `maxDelay` seconds before it. Nothing allocates afterwards.
    BandRing(const FrequencyBands& bands, float sampleRate, float maxDelay, size_t maxBlockFrames);

    /// Appends a block.
    void write(const float* samples, size_t frames);

    /// Reads frames of the last block, from `first` on, through a delay.
    void read(GlidingDelay::Tap tap, size_t first, size_t frames, math::Vector4* output) const;

    /// Calls `visit(bandVectors, first, count)` for the last block's frames: twice if they run past
    /// the end of the ring.
    template <size_t Bands, typename Visit>
    void forEachRun(Visit visit) const {
        const auto* ring = reinterpret_cast<const BandValues<Bands>*>(groups_.data());
        const size_t untilEnd = std::min(blockFrames_, length_ - blockStart_);
        visit(ring + blockStart_, size_t(0), untilEnd);
        if (untilEnd < blockFrames_) visit(ring, untilEnd, blockFrames_ - untilEnd);
    }

    /// Forgets all sound, also that in the crossover's filters.
    void reset();

    size_t bandCount() const { return bandCount_; }
    size_t blockFrames() const { return blockFrames_; } ///< of the last block

private:
    template <size_t Bands>
    struct Splitter {
        MultibandCrossover<float, Bands> crossover;
        typename MultibandCrossover<float, Bands>::State state;
    };

    const size_t bandCount_;
    const size_t length_; ///< frames
    size_t blockStart_ = 0;
    size_t blockFrames_ = 0;
    PODArray<math::Vector4, 1, size_t, AlignedAllocator<64>> groups_;
    /// Its own, so that a pair plays on undisturbed while the context's sample rate changes.
    std::variant<Splitter<4>, Splitter<8>, Splitter<12>> splitter_;
};

} // namespace qeva
