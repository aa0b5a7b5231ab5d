/*
 * Flattens a pair's traced records into one intensity response: energies and harmonic weights per
 * bin in two parallel arrays, then single paths with delays of their own. `outputPairIntensityIR`
 * resets the output, turns the pair's band count and order into template arguments, and allocates
 * before a bin is written. The pair's mode decides whether partitions or the histogram supply the
 * bins. The direct sound is dispatched separately because it carries its own band count and order.
 */
#include "ir/IntensityOutput.h"

#include <algorithm>

#include "dsp/BandsAndOrder.h"
#include "ir/IntensityIR.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

namespace {

using math::Vector4;

/// The one set of harmonics that a bin has for all bands is repeated in each of them.
template <size_t B, size_t L>
void outputPartitions(const PartitionedFatIR& ir, IntensityIR& out) {
    using Sample = FatIRSample<B, L, false>;
    constexpr size_t shFloats = Sample::channelCount * B;
    for (uint32_t first = 0; first < ir.length; first += ir.binsPerPartition) {
        // The last partition may be used only in part: with 256 bins in each and a length of 600,
        // the third one yields 600 − 512 = 88.
        const size_t count = std::min(ir.binsPerPartition, ir.length - first);
        const float* bins = ir.partitions[first / ir.binsPerPartition].bins;
        float* intensity = out.intensity.data() + first * B;
        float* sh = out.shIntensity.data() + first * shFloats;
        // A partition without bins still takes up its time in the output, so zeros are written and
        // later partitions keep their places.
        if (!bins) {
            std::fill_n(intensity, count * B, 0.0f);
            std::fill_n(sh, count * shFloats, 0.0f);
            continue;
        }
        for (size_t i = 0; i < count; ++i) {
            const Sample& sample = Sample::at(bins, i);
            for (const Vector4 group : sample.energy.groups) {
                group.store(intensity);
                intensity += 4;
            }
#pragma GCC unroll 4
            for (size_t k = 0; k < Sample::channelCount; ++k) {
                // The output goes harmonic by harmonic, with the bands of one side by side, so 8
                // bands and 4 harmonics give 32 floats a bin.
                const Vector4 weight = sample.harmonics[k];
                for (size_t b = 0; b < B; b += 4, sh += 4) weight.store(sh);
            }
        }
    }
}

void outputHistogram(const BinnedIR& ir, IntensityIR& out) {
    const size_t bands = out.bands.size();
    // A histogram sample holds its energies first and then its harmonics in each band, which is
    // how the output is laid out, so both parts are copied unchanged.
    const size_t shFloats = ir.sampleFloats - bands;
    for (size_t i = 0; i < ir.binCount; ++i) {
        const float* sample = ir.bins + i * ir.sampleFloats;
        std::copy_n(sample, bands, out.intensity.data() + i * bands);
        std::copy_n(sample + bands, shFloats, out.shIntensity.data() + i * shFloats);
    }
}

template <size_t B, size_t L>
void addPath(float delay, float doppler, const FatIRSample<B, L, true>& sample, IntensityIR& out) {
    const auto* values = reinterpret_cast<const float*>(&sample);
    out.addPath({.delay = delay, .doppler = doppler, .shOrder = L}, values, values + B);
}

/// A reflection too faint to divide by is reported with its sums as they are.
template <size_t B, size_t L>
void outputEarlyReflections(const EarlyIR& early, IntensityIR& out) {
    using Sample = FatIRSample<B, L, true>;
    const auto divide = [](Vector4 weight, Vector4 energy) {
        // Division in a band without energy may give infinity or NaN; the mask turns such lanes
        // into 0.
        return (energy > silentEnergy) & (weight / energy);
    };
    for (const auto [key, entry] : early.entries) {
        // A copy, since the division below must leave the pair's running sums untouched.
        Sample sample = Sample::at(early.sample(entry), 0);
        const EarlyIR::Total total = early.total(entry);
        // Negated so that a NaN energy counts as faint too.
        const bool isFaint = !(total.energy > silentEnergy);
        if (!isFaint)
            for (auto& weight : sample.harmonics.elements)
                weight = Sample::Bands::combine(divide, weight, sample.energy);
        addPath(isFaint ? entry.delaySum : total.meanDelay, 0.0f, sample, out);
    }
}

void outputDirectSound(const DirectIR& direct, IntensityIR& out) {
    if (direct.binCount == 0) return;
    dispatchBandsAndOrder(direct.bandCount, direct.shOrder, [&]<size_t B, size_t L>() {
        addPath(direct.delayOffset, direct.dopplerOffset, direct.total<B, L>(), out);
    });
}

} // namespace

void outputPairIntensityIR(const PropagationPair& pair, const FrequencyBands& bands,
                           IntensityIR& out) {
    out.reset();
    dispatchBandsAndOrder(pair.format.bandCount, pair.format.shOrder, [&]<size_t B, size_t L>() {
        if (pair.mode == PropagationPair::Mode::partitioned) {
            out.binsPerSecond = pair.partitionedIR.binsPerSecond;
            out.allocate(bands, L, pair.partitionedIR.length);
            outputPartitions<B, L>(pair.partitionedIR, out);
        } else {
            out.binsPerSecond = pair.binnedIR.binsPerSecond;
            out.allocate(bands, L, pair.binnedIR.binCount);
            outputHistogram(pair.binnedIR, out);
        }
        outputEarlyReflections<B, L>(pair.earlyIR, out);
    });
    outputDirectSound(pair.asyncDirectIR, out);
}

} // namespace qeva
