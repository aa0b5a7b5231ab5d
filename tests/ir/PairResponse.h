/*
 * Builds the pressure response of one pair from records that a test fills directly, without a
 * scene or an update. Direct sound, reflections and diffuse energy go in through setDirect,
 * addReflection and addDiffuse, and setLength states how far the reverberation reaches. giveEars
 * makes the output binaural, after which turnHead may be called. build then sorts, prepares and
 * renders, and hands back copies of the channels. The free functions compare two such responses
 * and make simple HRTF sets to listen through.
 */
#pragma once

#include <complex>
#include <numbers>

#include "dsp/BandsAndOrder.h"
#include "ir/EarlyReflectionChoice.h"
#include "ir/PressureIR.h"
#include "math/LargestError.h"
#include "render/Signals.h"
#include "scene/Crossover.h"
#include "scene/InternalHRTF.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

/// A pair whose records are filled by hand, and all else that it takes to build its response.
struct PairResponse {
    using Channels = std::vector<signals::Samples>;
    /// Repeated where there are more than four bands.
    using Energies = math::Vector4;

    explicit PairResponse(FatIRFormat format = {})
        : bands(format.bandCount, 40, 15000), pair(pool, format) {
        crossover.update(bands, format.sampleRate, true);
    }

    /// From now on responses are binaural. Null is the built-in HRTF.
    void giveEars(const HRTF* set = nullptr, size_t order = 3) {
        // If the set can't be built, head.hrtf is null. Head points at members of this object, so
        // the object has to stay where it is from here on.
        head.hrtf = hrtf.build(set, crossover, order) ? &hrtf : nullptr;
        head.rotatedHRTF = &rotatedHRTF;
        turnHead({});
    }
    // Needs the harmonics that giveEars built. The rotated set is renewed together with the axes,
    // so that the two never disagree.
    void turnHead(const math::AffineTransform::Basis& axes) {
        head.axes = axes;
        hrtf.multibandSH.rotate(axes, rotatedHRTF);
    }

    struct DirectBin {
        Energies energies;
        math::Vector4 direction;
    };
    /// A point source is 2 m away in the first bin's direction.
    void setDirect(std::initializer_list<DirectBin> bins, bool isPoint, size_t order = 3) {
        // The order of the direct sound is chosen apart from that of the pair's format. The list
        // must not be empty, since its first bin gives the direction.
        DirectIR& direct = pair.asyncDirectIR;
        dispatchBandsAndOrder(bands.size(), order, [&]<size_t B, size_t L>() {
            direct.prepare(B, L, 10, 1.0f);
            // Bins go in one metre apart, in the middle of each metre: three of them at 0.5, 1.5
            // and 2.5 m.
            float metres = 0.5f;
            for (const auto& [energies, direction] : bins)
                direct.add<B, L>(metres++, inBands<B>(energies), DirectionHarmonics<L>(direction));
            // Has to follow the last add, as it works on the finished sums.
            direct.normalize<B, L>();
        });
        direct.minDistance = 2;
        direct.direction = bins.begin()->direction;
        direct.directionValid = isPoint;
    }

    void addReflection(Energies energies, math::Vector4 direction, float seconds) {
        dispatchBandsAndOrder(bands.size(), pair.format.shOrder, [&]<size_t B, size_t L>() {
            // A new key for each call keeps reflections apart even when they are alike in delay
            // and direction.
            pair.earlyIR.add<B, L>(++lastKey, seconds, inBands<B>(energies),
                                   DirectionHarmonics<L>(direction), 0);
        });
    }

    void addDiffuse(Energies energies, math::Vector4 direction, size_t sample) {
        dispatchBandsAndOrder(bands.size(), pair.format.shOrder, [&]<size_t B, size_t L>() {
            // Written straight to the partitions, so the time counts from the start of the
            // response and no base delay is added.
            pair.partitionedIR.add<B, L>(middleOf(sample), inBands<B>(energies),
                                         DirectionHarmonics<L>(direction));
        });
    }

    // Half a sample of margin on either side keeps rounding from moving the energy to a neighbour.
    float middleOf(size_t sample) const { return (float(sample) + 0.5f) / pair.format.sampleRate; }

    /// As thresholding would leave it.
    void setLength(uint32_t samples) {
        pair.partitionedIR.length = samples;
        // Rounds up to whole partitions: 512 samples need one, 513 need two.
        pair.partitionedIR.extendTo((samples + 511) / 512);
    }

