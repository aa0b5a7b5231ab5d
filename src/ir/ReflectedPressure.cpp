/*
 * Renders bins and early reflections into the response by filtering in the frequency domain.
 * `PartitionBuilder` walks the partitions in ascending order, shapes each into pressure, and
 * transforms it once for each harmonic it needs. A binaural request sums the filtered harmonics
 * before one inverse transform per ear, while an ambisonic one goes back to samples for each
 * channel. The steps share the thread's scratch memory, so a spectrum or sum has to be used before
 * the next one replaces it.
 */
#include "ir/ReflectedPressure.h"

#include "dsp/BandsAndOrder.h"
#include "ir/PartitionPressure.h"
#include "scene/InternalHRTF.h"
#include "scene/pairs/PropagationPair.h"

// Partition by partition, by overlap-add:
//
//   bins → pressure in bands → × a harmonic → FFT ─┬→ × the band filters → that harmonic's channel
//   reflections ↗                                  └→ × its HRTF in bands → summed for each ear

namespace qeva {

namespace {

using math::Vector4;

constexpr size_t partitionLength = tuning::partitionLength, fftSize = Crossover::fftSize;

/// Multiplies a spectrum by as many filters as there are sums, which lie back to back. The products
/// are added to the sums, or replace them.
template <size_t B, size_t SumCount, bool Adds>
void multiplySpectra(const BandValues<B>* __restrict spectrum,
                     const BandValues<B>* __restrict filters, ChannelSpectrum* __restrict sums) {
    const auto put = [&](size_t s, size_t e, const BandValues<B>& product) {
        Vector4& element = sums[s].elements[e];
        // When the product replaces the sum, the old value isn't read, so the sums need no
        // clearing beforehand.
        element =
            Adds ? element + ChannelSpectrum::fold<B>(product) : ChannelSpectrum::fold<B>(product);
    };
    // The first two elements are real: 0 Hz and half the sample rate.
    for (size_t s = 0; s < SumCount; ++s)
        for (size_t e = 0; e < 2; ++e) put(s, e, spectrum[e] * filters[s * fftSize + e]);

    for (size_t e = 2; e < fftSize; e += 2) {
        const BandValues<B> real = spectrum[e], imaginary = spectrum[e + 1];
#pragma GCC unroll 2
        for (size_t s = 0; s < SumCount; ++s) {
            const BandValues<B>* filter = filters + s * fftSize + e;
            // Elements come in pairs of real and imaginary part, multiplied as complex numbers: 1
            // + 2i times 3 + 4i gives 3 − 8 = −5 and 4 + 6 = 10.
            put(s, e, real * filter[0] - imaginary * filter[1]);
            put(s, e + 1, real * filter[1] + imaginary * filter[0]);
        }
    }
}

template <size_t B, size_t L>
class PartitionBuilder {
public:
    PartitionBuilder(const PressureIRRequest& request, IRThreadData& thread)
        : request_(request),
          traced_(request.pair.partitionedIR),
          early_(request.pair.earlyIR),
          response_(thread.irBuffer),
          scratch_(thread.scratchAs<Scratch>()) {}

    void buildAll() {
        // Scratch memory may hold anything from earlier use. One fill per build is enough because
        // `transformHarmonic` writes only the first half.
        std::fill(scratch_.signal + partitionLength, scratch_.signal + fftSize, Bands());
        for (size_t start = 0; start < traced_.length; start += partitionLength) {
            // Skipping loses nothing, as the response is only added to and the ringing of the
            // partition before is already in it.
            if (!preparePressure(start)) continue;
            if (request_.isBinaural())
                addToEars(start);
            else
                addToHarmonics(start);
        }
    }

private:
    using Bands = BandValues<B>;
    using Pressure = PartitionPressure<B, L>;

    struct Scratch {
        Pressure pressure;
        Bands signal[fftSize]; ///< its second half stays 0, as room for the filters to ring
        Bands spectrum[fftSize];
        Bands work[fftSize];
        ChannelSpectrum sums[earCount];
        ChannelSpectrum::Scratch inverse;
    };

