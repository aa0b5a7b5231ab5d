/*
 * Takes filters from one domain to another and back and checks what is left of them. converted()
 * makes one step and valuesOf() reads the first sample's filter, so most tests chain a few steps
 * and end in taps. Magnitudes hold no phase: it is rebuilt as minimum or linear phase, while the
 * time of arrival is kept apart in the shell's delays. Filters of minimum phase and single pulses
 * therefore come back whole.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <numbers>

#include "hrtf/HarmonicSets.h"

using namespace qeva;
using Domain = HRTF::Domain;
using Phase = HRTF::Phase;

namespace {

constexpr Domain allDomains[] = {Domain::Time, Domain::Spectrum, Domain::Magnitude,
                                 Domain::LogMagnitude, Domain::Polar};

/// One sample, whose filters are all 0.
HRTF silentSet(size_t channels, size_t length, Domain domain = Domain::Time) {
    HRTF set(channels, length, 48000.0f, HRTF::Representation::Sampled, domain);
    HRTF::Shell& shell = addSampledShell(set, {{1, 0, 0}});
    std::fill_n(shell.filters.data(), shell.filters.size(), 0.0f);
    std::fill_n(shell.delays.data(), shell.delays.size(), 0.0f);
    return set;
}

std::vector<float> valuesOf(const HRTF& set, size_t channel = 0) {
    const float* filter = set.shell(0).filter(channel, 0);
    return {filter, filter + set.valuesPerFilter()};
}

HRTF converted(const HRTF& set, Domain domain, Phase phase = Phase::Minimum) {
    HRTF::ThreadLocalData scratch;
    HRTF output;
    // ASSERT_TRUE can't be used in a function that returns a value, so a failure is recorded and
    // the test goes on.
    EXPECT_TRUE(set.convertDomainInternal(output, domain, phase, scratch));
    return output;
}

TEST(HRTFDomains, EveryDomainKeepsAFilterOnItsWayToAnyOther) {
    // An echo weaker than the sound: such a filter has minimum phase, and survives being reduced to
    // its magnitudes.
    for (const size_t length : {1, 2, 3, 8, 100, 256}) {
        // Lengths that are no power of two get a longer spectrum: 100 taps have one of 128, so 65
        // bins.
        HRTF taps = silentSet(1, length);
        float* filter = taps.editShell(0).filter(0, 0);
        filter[0] = 2.0f;
        if (length > 1) filter[1] = 0.2f;
        for (const Domain from : allDomains) {
            const HRTF source = converted(taps, from);
            for (const Domain to : allDomains) {
                const HRTF back = converted(converted(source, to), Domain::Time);
                EXPECT_THAT(valuesOf(back),
                            testing::Pointwise(testing::FloatNear(1e-3f), valuesOf(taps)))
                    << length << " taps, domain " << int(from) << " to " << int(to);
            }
        }
    }
}

TEST(HRTFDomains, SilenceStaysSilent) {
    const HRTF silence = silentSet(2, 100);
    for (const Domain domain : allDomains) {
        const HRTF there = converted(silence, domain);
        // The logarithm of 0 is −∞, which must come back as 0 and not as NaN.
        EXPECT_THAT(valuesOf(there), testing::Each(domain == Domain::LogMagnitude
                                                       ? -std::numeric_limits<float>::infinity()
                                                       : 0.0f));
        EXPECT_THAT(valuesOf(converted(there, Domain::Time)), testing::Each(0.0f));
    }
}

TEST(HRTFDomains, RebuiltSpectraHaveTheMagnitudesGiven) {
    // Fits may leave a magnitude below 0, which is silence too.
    HRTF set = silentSet(1, 256, Domain::Magnitude);
    float* magnitudes = set.editShell(0).filter(0, 0);
    std::fill_n(magnitudes, 129, 1.0f);
    magnitudes[20] = 0.0f;
    magnitudes[40] = 0.25f;
    magnitudes[60] = -1.0f;
    std::vector<float> expected = valuesOf(set);
    // Taking the absolute value would bring back 1 here instead of silence.
    expected[60] = 0.0f;
    EXPECT_THAT(valuesOf(converted(converted(set, Domain::Spectrum), Domain::Magnitude)),
                testing::Pointwise(testing::FloatNear(1e-6f), expected));

    std::fill_n(magnitudes, 129, 1.0f);
    // A flat spectrum is a single pulse: at tap 0 with minimum phase, and in the middle of the 256
    // taps, 128, with linear phase.
    for (const auto& [phase, peak] : {std::pair(Phase::Minimum, 0), std::pair(Phase::Linear, 128)})
        for (int tap = 0; tap < 256; ++tap)
            EXPECT_NEAR(valuesOf(converted(set, Domain::Time, phase))[tap], tap == peak, 1e-6);
}

TEST(HRTFDomains, ADipAtZeroHertzMakesNoEcho) {
    // Nothing measures that bin of an HRTF.
    HRTF set = silentSet(1, 256, Domain::Magnitude);
    float* magnitudes = set.editShell(0).filter(0, 0);
    std::fill_n(magnitudes, 129, 1.0f);
    // A change to a single bin spreads over all 256 taps. The middle ones, farthest from the pulse
    // at tap 0, must stay within 0.01 of silence.
    magnitudes[0] = 0.01f;
    const std::vector<float> taps = valuesOf(converted(set, Domain::Time));
    for (int tap = 64; tap < 192; ++tap) ASSERT_NEAR(taps[tap], 0.0f, 0.01f) << tap;
}

TEST(HRTFDomains, DelaysLeaveTheFiltersAndReturn) {
    const Directions directions = evenDirections(3);
    HRTF set(2, 256, 48000.0f, HRTF::Representation::Sampled, Domain::Time);
    HRTF::Shell& shell = addSampledShell(set, directions);
    std::fill_n(shell.filters.data(), shell.filters.size(), 0.0f);
    for (size_t s = 0; s < directions.size(); ++s) {
        // In every other direction the other ear hears first.
        shell.filter(s % 2, s)[20] = 1.0f;
        shell.filter(1 - s % 2, s)[30] = 1.0f;
    }
    // Magnitudes and their logarithms are left out as sources, since they no longer tell when a
    // sound arrives.
    for (const Domain from : {Domain::Time, Domain::Spectrum, Domain::Polar}) {
        const HRTF magnitudes = converted(converted(set, from), Domain::Magnitude);
        for (const Domain through : allDomains) {
            const HRTF back = converted(converted(magnitudes, through), Domain::Time);
            for (size_t s = 0; s < directions.size(); ++s) {
                for (size_t ear : {0, 1}) {
                    // Only the difference between the ears remains: peaks at 20 and 30 become
                    // delays of 0 and 10, and return as peaks at taps 0 and 10.
                    const size_t late = ear == s % 2 ? 0 : 10;
                    ASSERT_EQ(magnitudes.shell(0).delays.row(ear)[s], late) << int(from);
                    for (size_t tap = 0; tap < 256; ++tap)
                        ASSERT_NEAR(back.shell(0).filter(ear, s)[tap], tap == late, 1e-4)
                            << int(from) << " " << int(through) << " " << tap;
                }
            }
        }
    }
}

TEST(HRTFDomains, DelaysThatAreNoTapOfTheFilter) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    // A fraction is cut off, 2.7 giving tap 2, but a delay a hair below a whole number counts as
    // that number: 3.9999 gives 4. Negative and NaN delays give 0, and from 100 on the pulse lies
    // behind the last tap, 99, and is gone.
    const struct {
        float delay;
        int peak; ///< −1 if nothing is left
    } cases[] = {{2.7f, 2},    {3.9999f, 4}, {-3.0f, 0}, {99.0f, 99},
                 {100.0f, -1}, {1e30f, -1},  {nan, 0}};
    for (const auto& c : cases) {
        HRTF set = silentSet(1, 100, Domain::Magnitude);
        std::fill_n(set.editShell(0).filter(0, 0), 65, 1.0f);
        set.editShell(0).delays[0] = c.delay;
        const std::vector<float> taps = valuesOf(converted(set, Domain::Time));
        for (int tap = 0; tap < 100; ++tap) EXPECT_NEAR(taps[tap], tap == c.peak, 1e-6) << c.delay;
    }

    // Phases can hold parts of a sample.
    HRTF set = silentSet(1, 100, Domain::Magnitude);
    std::fill_n(set.editShell(0).filter(0, 0), 65, 1.0f);
    set.editShell(0).delays[0] = 2.7f;
    const std::vector<float> polar = valuesOf(converted(set, Domain::Polar));
    // Values come in pairs of magnitude and phase, so 2 · 10 + 1 is the phase of bin 10. The full
    // 2.7 samples count here: −2π · 10 · 2.7 / 128 is about −1.33.
    EXPECT_NEAR(polar[2 * 10 + 1], -2 * std::numbers::pi * 10 * 2.7 / 128, 1e-5);
}

TEST(HRTFDomains, WhatASpectrumHoldsBeyondTheLengthCountsForNoDelay) {
    // 100 taps have a spectrum of 128. The second ear's is loudest at tap 120.
    HRTF set = silentSet(2, 100, Domain::Spectrum);
    HRTF::Shell& shell = set.editShell(0);
    for (size_t k = 0; k <= 64; ++k) {
        const double angle = -2 * std::numbers::pi * double(k) / 128;
        const double re = 0.1 * std::cos(10 * angle) + std::cos(120 * angle);
        const double im = 0.1 * std::sin(10 * angle) + std::sin(120 * angle);
        // The first and last bins are real, so bin 64 is packed into place 1, where bin 0 would
        // have its imaginary part. At 2 · 64 it would lie behind the 128 values.
        shell.filter(0, 0)[k == 64 ? 1 : 2 * k] = 1.0f;
        shell.filter(1, 0)[k == 64 ? 1 : 2 * k] = float(re);
        if (k % 64 != 0) shell.filter(1, 0)[2 * k + 1] = float(im);
    }
    // Tap 120 is louder but lies beyond the 100 taps, so the pulse at 10 sets the delay, counted
    // from the first ear's pulse at 0.
    EXPECT_EQ(converted(set, Domain::Magnitude).shell(0).delays.row(1)[0], 10.0f);
}

} // namespace
