/*
 * Resamples filters with convertSampleRate() and checks what should outlast the change: the
 * response below half the lower rate, the level of magnitudes, and delays in seconds rather than
 * in taps. setOf() and impulse() build small inputs in the time domain, and responseAt() measures
 * their response at a frequency in Hz, independently of length and rate. The last tests change the
 * length alone, in each domain, and expect a source without a sample rate to be refused.
 */
#include <gmock/gmock.h>

#include <complex>
#include <numbers>

#include "hrtf/HarmonicSets.h"

using namespace qeva;
using Domain = HRTF::Domain;

namespace {

/// One ear and direction.
HRTF setOf(const std::vector<float>& taps, float sampleRate = 48000.0f) {
    HRTF set(1, taps.size(), sampleRate, HRTF::Representation::Sampled, Domain::Time);
    std::copy(taps.begin(), taps.end(), addSampledShell(set, {{1, 0, 0}}).filter(0, 0));
    return set;
}

// The vector starts with zeros, so only one tap sounds. `tap` has to be below `length`.
std::vector<float> impulse(size_t length, size_t tap) {
    std::vector<float> taps(length);
    taps[tap] = 1.0f;
    return taps;
}

// Sums the taps, each turned by its time in seconds. Any frequency will do, not just the bins of a
// transform, which lets sets of different rates be compared. The set has to be in the time domain.
std::complex<double> responseAt(const HRTF& set, double frequency) {
    std::complex<double> sum;
    for (size_t t = 0; t < set.length(); ++t)
        sum += double(set.shell(0).filter(0, 0)[t]) *
               std::polar(1.0, -2 * std::numbers::pi * frequency * double(t) / set.sampleRate());
    return sum;
}

TEST(HRTFSampleRate, ResponsesStayTheSameUpToHalfTheLowerRate) {
    HRTF::ThreadLocalData scratch;
    const HRTF source = setOf(impulse(256, 100));
    for (const float rate : {24000.0f, 44100.0f, 96000.0f}) {
        HRTF output;
        ASSERT_TRUE(source.convertSampleRate(output, 512, rate, scratch));
        EXPECT_EQ(output.sampleRate(), rate);
        for (const double frequency : {0.0, 1000.0, 6000.0}) {
            // Subtracting complex ratios tests level and timing together. At 6000 Hz, a shift of
            // about a hundredth of a tap at 48 kHz already uses up the tolerance of 0.01.
            const auto ratio = responseAt(output, frequency) / responseAt(source, frequency);
            EXPECT_NEAR(std::abs(ratio - 1.0), 0.0, 0.01) << rate << " " << frequency;
        }
    }
}

TEST(HRTFSampleRate, MagnitudesKeepTheirLevelAndDelays) {
    // Down to filters that hardly hold the ringing of a low-pass.
    HRTF::ThreadLocalData scratch;
    for (const size_t length : {8, 16, 64, 256}) {
        for (const float rate : {24000.0f, 44100.0f, 96000.0f}) {
            SCOPED_TRACE(testing::Message() << length << " taps at " << rate);
            HRTF source(2, length, 48000.0f, HRTF::Representation::Sampled, Domain::Magnitude);
            HRTF::Shell& shell = addSampledShell(source, {{1, 0, 0}});
            std::fill_n(shell.filters.data(), shell.filters.size(), 1.0f);
            shell.delays.row(0)[0] = 0.0f;
            shell.delays.row(1)[0] = float(length / 4);
            HRTF output;
            // Keeps the duration and rounds down: 8 taps become 4, 7 or 16.
            const size_t outputLength = size_t(float(length) * rate / 48000.0f);
            ASSERT_TRUE(source.convertSampleRate(output, outputLength, rate, scratch));
            for (const size_t ear : {0, 1}) EXPECT_NEAR(*output.shell(0).filter(ear, 0), 1, 0.1);
            // Delays count taps, so they scale with the rate: for 8 taps, a delay of 2 becomes 4
            // at 96 kHz.
            EXPECT_NEAR(output.shell(0).delays.row(1)[0], float(length / 4) * rate / 48000.0f, 0.5);
        }
    }
}

TEST(HRTFSampleRate, AnEarSurvivesADelayThatIsLongerThanItsFilter) {
    HRTF source(2, 32, 48000.0f, HRTF::Representation::Sampled, Domain::Magnitude);
    HRTF::Shell& shell = addSampledShell(source, {{1, 0, 0}});
    std::fill_n(shell.filters.data(), shell.filters.size(), 1.0f);
    shell.delays.row(0)[0] = 0.0f;
    // Shifting the impulse by this delay would push it past the end of the 32 taps and leave the
    // ear silent, so the delay has to be kept apart from the filter. It becomes 36 · 44100 / 48000
    // = 33.075, again more than the 30 taps of the output.
    shell.delays.row(1)[0] = 36.0f; // 0.75 ms, as around a large head
    HRTF::ThreadLocalData scratch;
    HRTF output;
    ASSERT_TRUE(source.convertSampleRate(output, 30, 44100.0f, scratch));
    for (const size_t ear : {0, 1}) EXPECT_NEAR(*output.shell(0).filter(ear, 0), 1, 0.1);
    EXPECT_NEAR(output.shell(0).delays.row(1)[0], 33.075f, 0.001f);
}

TEST(HRTFSampleRate, WhatALowerRateCannotHoldDoesNotFoldBack) {
    // 18 kHz is below half of 48 kHz but above half of 24 kHz. Taking every second tap would turn
    // it into a tone at 24 − 18 = 6 kHz.
    std::vector<float> tone(256);
    for (size_t t = 0; t < 256; ++t)
        tone[t] = float(std::cos(2 * std::numbers::pi * 18000 * double(t) / 48000));
    HRTF::ThreadLocalData scratch;
    HRTF output;
    ASSERT_TRUE(setOf(tone).convertSampleRate(output, 128, 24000.0f, scratch));
    // Away from the ends, where the tone starts and stops.
    for (size_t t = 16; t < 112; ++t) EXPECT_NEAR(output.shell(0).filter(0, 0)[t], 0.0f, 0.01f);
}

TEST(HRTFSampleRate, AnyLengthButNoneWithoutARate) {
    HRTF::ThreadLocalData scratch;
    HRTF output;
    ASSERT_TRUE(setOf({1.0f}).convertSampleRate(output, 4, 96000.0f, scratch));
    // Twice as many taps per second share the same sum, so each is half as large.
    EXPECT_NEAR(output.shell(0).filter(0, 0)[0], 0.5f, 0.01f);
    // A source rate of 0 gives no ratio to resample by.
    EXPECT_FALSE(setOf({1.0f}, 0.0f).convertSampleRate(output, 4, 96000.0f, scratch));
}

TEST(HRTFSampleRate, LengthAloneCutsOrAddsSilence) {
    std::vector<float> taps = impulse(100, 0);
    // The echo is weaker than the first impulse, which makes this a minimum-phase filter. It can
    // therefore be recovered from domains that keep only magnitudes.
    taps[30] = 0.2f;
    HRTF::ThreadLocalData scratch;
    for (const Domain domain :
         {Domain::Time, Domain::Spectrum, Domain::Magnitude, Domain::LogMagnitude, Domain::Polar}) {
        HRTF source;
        setOf(taps).convertDomainInternal(source, domain, {}, scratch);
        // A delay that stands apart from the filter must come through unchanged, as the rate stays
        // the same.
        if (source.hasDelays()) source.editShell(0).delays[0] = 7.0f;
        for (const size_t length : {20, 128, 300}) {
            SCOPED_TRACE(testing::Message() << int(domain) << " " << length);
            HRTF output, back;
            ASSERT_TRUE(source.convertSampleRate(output, length, 48000.0f, scratch));
            ASSERT_EQ(output.length(), length);
            if (source.hasDelays()) {
                EXPECT_EQ(output.shell(0).delays[0], 7.0f);
                // Otherwise the way back to the time domain could move the impulses by 7 taps,
                // away from where they are checked.
                output.editShell(0).delays[0] = 0.0f;
            }
            output.convertDomainInternal(back, Domain::Time, {}, scratch);
            const float* filter = back.shell(0).filter(0, 0);
            EXPECT_NEAR(filter[0], 1.0f, 0.02f);
            // A length of 20 cuts the echo at tap 30 off, so only the first impulse is left to
            // check.
            if (length > 30) {
                EXPECT_NEAR(filter[30], 0.2f, 0.02f);
            }
        }
    }
}

} // namespace
