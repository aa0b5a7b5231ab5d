#include "render/RT60FromIR.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace qeva::RT60FromIR {

using math::SIMDArray;

namespace {

/// In dB from the start of the decay. Its first 5 dB alone would often tell of a few reflections,
/// and the last of a larger room next door.
constexpr float decayRange = 30;

/// One band of a histogram and of its decay curve, in place.
struct Band {
    const float* energies;
    const float* levels;
    size_t stride;

    float energy(size_t bin) const { return energies[bin * stride]; }
    float level(size_t bin) const { return levels[bin * stride]; } ///< dB
};

/// The slope of a straight line through the curve, in dB for each bin. A bin counts with the square
/// of its energy, so that the nearly empty bins of a sparse histogram have little say.
float fitSlope(const Band& band, size_t begin, size_t end) {
    float meanLevel = 0;
    for (size_t i = begin; i < end; ++i) meanLevel += band.level(i);
    meanLevel /= float(end - begin);
    const float middle = 0.5f * float(begin + end - 1);

    float products = 0, times = 0;
    for (size_t i = begin; i < end; ++i) {
        const float weightedTime = band.energy(i) * (float(i) - middle);
        products += weightedTime * (band.energy(i) * (band.level(i) - meanLevel));
        times += weightedTime * weightedTime;
    }
    // The rounding of the mean must not make a level curve look like a line.
    return band.level(begin) == band.level(end - 1) ? 0 : products / times;
}

/// One past the bin, up to `last`, that lies nearest to where the curve has fallen by the range.
size_t findRangeEnd(const Band& band, size_t begin, size_t last) {
    const float level = band.level(begin) - decayRange;
    for (size_t i = begin + 1; i <= last; ++i) {
        if (band.level(i) < level)
            return band.level(i - 1) - level > level - band.level(i) ? i + 1 : i;
    }
    return last + 1;
}

float estimateRT60RobustBand(const Band& band, size_t binCount, float binWidth, float energyFloor,
                             size_t& decayStart) {
    size_t first = 0;
    while (first < binCount && !(band.energy(first) > energyFloor)) ++first;
    if (first == binCount) return 0;
    size_t last = binCount - 1;
    while (!(band.energy(last) > energyFloor)) --last;

    // The first bin is only partly filled, or holds the onset.
    const size_t begin = first + 1;
    decayStart = std::max(decayStart, begin);
    if (last - first < 2) return 0;

    // A decay that is over within a bin or two still needs several for a line.
    const size_t end =
        std::max(findRangeEnd(band, begin, last), begin + std::min<size_t>(last - first, 4));
    const float slope = fitSlope(band, begin, end);
    return slope < 0 ? -60 * binWidth / slope : std::numeric_limits<float>::infinity();
}

/// The energy that would have come after the histogram, if it went on falling as from its third
/// quarter to its fourth. Quiet sounds and short impulse responses are cut off early, and without
/// the rest their decay curve would bend down.
template <size_t Bands>
SIMDArray<float, Bands> energyCutOff(const SIMDArray<float, Bands>* energy, size_t binCount) {
    const size_t quarter = binCount / 4;
    SIMDArray<float, Bands> third, fourth, rest;
    if (quarter < 8) return rest; // as outdoors: a few echoes, and then really nothing
    for (size_t i = binCount - quarter; i < binCount; ++i) {
        third += energy[i - quarter];
        fourth += energy[i];
    }
    for (size_t b = 0; b < Bands; ++b) {
        const float ratio = fourth[b] / third[b];
        // What hardly falls there is an echo, and no decay.
        if (ratio < 0.8f) rest[b] = fourth[b] * ratio / (1 - ratio);
    }
    return rest;
}

} // namespace

template <size_t Bands>
void estimateRT60Robust(const SIMDArray<float, Bands>* energy, SIMDArray<float, Bands>* decayCurve,
                        size_t binCount, float binWidth, float energyFloor,
                        SIMDArray<float, Bands>& rt60, size_t& decayStart) {
    SIMDArray<float, Bands> toCome = energyCutOff(energy, binCount);
    for (size_t i = binCount; i-- > 0;) {
        toCome += energy[i];
        for (size_t b = 0; b < Bands; ++b)
            decayCurve[i][b] =
                10 * std::log10(std::max(toCome[b], std::numeric_limits<float>::min()));
    }

    rt60 = 0.0f;
    decayStart = 0;
    if (binCount == 0) return;
    for (size_t b = 0; b < Bands; ++b) {
        const Band band{reinterpret_cast<const float*>(energy) + b,
                        reinterpret_cast<const float*>(decayCurve) + b, Bands};
        rt60[b] = estimateRT60RobustBand(band, binCount, binWidth, energyFloor, decayStart);
    }
}

template void estimateRT60Robust(const SIMDArray<float, 4>*, SIMDArray<float, 4>*, size_t, float,
                                 float, SIMDArray<float, 4>&, size_t&);
template void estimateRT60Robust(const SIMDArray<float, 8>*, SIMDArray<float, 8>*, size_t, float,
                                 float, SIMDArray<float, 8>&, size_t&);
template void estimateRT60Robust(const SIMDArray<float, 12>*, SIMDArray<float, 12>*, size_t, float,
                                 float, SIMDArray<float, 12>&, size_t&);

} // namespace qeva::RT60FromIR
