/*
 * Estimates how a pair's late sound decays and passes that on to its reverberation network.
 * `estimate` copies the traced histogram into scratch memory and adds the reflections that no path
 * plays; times and levels come from this copy, directions from the traced bins. `tune` then blends
 * the times with the network's and keeps the blend, so a `report` after it gives the blended times
 * and not the raw estimate.
 */
#include "render/PairReverberation.h"

#include <limits>

#include "dsp/BandValues.h"
#include "ir/SceneResult.h"
#include "render/RT60FromIR.h"
#include "render/RenderPair.h"

namespace qeva {

using math::SIMDArray;
using math::Vector4;

namespace {

/// In seconds. A band that doesn't fall gets the longest.
constexpr float shortestTime = std::numeric_limits<float>::epsilon(), longestTime = 10.0f;
/// A reflection with this share of the histogram's energy is an echo, and no part of the decay.
constexpr float echoShare = 0.2f;

template <size_t B>
SIMDArray<float, B>* bandVectors(Vector4* groups) {
    return reinterpret_cast<SIMDArray<float, B>*>(groups);
}

/// A sample's band energies, and after them its harmonics.
template <size_t B>
const SIMDArray<float, B>* bandVectors(const float* sample) {
    return reinterpret_cast<const SIMDArray<float, B>*>(sample);
}

/// Adds the audible reflections beyond the pair's allowance to the histogram and its total.
template <size_t B>
void addUnplayedReflections(const PropagationPair& pair, SIMDArray<float, B>* histogram,
                            SIMDArray<float, B>& total) {
    const EarlyIR& early = pair.earlyIR;
    // Fixed before any reflection is added, so that their order doesn't matter: with a total of 10
    // the limit stays 2, and an energy of 1.5 goes in while 2.5 stays out. For a silent histogram
    // it is 0, and nothing goes in.
    const float limit = echoShare * sum(total);
    for (uint32_t i = early.selectedCount; i < early.sortEntries.size(); ++i) {
        const EarlyIR::Entry& entry = *early.sortEntries[i].entry;
        const auto [totalEnergy, meanDelay] = early.total(entry);
        const float bin = meanDelay * pair.binnedIR.binsPerSecond;
        // Negated as a whole, so that a NaN is skipped too. The range has to hold before `bin` is
        // cast to an index.
        if (!(totalEnergy < limit && bin >= 0.0f && bin < float(pair.binnedIR.binCount))) continue;

        const SIMDArray<float, B> energy = *bandVectors<B>(early.sample(entry));
        histogram[size_t(bin)] += energy;
        total += energy;
    }
}

/// The mean of the bins' directions from `firstBin` on, each weighted by its amplitude.
template <size_t B>
void averageDirections(const BinnedIR& binned, size_t firstBin, size_t harmonics,
                       SIMDArray<float, B>* directivity) {
    SIMDArray<float, B> amplitudes;
    for (size_t i = firstBin; i < binned.binCount; ++i) {
        const SIMDArray<float, B>* sample = bandVectors<B>(binned.bins + i * binned.sampleFloats);
        const SIMDArray<float, B> amplitude = sqrt(sample[0]);
        // This is 1/√energy, or 0 in an empty band. It turns a harmonic's energy-weighted sum into
        // mean × amplitude: for energy 4 and sum 2, 2 × 0.5 = 1.
        const SIMDArray<float, B> weight = reciprocalOrZero(sample[0]) * amplitude;
        for (size_t n = 0; n < harmonics; ++n) directivity[n] += sample[1 + n] * weight;
        amplitudes += amplitude;
    }
    const SIMDArray<float, B> scale = reciprocalOrZero(amplitudes);
    for (size_t n = 0; n < harmonics; ++n) directivity[n] *= scale;
}

void writeSpectrum(const FrequencyBands& bands, const SIMDArray<float, maxBandCount>& values,
                   AudioSpectrum& spectrum) {
    spectrum.clear();
    for (size_t b = 0; b < bands.size(); ++b) spectrum.addPoint(bands[b].centre, values[b]);
}

} // namespace

PairReverberation PairReverberation::untraced(const RenderFormat& format) {
    PairReverberation result(format);
    result.rt60_ = 1.0f;
    // Fills the vectors of the first harmonic alone, 2 of them for 8 bands; the others stay 0.
    std::fill_n(result.directivity_, format.bands.size() / 4, 0.2820948f); // harmonic 0: 1 ÷ √4π
    return result;
}

PairReverberation PairReverberation::estimate(const RenderFormat& format,
                                              const PropagationPair& pair, Scratch& scratch) {
    PairReverberation result(format);
    withBandCount(format.bands.size(),
                  [&]<size_t B>() { result.estimateInBands<B>(pair, scratch); });
    return result;
}

template <size_t B>
void PairReverberation::estimateInBands(const PropagationPair& pair, Scratch& scratch) {
    const BinnedIR& binned = pair.binnedIR;
    // Room for the histogram and, right behind it, its decay curve: 100 bins of 8 bands take 2 ×
    // 100 × 8 / 4 = 400 vectors, and the curve starts at vector 200.
    scratch.resize(2 * size_t(binned.binCount) * B / 4);
    SIMDArray<float, B>* histogram = bandVectors<B>(scratch.data());

    SIMDArray<float, B> total;
    for (size_t i = 0; i < binned.binCount; ++i) {
        histogram[i] = *bandVectors<B>(binned.bins + i * binned.sampleFloats);
        total += histogram[i];
    }
    addUnplayedReflections(pair, histogram, total);

    SIMDArray<float, B> rt60;
    size_t decayStart;
    RT60FromIR::estimateRT60Robust(histogram, histogram + binned.binCount, binned.binCount,
                                   1.0f / binned.binsPerSecond, silentEnergy, rt60, decayStart);
    // The upper limit also replaces the infinity that stands for a line that doesn't fall. Zeros
    // remain until `tune`.
    std::copy_n(min(rt60, longestTime).groups, B / 4, rt60_.groups);
    std::copy_n(sqrt(total).groups, B / 4, level_.groups);
    // Reads the traced bins because the copy has no harmonics. The sums are added to
    // `directivity_`, which therefore has to be still zero.
    averageDirections(binned, decayStart, format_.reverbHarmonics(), bandVectors<B>(directivity_));
}

void PairReverberation::tune(RenderPair& renderPair, float weight) {
    auto& smoothed = renderPair.reverb.parameters().smoothedRT60;
    // With a weight of 0.25, a new time of 2 s and an old one of 1 s give 1.25 s. The lower bound
    // keeps a time of 0, as a silent band has, from the network.
    smoothed = rt60_ = max(rt60_ * weight + smoothed * (1.0f - weight), shortestTime);

    renderPair.tailTime = 0.0f;
    for (size_t b = 0; b < format_.bands.size(); ++b)
        renderPair.tailTime = std::max(renderPair.tailTime, rt60_[b]);

    withBandCount(format_.bands.size(), [&]<size_t B>() {
        renderPair.reverb.updateParameters<B>(*bandVectors<B>(rt60_.groups),
                                              *bandVectors<B>(level_.groups),
                                              bandVectors<B>(directivity_), format_.reverbTransform,
                                              renderPair.sampleRate, tuning::reverbTransitionTime);
    });
}

void PairReverberation::report(const PropagationPair& pair) const {
    for (TransducerPairResult* result : pair.results) {
        if (result->flags & TransducerPairResult::rt60Flag)
            writeSpectrum(format_.bands, rt60_, result->rt60Spectrum);
        if (result->flags & TransducerPairResult::levelFlag)
            writeSpectrum(format_.bands, level_, result->levelSpectrum);
    }
}

} // namespace qeva