    PressureIRRequest prepare(size_t channelCount) {
        sortEarlyIRByDelay(pair.earlyIR);
        growNoiseFor(pair, crossover);
        return {pair, bands, crossover, channelCount, head};
    }

    /// On a thread whose buffers are full of NaN.
    Channels build(size_t channelCount) {
        const PressureIRRequest request = prepare(channelCount);
        // The first build only brings the buffers to their size. They are then filled with NaN up
        // to their capacity, so if the second build reads anything it hasn't written, the result
        // shows it.
        buildPressureIR(request, thread);
        std::fill_n(thread.irBuffer.channel(0), thread.irBuffer.capacity(), NAN);
        std::fill_n(thread.scratch.data(), thread.scratch.capacity(), NAN);
        buildPressureIR(request, thread);

        Channels channels;
        const AudioBuffer& ir = thread.irBuffer;
        for (size_t c = 0; c < ir.channels(); ++c)
            channels.emplace_back(ir.channel(c), ir.channel(c) + ir.frames());
        return channels;
    }

    // The magnitude of the Fourier sum at one frequency. A single impulse of 1 gives 1 at any
    // frequency and position; two neighbouring ones cancel at half the sample rate.
    double gainAt(const signals::Samples& response, double hertz) const {
        std::complex<double> sum;
        const double step = -2 * std::numbers::pi * hertz / pair.format.sampleRate;
        for (size_t n = 0; n < response.size(); ++n)
            sum += double(response[n]) * std::polar(1.0, step * double(n));
        return std::abs(sum);
    }

    template <size_t B>
    static BandValues<B> inBands(Energies energies) {
        BandValues<B> values;
        std::ranges::fill(values.groups, energies);
        return values;
    }

    const FrequencyBands bands;
    Crossover crossover;
    InternalHRTF hrtf;
    SHHRTF rotatedHRTF;
    PressureIRRequest::Head head;
    // Must come before pair, which is constructed with it and destroyed first.
    AlignedPoolAllocator pool;
    PropagationPair pair;
    IRThreadData thread;
    uint32_t lastKey = 0;
};

/// The largest difference over the peak of the expected response. Infinite for NaN and for another
/// shape, and NaN for two silent ones.
inline double relativeError(const PairResponse::Channels& response,
                            const PairResponse::Channels& expected) {
    // One peak serves all channels: an error of 0.01 in a silent channel counts as 0.005 when
    // another channel peaks at 2.
    LargestError error, peak;
    if (response.size() != expected.size()) return INFINITY;
    for (size_t c = 0; c < expected.size(); ++c) {
        if (response[c].size() != expected[c].size()) return INFINITY;
        for (size_t n = 0; n < expected[c].size(); ++n) {
            error.add(response[c][n] - expected[c][n]);
            peak.add(expected[c][n]);
        }
    }
    return error.value() / peak.value();
}

/// A set at 48 kHz, measured at 1 m in these directions. All its filters are silent.
inline HRTF silentSet(const std::vector<HRTF::Direction>& directions, size_t taps,
                      size_t channels = 2) {
    HRTF set(channels, taps, 48000, HRTF::Representation::Sampled, HRTF::Domain::Time);
    HRTF::Shell& shell = set.editShell(set.addShell(1, directions.size()));
    std::ranges::copy(directions, shell.directions.begin());
    std::fill_n(shell.filters.data(), shell.filters.size(), 0.0f);
    return set;
}

/// The same, with one impulse for each channel, alike from all around.
inline HRTF impulseSet(size_t taps, const std::vector<size_t>& impulseAt) {
    std::vector<HRTF::Direction> spiral;
    for (int s = 0; s < 40; ++s) {
        // Heights go down in equal steps of 0.05 from 0.975 to -0.975, and across keeps each
        // direction at length 1.
        const float y = 1 - float(2 * s + 1) / 40, across = std::sqrt(1 - y * y);
        const float turn = 2.4f * float(s);
        spiral.push_back({across * std::cos(turn), y, across * std::sin(turn)});
    }
    HRTF set = silentSet(spiral, taps, impulseAt.size());
    // Every position must be below taps. As a channel's impulse sits at the same tap in each
    // direction, turning the head should make no difference.
    for (size_t c = 0; c < impulseAt.size(); ++c)
        for (size_t s = 0; s < spiral.size(); ++s) set.editShell(0).filter(c, s)[impulseAt[c]] = 1;
    return set;
}

} // namespace qeva
