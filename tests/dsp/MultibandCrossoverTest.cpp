/*
 * Measures how a crossover divides a signal among its bands. An impulse runs through a fresh
 * crossover, each band's output is added up in a Fourier sum at one frequency, and the magnitudes
 * of the sums are the gains. One test compares them with fixed numbers, the other with a formula
 * for 4, 8 and 12 bands.
 */
#include "dsp/MultibandCrossover.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <vector>

namespace {

using qeva::FrequencyBands;
using qeva::MultibandCrossover;

constexpr float sampleRate = 48000;

/// The gain of each band at a frequency, from the response to an impulse that arrives in blocks.
template <size_t Bands>
std::vector<double> gainsAt(double frequency, const FrequencyBands& bands) {
    MultibandCrossover<float, Bands> crossover;
    crossover.setBands(bands, sampleRate);
    // Carries the filters' memory from one call of split to the next. With a new state for each
    // block the response would be cut off after 100 samples.
    typename MultibandCrossover<float, Bands>::State state;

    std::vector<std::complex<double>> sums(Bands);
    qeva::math::SIMDArray<float, Bands> output[100];
    for (size_t start = 0; start < 10000; start += 100) {
        const float input[100] = {start == 0 ? 1.0f : 0.0f};
        crossover.split(input, 100, state, output);
        for (size_t i = 0; i < 100; ++i)
            for (size_t b = 0; b < Bands; ++b)
                sums[b] +=
                    double(output[i][b]) * std::polar(1.0, -2 * std::numbers::pi * frequency *
                                                               double(start + i) / sampleRate);
    }
    std::vector<double> gains;
    for (const auto& sum : sums) gains.push_back(std::abs(sum));
    return gains;
}

TEST(MultibandCrossover, GivesASineToItsBand) {
    const auto gains = gainsAt<4>(1624.9, FrequencyBands(4, 40, 15000));
    // For band 1 the low-pass at 774.6 Hz leaves 0.049 and the one at 3408.7 Hz 0.953, together
    // 0.046.
    const double expected[] = {0.000, 0.046, 0.907, 0.044};
    for (size_t b = 0; b < 4; ++b) EXPECT_NEAR(gains[b], expected[b], 0.001) << b;
}

/// With r = tan(πf ÷ rate) ÷ tan(πedge ÷ rate), a doubled Butterworth low-pass has the gain
/// 1 ÷ (1 + r⁴), the high-pass r⁴ ÷ (1 + r⁴).
template <size_t Bands>
void expectDoubledButterworthEdges() {
    const FrequencyBands bands(Bands, 40, 15000);
    const auto warp = [](double f) { return std::tan(std::numbers::pi * f / sampleRate); };
    for (const auto& tested : bands) {
        const auto gains = gainsAt<Bands>(tested.centre, bands);
        for (size_t b = 0; b < Bands; ++b) {
            double expected = 1;
            // Every edge counts for every band: those up to the edge get its low-pass, those above
            // it its high-pass.
            for (size_t edge = 0; edge + 1 < Bands; ++edge) {
                const double r4 = std::pow(warp(tested.centre) / warp(bands[edge].upperEdge), 4);
                expected *= (b <= edge ? 1 : r4) / (1 + r4);
            }
            EXPECT_NEAR(gains[b], expected, 0.003) << tested.centre << " Hz in band " << b;
        }
    }
}

TEST(MultibandCrossover, HasTheSameSlopesForEveryNumberOfBands) {
    expectDoubledButterworthEdges<4>();
    expectDoubledButterworthEdges<8>();
    expectDoubledButterworthEdges<12>();
}

} // namespace