    /// False when the partition is silent.
    bool preparePressure(size_t start) {
        const size_t index = start / partitionLength;
        const size_t count = std::min(partitionLength, traced_.length - start);
        const float* bins =
            index < traced_.partitions.size() ? traced_.partitions[uint32_t(index)].bins : nullptr;
        // Without bins a partition still counts if a reflection falls into it; `prepare` then lays
        // down silence for the pulse to be added to.
        if (!bins && !hasReflectionBefore(start + count)) return false;

        bool sounds = scratch_.pressure.prepare(bins ? &Pressure::Bin::at(bins, 0) : nullptr,
                                                request_.crossover.noise().data() + start, count);
        // Delays ascend from 0, so earlier partitions have used up what lies before `start` and
        // the difference below can't fall under 0. With partitions of 256, a reflection at sample
        // 12000 goes into the one from 11776, at 224.
        for (; hasReflectionBefore(start + count); ++nextReflection_) {
            const float* reflection = early_.sample(*early_.sortEntries[nextReflection_].entry);
            sounds |= scratch_.pressure.addEarlyReflection(size_t(nextReflectionTime()) - start,
                                                           Pressure::Reflection::at(reflection, 0));
        }
        return sounds;
    }

    bool hasReflectionBefore(size_t sample) const {
        return nextReflection_ < early_.sortEntries.size() && nextReflectionTime() < float(sample);
    }
    /// In samples.
    float nextReflectionTime() const {
        return early_.sortEntries[nextReflection_].key * traced_.binsPerSecond;
    }

    void addToEars(size_t start) {
        const SHHRTF& hrtf = *request_.head.rotatedHRTF;
        for (size_t k = 0; k < Pressure::harmonicCount; ++k) {
            const Bands* ears = asBands(hrtf.coefficients() + k * hrtf.planeSize());
            // The first harmonic replaces the sums, which may still hold those of an earlier
            // partition, and the others add to them.
            const auto multiply =
                k == 0 ? multiplySpectra<B, earCount, false> : multiplySpectra<B, earCount, true>;
            multiply(transformHarmonic(k), ears, scratch_.sums);
        }
        for (size_t ear = 0; ear < earCount; ++ear) addToChannel(ear, start, scratch_.sums[ear]);
    }

    void addToHarmonics(size_t start) {
        const Bands* filters = asBands(request_.crossover.bandResponses());
        // Harmonics without a channel are skipped, and channels without a harmonic stay as they
        // were.
        for (size_t k = 0; k < std::min(Pressure::harmonicCount, request_.channelCount); ++k) {
            multiplySpectra<B, 1, false>(transformHarmonic(k), filters, scratch_.sums);
            addToChannel(k, start, scratch_.sums[0]);
        }
    }

    /// The spectra of one harmonic's share of the pressure.
    const Bands* transformHarmonic(size_t k) {
        const Pressure& pressure = scratch_.pressure;
#pragma GCC unroll 4
        for (size_t i = 0; i < partitionLength; ++i)
            scratch_.signal[i] = pressure.bandPressure[i] * pressure.shWeights[k][i];
        request_.crossover.template bands<B>().bandFFT.forward(scratch_.signal, scratch_.spectrum,
                                                               scratch_.work);
        return scratch_.spectrum;
    }

    void addToChannel(size_t channel, size_t start, const ChannelSpectrum& sum) {
        // The result is longer than a partition and reaches into the next, whose own output is
        // added on top. Near the end it is cut: from 768 in a length of 1000, at most 232 samples
        // are written.
        sum.addTo(response_.channel(channel) + start, std::min(fftSize, traced_.length - start),
                  request_.crossover, scratch_.inverse);
    }

    static const Bands* asBands(const float* values) {
        return reinterpret_cast<const Bands*>(values);
    }

    const PressureIRRequest& request_;
    const PartitionedFatIR& traced_;
    const EarlyIR& early_;
    AudioBuffer& response_;
    Scratch& scratch_;
    // It only moves forward, so a builder serves a single pass over the response.
    uint32_t nextReflection_ = 0; ///< in the order of their delays
};

} // namespace

void addReflectedPressure(const PressureIRRequest& request, IRThreadData& thread) {
    const FatIRFormat& format = request.pair.format;
    dispatchBandsAndOrder(format.bandCount, format.shOrder, [&]<size_t B, size_t L>() {
        PartitionBuilder<B, L>(request, thread).buildAll();
    });
}

} // namespace qeva
