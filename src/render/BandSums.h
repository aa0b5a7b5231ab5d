#pragma once

#include "math/SIMDScalar.h"

namespace qeva {

/// Eight frames of one harmonic, on their way from signals that are split into frequency bands to
/// one ambisonic channel.
///
/// Bands stay apart in the lanes until the end, so that the long sums are nothing but products and
/// additions, eight side by side. Always inline: the sums live in registers.
class BandSums {
public:
    static constexpr size_t frames = 8;

    /// Adds four bands of a signal whose frames lie `Stride` apart.
    ///
    /// Gliding gains take two steps in the eight frames. Even when a sound is switched off, these
    /// lie 60 dB below it and far above its pitch.
    template <size_t Stride>
    [[gnu::always_inline]] void add(const math::Vector4* signal, math::Vector4 earlyGain,
                                    math::Vector4 lateGain) {
#pragma GCC unroll 8
        for (size_t n = 0; n < frames; ++n)
            sums_[n] += (n < 4 ? earlyGain : lateGain) * signal[n * Stride];
    }

    /// Adds each frame's sum over the bands to the channel, as far as that has room.
    [[gnu::always_inline]] void addTo(float* channel, size_t room) const {
        const math::Vector4 early = sumsOfLanes(sums_[0], sums_[1], sums_[2], sums_[3]);
        const math::Vector4 late = sumsOfLanes(sums_[4], sums_[5], sums_[6], sums_[7]);
        if (room >= frames) {
            (math::Vector4::loadUnaligned(channel) + early).storeUnaligned(channel);
            (math::Vector4::loadUnaligned(channel + 4) + late).storeUnaligned(channel + 4);
        } else {
            const math::Vector4 mixed[] = {early, late};
            for (size_t n = 0; n < room; ++n) channel[n] += mixed[n / 4][n % 4];
        }
    }

private:
    math::Vector4 sums_[frames];
};

} // namespace qeva
