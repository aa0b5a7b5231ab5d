/*
 * Checks a filter that applies one gain per band, by its impulse response. The tests turn the
 * response into a complex value at single frequencies and look at its magnitude, or at its phase
 * beside that of a crossover whose bands are scaled and summed. They cover the step at a band
 * edge, equal gains, the phase, and the limits for gains that differ too much or are invalid.
 */
#include "dsp/MultibandIIRFilter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <limits>
#include <numbers>
#include <vector>

#include "dsp/MultibandCrossover.h"

namespace {

using qeva::FrequencyBands;
using qeva::MultibandCrossover;
using qeva::MultibandIIRFilter;

constexpr float sampleRate = 48000;

template <size_t Bands>
std::vector<float> impulseResponse(const std::vector<float>& gains, size_t length) {
    qeva::math::SIMDArray<float, Bands> bandGains;
    for (size_t b = 0; b < Bands; ++b) bandGains[b] = gains[b];
    MultibandIIRFilter<float, Bands> filter;
    filter.setGain(bandGains, FrequencyBands(Bands, 40, 15000), sampleRate);
    std::vector<float> response(length);
    filter.getIR(response.data(), length);
    return response;
}

// One Fourier sum at a freely chosen frequency, which needn't fit a whole number of periods into
// the response. What the response does after its last sample is not counted, so it has to have
// died away by then.
std::complex<double> spectrumAt(double frequency, const std::vector<float>& response) {
    std::complex<double> sum = 0;
    for (size_t n = 0; n < response.size(); ++n)
        sum += double(response[n]) *
               std::polar(1.0, -2 * std::numbers::pi * frequency * double(n) / sampleRate);
    return sum;
}

double gainAt(double frequency, const std::vector<float>& response) {
    return std::abs(spectrumAt(frequency, response));
}

/// What the shelves make of these gains, beside the bands of a crossover that are scaled by them
/// and summed.
template <size_t Bands>
void compareWithCrossover(const std::vector<float>& gains, double maxRadians) {
    constexpr size_t length = 8192;
    MultibandCrossover<float, Bands> crossover;
    crossover.setBands(FrequencyBands(Bands, 40, 15000), sampleRate);
    typename MultibandCrossover<float, Bands>::State silence;
    std::vector<float> impulse(length), summed(length);
    impulse[0] = 1;
    std::vector<qeva::math::SIMDArray<float, Bands>> split(length);
    crossover.split(impulse.data(), length, silence, split.data());
    for (size_t n = 0; n < length; ++n)
        for (size_t b = 0; b < Bands; ++b) summed[n] += gains[b] * split[n][b];

    const std::vector<float> response = impulseResponse<Bands>(gains, length);
    for (double hertz = 40; hertz < 20000; hertz *= 1.1) {
        // The argument of the quotient is the phase difference, wrapped to ±π, so whole turns
        // don't count.
        const double radians = std::arg(spectrumAt(hertz, response) / spectrumAt(hertz, summed));
        EXPECT_LT(std::abs(radians), maxRadians) << Bands << " bands, " << hertz << " Hz";
    }
}

TEST(MultibandIIRFilter, PassesEveryEdgeAtTheGeometricMean) {
    // The gain steps from 1 to 0.25 at the middle edge, where √(1 × 0.25) = 0.5 is due. 0 Hz and
    // half the sample rate show the levels on both sides.
    const auto four = impulseResponse<4>({1, 1, 0.25f, 0.25f}, 8192);
    const auto eight = impulseResponse<8>({1, 1, 1, 1, 0.25f, 0.25f, 0.25f, 0.25f}, 8192);
    const auto twelve =
        impulseResponse<12>({1, 1, 1, 1, 1, 1, .25f, .25f, .25f, .25f, .25f, .25f}, 8192);
    for (const auto& response : {four, eight, twelve}) {
        EXPECT_NEAR(gainAt(0, response), 1, 0.002);
        EXPECT_NEAR(gainAt(774.6, response), 0.5, 0.002); // the middle edge of all three layouts
        EXPECT_NEAR(gainAt(sampleRate / 2, response), 0.25, 0.002);
    }
}

TEST(MultibandIIRFilter, EqualGainsOnlyScale) {
    const auto response = impulseResponse<12>(std::vector<float>(12, 0.3f), 8192);
    for (double hertz = 20; hertz < 24000; hertz *= 1.1)
        EXPECT_NEAR(gainAt(hertz, response), 0.3, 0.0003) << hertz;
}

/// In a cross-fade of two sounds that are a radian apart, half-way 1 dB is lost.
TEST(MultibandIIRFilter, StaysInStepWithTheCrossover) {
    compareWithCrossover<4>({1, 1, 1, 1}, 0.01);
    compareWithCrossover<8>(std::vector<float>(8, 1.0f), 0.01);
    compareWithCrossover<12>(std::vector<float>(12, 1.0f), 0.01);
    // Unequal gains may cost more phase. At 0.3 radians a half-way cross-fade keeps cos(0.15) =
    // 0.989 of the level, a loss of 0.1 dB.
    compareWithCrossover<4>({1, 0.5f, 0.25f, 0.05f}, 0.3);
    compareWithCrossover<8>({1, 0.5f, 1, 0.5f, 1, 0.5f, 1, 0.5f}, 0.3);
}

TEST(MultibandIIRFilter, LimitsTheStepsBetweenBands) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    // Both sets of gains must make the same filter. A band below both neighbours is raised to a
    // fifth of the lower one, in the third case 0.1 ÷ 5 = 0.02, and one above both comes down to
    // five times their gain. Zero, negative and NaN gains become 1e-5.
    const struct {
        std::vector<float> given, built;
    } cases[] = {
        {{1, 0.01f, 1, 1}, {1, 0.2f, 1, 1}},        // below both neighbours
        {{1, 100, 1, 1}, {1, 5, 1, 1}},             // above both
        {{1, 0.1f, 0.01f, 1}, {1, 0.1f, 0.02f, 1}}, // a slope is no dip
        {{0, -1, nan, 0}, {1e-5f, 1e-5f, 1e-5f, 1e-5f}},
    };
    for (const auto& c : cases) {
        const auto given = impulseResponse<4>(c.given, 200),
                   built = impulseResponse<4>(c.built, 200);
        for (size_t n = 0; n < given.size(); ++n) ASSERT_NEAR(given[n], built[n], 1e-6) << n;
    }
}

} // namespace
