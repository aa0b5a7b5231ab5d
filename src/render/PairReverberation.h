#pragma once

#include "platform/PODArray.h"
#include "render/RenderFormat.h"

namespace qeva {

struct PropagationPair;
struct RenderPair;

/// How a pair's late reverberation rings: in each band its reverberation time, its level and the
/// pattern in which it arrives. It is estimated from the traced energy outside the render lock;
/// under that lock it only tunes the network.
class PairReverberation {
public:
    using Scratch = PODArray<math::Vector4, 1, size_t, AlignedAllocator<16>>;

    /// Silent, one second long and the same from all sides: for a pair that is yet to be traced.
    static PairReverberation untraced(const RenderFormat& format);
    /// From the histogram, and the weak early reflections that aren't played as paths.
    static PairReverberation estimate(const RenderFormat& format, const PropagationPair& pair,
                                      Scratch& scratch);

    /// Sets the pair's network and tail time. First its times become `weight` × themselves and the
    /// rest of those that the pair had.
    void tune(RenderPair& renderPair, float weight);

    /// Gives times and levels to the pair's results that ask for them.
    void report(const PropagationPair& pair) const;

private:
    explicit PairReverberation(const RenderFormat& format) : format_(format) {}

    template <size_t B>
    void estimateInBands(const PropagationPair& pair, Scratch& scratch);

    const RenderFormat& format_;
    math::SIMDArray<float, maxBandCount> rt60_;  ///< seconds
    math::SIMDArray<float, maxBandCount> level_; ///< amplitude
    /// A vector of the format's bands for each harmonic.
    math::Vector4 directivity_[RenderFormat::maxHarmonics * maxBandCount / 4];
};

} // namespace qeva
