#pragma once

#include "dsp/BandValues.h"
#include "scene/Crossover.h"

namespace qeva {

/// The way back from spectra in bands to one channel of an impulse response. Spectra are gathered
/// with the bands still in four lanes, so that these are summed, and the sum is transformed, once.
///
/// All spectra are packed, and have `Crossover::fftSize` elements.
struct ChannelSpectrum {
    static constexpr size_t size = Crossover::fftSize;

    /// Room for `addTo`.
    struct Scratch {
        math::Vector4 signal[size / 4];
        math::Vector4 work[size / 4];
    };

    /// Each lane takes every fourth band.
    template <size_t B>
    static math::Vector4 fold(const BandValues<B>& bands) {
        math::Vector4 lanes = bands.groups[0];
        for (size_t g = 1; g < B / 4; ++g) lanes += bands.groups[g];
        return lanes;
    }

    /// Adds the first `count` samples of the inverse transform to the output.
    void addTo(float* output, size_t count, const Crossover& crossover, Scratch& scratch) const;

    math::Vector4 elements[size];
};

} // namespace qeva
