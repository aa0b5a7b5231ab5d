#pragma once

#include <algorithm>

#include "dsp/AudioSpectrum.h"
#include "dsp/FrequencyBands.h"
#include "math/SIMDArray.h"

namespace qeva {

constexpr size_t maxBandCount = 12;

/// One number for each of B frequency bands, lowest first. B is 4, 8 or 12.
template <size_t B>
using BandValues = math::SIMDArray<float, B>;

/// Turns a run-time number of bands into the template argument that serves it:
///
///     withBandCount(bands.size(), [&]<size_t B>() { return trace<B>(scene); });
template <typename Function>
decltype(auto) withBandCount(size_t count, Function&& function) {
    if (count <= 4) return function.template operator()<4>();
    if (count <= 8) return function.template operator()<8>();
    return function.template operator()<12>();
}

/// The spectrum's mean over each band; the lowest band begins at 0 Hz. Lanes without a band are 0.
template <size_t B>
BandValues<B> getBandAverages(const AudioSpectrum& spectrum, const FrequencyBands& bands) {
    BandValues<B> averages;
    float lowerEdge = 0;
    for (size_t band = 0; band < std::min(B, bands.size()); ++band) {
        averages[band] = spectrum.getAverage(lowerEdge, bands[band].upperEdge);
        lowerEdge = bands[band].upperEdge;
    }
    return averages;
}

} // namespace qeva
