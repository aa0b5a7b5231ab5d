/*
 * Reads the built-in HRTF data from memory and checks the 256-tap filters interpolated from it for
 * a few directions. One test weighs the energy of one ear against the other, which shows that
 * output 0 is the left ear and that −x lies to the left. The other follows the response straight
 * ahead, −z, at low frequencies.
 */
#include "hrtf/DefaultHRTF.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <iterator>
#include <numbers>

#include "hrtf/HRTF.h"

using namespace qeva;

namespace {

TEST(DefaultHRTF, HearsEachSideWithItsEar) {
    HRTF hrtf;
    ASSERT_TRUE(HRTF::readInternalHRTF(defaultHRTFData, std::size(defaultHRTFData), hrtf));
    const auto leftOverRight = [&](HRTF::Direction direction) {
        float ears[2][256];
        float* const outputs[] = {ears[0], ears[1]};
        EXPECT_EQ(hrtf.interpolate(HRTF::Domain::Time, {}, HRTF::Interpolation::Blend, direction,
                                   outputs, nullptr, nullptr),
                  256u);
        double energies[2] = {};
        for (const size_t ear : {0, 1})
            for (const float tap : ears[ear]) energies[ear] += tap * tap;
        // Energies are squares already, hence 10 and not 20: a ratio of 20 is 13 dB, within the
        // bounds below.
        return 10.0 * std::log10(energies[0] / energies[1]); // dB
    };
    const double left = leftOverRight({-1.0f, 0.0f, 0.0f});
    EXPECT_GT(left, 12.0);
    EXPECT_LT(left, 17.0);
    EXPECT_NEAR(leftOverRight({1.0f, 0.0f, 0.0f}), -left, 0.1);
    EXPECT_NEAR(leftOverRight({0.0f, 0.0f, -1.0f}), 0.0, 0.1);
}

TEST(DefaultHRTF, LetsLongWavesPass) {
    HRTF hrtf;
    ASSERT_TRUE(HRTF::readInternalHRTF(defaultHRTFData, std::size(defaultHRTFData), hrtf));
    float ears[2][256];
    float* const outputs[] = {ears[0], ears[1]};
    hrtf.interpolate(HRTF::Domain::Time, {}, HRTF::Interpolation::Blend, {0.0f, 0.0f, -1.0f},
                     outputs, nullptr, nullptr);
    // Most of these lie between the filter's bins, 187.5 Hz apart.
    for (float hertz = 20.0f; hertz < 800.0f; hertz += 30.0f) {
        // Summing the turned taps gives the response at any frequency, where an FFT would give the
        // bins alone. At 20 Hz a tap turns by about −0.0026 radians.
        const float turnPerTap = -2.0f * std::numbers::pi_v<float> * hertz / 48000.0f;
        std::complex<float> sum = 0.0f;
        for (size_t i = 0; i < 256; ++i)
            sum += ears[0][i] * std::polar(1.0f, turnPerTap * float(i));
        EXPECT_NEAR(20.0f * std::log10(std::abs(sum)), 0.0f, 1.0f) << hertz << " Hz"; // dB
    }
}

} // namespace
