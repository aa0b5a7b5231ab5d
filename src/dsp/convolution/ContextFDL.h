#pragma once

#include "dsp/convolution/Convolution.h"

namespace qeva {

/// What a level of an impulse response's partitions is to all instances of a context.
///
/// A level takes in and gives out frames of N samples, and covers the response from 2N − 2·N0 on,
/// N0 being the first level's N. So it has time for its work: a frame's output is due N − N0
/// samples after its input. The work is done in equal steps, one for each frame of the first level.
struct Convolution::ContextFDL {
    size_t frameSize; ///< N, a power of two.
    size_t firstSize; ///< N0.
    size_t nextSize;  ///< 0 for the last level, which covers all the rest.
    size_t fftSize;

    bool isLast() const { return nextSize == 0; }
    size_t startOffset() const { return 2 * (frameSize - firstSize); }
    size_t stepsPerFrame() const { return frameSize / firstSize; }

    /// With partitions of this length the last N samples of a transform are right.
    size_t partitionSize() const { return fftSize - frameSize; }
    size_t framesPerPartition() const { return partitionSize() / frameSize; }
};

} // namespace qeva
