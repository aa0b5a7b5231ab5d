#include "dsp/MultibandIIRFilter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <limits>
#include <numbers>
#include <vector>

namespace {

using qeva::FrequencyBands;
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

double gainAt(double frequency, const std::vector<float>& response) {
    std::complex<double> sum = 0;
    for (size_t n = 0; n < response.size(); ++n)
        sum += double(response[n]) *
               std::polar(1.0, -2 * std::numbers::pi * frequency * double(n) / sampleRate);
    return std::abs(sum);
}

TEST(MultibandIIRFilter, PassesEveryEdgeAtTheGeometricMean) {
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
    const auto response = impulseResponse<12>(std::vector<float>(12, 0.3f), 100);
    EXPECT_EQ(response[0], 0.3f);
    for (size_t n = 1; n < response.size(); ++n) EXPECT_EQ(response[n], 0) << n;
}

TEST(MultibandIIRFilter, LimitsTheStepsBetweenBands) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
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
