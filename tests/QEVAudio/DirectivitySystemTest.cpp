/*
 * Checks how the angle between a talker's axis and the listener colours the sound, first as four
 * band gains, then as a filter that changes a stereo block in place. The fixture prepares it for
 * 48 kHz, the rate that decibelsAt also assumes when it reads a level from an impulse response.
 */
#include "QEVAudio/QEVAudio_DirectivitySystem.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <random>

namespace QevHQ {
namespace {

class DirectivityTest : public testing::Test {
protected:
    DirectivityTest() { directivity.initialize(48000); }

    DirectivitySystem directivity;
};

// Evaluates the Fourier sum at one frequency, so the level is relative to an input impulse of 1.
// At 0 Hz it is that of the plain sum of the samples.
double decibelsAt(const Samples& response, double frequency) {
    std::complex<double> sum = 0;
    for (size_t i = 0; i < response.size(); ++i) {
        sum += double(response[i]) *
               std::polar(1.0, -2 * std::numbers::pi * frequency / 48000 * double(i));
    }
    return 20 * std::log10(std::abs(sum));
}

// The expected values follow by hand from the talker's octave levels.

TEST_F(DirectivityTest, BandGainsLieBetweenTheMeasuredAngles) {
    // The directivity is the same on both sides, so either sign must give one set of gains.
    for (const float angle : {22.5f, -22.5f}) {
        float gains[4];
        directivity.calculateDirectivityFactor(angle, gains);
        EXPECT_NEAR(gains[0], 1.3095, 1e-4);
        EXPECT_NEAR(gains[1], 1.3822, 1e-4);
        EXPECT_NEAR(gains[2], 2.1407, 1e-4);
        EXPECT_NEAR(gains[3], 3.1159, 1e-4);
    }
}

TEST_F(DirectivityTest, ATalkerFromBehindIsQuietAndDull) {
    Samples left(128), right(128);
    left[0] = 1.0f;
    right[0] = 0.5f;
    directivity.applyDirectivityFilter(180.0f, left.data(), right.data(), 128);
    EXPECT_NEAR(decibelsAt(left, 0), -3.6, 0.01);
    EXPECT_NEAR(decibelsAt(left, 3000), -16.49, 0.01);
    EXPECT_NEAR(decibelsAt(left, 6000), -23.23, 0.01);
    // The right impulse went in at half the left's level, so this holds if both channels pass the
    // same filter and don't mix.
    for (int i = 0; i < 128; ++i) EXPECT_NEAR(right[i], 0.5f * left[i], 1e-7) << i;
}

TEST_F(DirectivityTest, OnAxisNothingChanges) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> uniform(-1.0f, 1.0f);
    Samples left(128), right(128);
    for (float& sample : left) sample = uniform(random);
    for (float& sample : right) sample = uniform(random);
    const Samples leftBefore = left, rightBefore = right;
    directivity.applyDirectivityFilter(0.0f, left.data(), right.data(), 128);
    for (int i = 0; i < 128; ++i) {
        EXPECT_NEAR(left[i], leftBefore[i], 1e-6) << i;
        EXPECT_NEAR(right[i], rightBefore[i], 1e-6) << i;
    }
}

} // namespace
} // namespace QevHQ
