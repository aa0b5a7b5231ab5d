/*
 * Renders point sources through HRTF and checks the responses, delays and near-field values it
 * returns. render builds a new HRTF for each call, so results depend on its arguments alone, and
 * level turns a response into decibels at one frequency so that different rates can be compared.
 * Index 0 is the left ear and 1 the right, in delays, gains and responses alike.
 */
#include "QEVAudio/hrtf/HRTF.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <limits>
#include <numbers>
#include <span>

#include "QEVAudio/hrtf/UnitHRTFDataSet.h"

namespace QevHQ {
namespace {

using Position = QEV::Vector3<float>;

constexpr Position kFront{0, 0, 5}, kRight{5, 0, 0}, kBack{0, 0, -5}, kAbove{0, 5, 0};

/// The gain of a response at a frequency in decibels.
double level(std::span<const float> response, double hertz, double sampleRate = 48000) {
    // One term of a Fourier transform, at any frequency rather than just on a bin. A lone 1 at tap
    // 0 gives 0 dB.
    std::complex<double> sum = 0;
    for (size_t i = 0; i < response.size(); ++i) {
        sum +=
            double(response[i]) * std::polar(1.0, -2 * std::numbers::pi * hertz / sampleRate * i);
    }
    return 20 * std::log10(std::abs(sum));
}

HRTFResult render(Position position, const HRTFConfig& config = {}, int hostRate = 48000,
                  const HRTFDataSet& set = builtInHRTFDataSet(48000)) {
    HRTFResult result;
    HRTF(set, hostRate).getHRTFInternal(position, config, result);
    return result;
}

TEST(HRTF, TheBuiltInSetIsAHead) {
    const HRTFResult front = render(kFront), back = render(kBack), right = render(kRight);
    double squares = 0, count = 0;
    // 91 frequencies, 100 Hz apart; the root of the mean square keeps differences of opposite sign
    // from cancelling.
    for (double hertz = 3000; hertz <= 12000; hertz += 100, ++count) {
        const double difference = level(front.hrir[0], hertz) - level(back.hrir[0], hertz);
        squares += difference * difference;
    }
    EXPECT_GT(std::sqrt(squares / count), 4) << "Front and back sound different";

    double energy[2] = {};
    for (const int ear : {0, 1}) {
        for (double hertz = 4000; hertz <= 8000; hertz += 100) {
            // Decibels go back to power before they are added up. The 12 dB asked for below are a
            // ratio of about 16.
            energy[ear] += std::pow(10, level(right.hrir[ear], hertz) / 10);
        }
    }
    EXPECT_GT(10 * std::log10(energy[1] / energy[0]), 12) << "The head shades the far ear";

    for (const HRTFResult* result : {&front, &back, &right}) {
        EXPECT_NEAR(level(result->hrir[0], 100), 0, 0.5) << "The head is no obstacle to lows";
        EXPECT_NEAR(level(result->hrir[1], 100), 0, 0.5);
    }
}

TEST(HRTF, SoundsTheSameAtEveryHostRate) {
    const struct {
        int setRate, hostRate;
    } cases[] = {{48000, 44100}, {48000, 32000}, {48000, 24000}, {48000, 22050},
                 {48000, 16000}, {16000, 24000}, {16000, 48000}};
    for (const Position& position : {kFront, kRight, kAbove}) {
        for (const auto& c : cases) {
            const HRTFDataSet& set = builtInHRTFDataSet(c.setRate);
            const HRTFResult own = render(position, {}, c.setRate, set);
            // Same set, other host rate: the response is resampled, but the sound must stay within
            // 1 dB.
            const HRTFResult result = render(position, {}, c.hostRate, set);
            for (const int ear : {0, 1}) {
                // Delays are counted in host samples: 34 at 48 kHz are 31.2 at 44.1 kHz. Both
                // sides are rounded, hence the tolerance.
                EXPECT_NEAR(result.delays[ear], own.delays[ear] * c.hostRate / c.setRate, 2);
                // All three lie well below 8 kHz, half of the lowest rate.
                for (const double hertz : {100, 1000, 3000}) {
                    EXPECT_NEAR(level(result.hrir[ear], hertz, c.hostRate),
                                level(own.hrir[ear], hertz, c.setRate), 1)
                        << "ear " << ear << ", " << c.setRate << " to " << c.hostRate << ", "
                        << hertz << " Hz";
                }
            }
        }
    }
}

TEST(HRTF, MirrorsTheLeftSide) {
    const HRTFResult right = render({3, 1, 2}), left = render({-3, 1, 2});
    for (const int ear : {0, 1}) {
        // Exactly equal, not just close: the left side has no measurements of its own, the ears
        // are swapped.
        EXPECT_TRUE(std::ranges::equal(right.hrir[ear], left.hrir[1 - ear]));
        EXPECT_EQ(right.delays[ear], left.delays[1 - ear]);
    }
}

TEST(HRTF, UsesEitherMeasuredOrModelledDelays) {
    HRTFConfig config;
    config.method = InterpolationMethod::MeasuredDelays;
    const HRTFResult measured = render(kRight, config), modelled = render(kRight);
    // With measured delays the difference between the ears sits in the responses, so the separate
    // delays are equal.
    EXPECT_EQ(measured.delays[0], measured.delays[1]);
    // The measured delays are 63 and 34 samples.
    EXPECT_EQ(measured.hrir[0][28], 0);
    // 63 - 34 = 29, so the far ear's response starts 29 samples late while the near ear's starts
    // at once.
    EXPECT_EQ(measured.hrir[0][29], modelled.hrir[0][0]);
    EXPECT_EQ(measured.hrir[1][0], modelled.hrir[1][0]);

    // Delays that are all the same say nothing about the ears.
    for (const int delay : {0, 45}) {
        UnitHRTFDataSet unit;
        std::ranges::fill(unit.delays, delay);
        const HRTFResult result = render(kRight, config, 48000, unit.set);
        EXPECT_EQ(result.delays[0], 34);
        EXPECT_EQ(result.delays[1], 6);
    }
}

TEST(HRTF, ShadesTheFarEarOfANearSource) {
    // At 0.25 m, (1 − 0.25) ÷ (1 − 0.078) of the way from the near field's border to the head.
    const float closeness = 0.813449f;
    const HRTFResult right = render({0.25f, 0, 0}), front = render({0, 0, 0.25f});
    // The far ear loses the whole closeness, which leaves 0.187, and the near ear nothing. The far
    // ear's filter goes by the fourth power, 0.438.
    EXPECT_NEAR(right.earGains[0], 1 - closeness, 1e-5);
    EXPECT_NEAR(right.earGains[1], 1, 1e-5);
    EXPECT_NEAR(right.earFilterAmounts[0], std::pow(closeness, 4), 1e-5);
    EXPECT_NEAR(right.earFilterAmounts[1], 0, 1e-5);
    EXPECT_NEAR(right.nearFieldGain, std::pow(1 - closeness, 2), 1e-5);
    EXPECT_LT(level(right.hrir[0], 6000), level(render(kRight).hrir[0], 6000) - 5);

    // In front both ears lose the same, 0.813 * (1 - 0.707) = 0.238.
    EXPECT_NEAR(front.earGains[0], 1 - closeness * (1 - std::sqrt(0.5)), 1e-5);
    EXPECT_NEAR(front.earGains[0], front.earGains[1], 1e-5);
    // Just inside the border the delays are still those of a distant source in front.
    EXPECT_EQ(render({0, 0, 0.999f}).delays[0], 17);
}

// The border itself, at 1 m, no longer belongs to the near field. With a border as wide as the
// head, closeness would be divided by zero, so this case has to be left out as well.
TEST(HRTF, HasNoNearFieldFromItsBorderOnOrWithoutAHead) {
    HRTFConfig noHead, border;
    noHead.head.headRadius = 0;
    border.nearFieldDistance = border.head.headRadius;
    const HRTFResult far = render(kRight);
    for (const HRTFResult& result :
         {render({1, 0, 0}), render({0.1f, 0, 0}, noHead), render({0.02f, 0, 0}, border)}) {
        EXPECT_EQ(result.earGains[0], 1);
        EXPECT_EQ(result.earFilterAmounts[0], 0);
        EXPECT_EQ(result.nearFieldGain, 1);
        EXPECT_TRUE(std::ranges::equal(result.hrir[0], far.hrir[0]));
    }
}

TEST(HRTF, APlaceThatIsNoNumberIsTheHeadsCentre) {
    constexpr float nan = std::numeric_limits<float>::quiet_NaN();
    const HRTFResult nowhere = render({0, nan, 0}), centre = render({0, 0, 0});
    EXPECT_TRUE(std::ranges::equal(nowhere.hrir[0], centre.hrir[0]));
    EXPECT_EQ(nowhere.earGains[0], centre.earGains[0]);
    // The delay of a source straight ahead, as at the centre no ear is nearer.
    EXPECT_EQ(nowhere.delays[0], 17);
}

} // namespace
} // namespace QevHQ
