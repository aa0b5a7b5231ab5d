/*
 * Holds the fast transform against the Fourier sum computed term by term in double. One test lists
 * lengths that the constructor has to refuse, which shows when the object converts to false. The
 * next compares ordered spectra bin by bin, for real and for complex signals. The last goes the
 * way a convolution does, from forward() through multiplyAdd() to inverse(), where the order of
 * the bins is never looked at.
 */
#include "QEVAudio/signal/Fft.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <random>

namespace QevHQ {
namespace {

using Bin = std::complex<double>;

Samples noise(size_t count) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> uniform(-1.0f, 1.0f);
    Samples samples(count);
    for (float& sample : samples) sample = uniform(random);
    return samples;
}

// The sum isn't scaled, and neither is the transform it is compared with. k mustn't be negative,
// because the product with i is unsigned.
Bin fourierSum(const std::vector<Bin>& signal, int k) {
    Bin sum = 0;
    for (size_t i = 0; i < signal.size(); ++i) {
        sum += signal[i] * std::polar(1.0, -2 * std::numbers::pi * double(i * k) / signal.size());
    }
    return sum;
}

TEST(Fft, RefusesLengthsThatTheTransformCantTake) {
    // Real lengths have to be positive multiples of 32 without factors such as 7 or 11: 224 is 7 ×
    // 32 and 352 is 11 × 32. For complex signals the unit is 16, so 48 is refused here but taken
    // there.
    for (const int length : {-32, 0, 1, 16, 48, 100, 224, 352}) {
        EXPECT_FALSE(Fft(Fft::Real, length)) << length;
    }
    for (const int length : {-16, 0, 8, 24, 112, 176}) {
        EXPECT_FALSE(Fft(Fft::Complex, length)) << length;
    }
}

TEST(Fft, OrderedSpectraAreTheFourierSums) {
    for (const int length : {32, 96, 160, 256, 480, 864}) {
        Fft fft(Fft::Real, length);
        ASSERT_TRUE(fft) << length;
        const Samples signal = noise(length);
        Samples spectrum(length);
        fft.forwardOrdered(signal.data(), spectrum.data());

        const std::vector<Bin> exact(signal.begin(), signal.end());
        EXPECT_NEAR(spectrum[0], fourierSum(exact, 0).real(), 1e-4) << length;
        // The sums at zero and at half the sampling rate are real for a real signal. They share
        // the first pair, so the spectrum fits into as many floats as the signal.
        EXPECT_NEAR(spectrum[1], fourierSum(exact, length / 2).real(), 1e-4) << length;
        for (int k = 1; k < length / 2; ++k) {
            const Bin bin(spectrum[2 * k], spectrum[2 * k + 1]);
            ASSERT_LT(std::abs(bin - fourierSum(exact, k)), 1e-4) << length << " bin " << k;
        }
    }
    for (const int length : {16, 48, 80, 256}) {
        Fft fft(Fft::Complex, length);
        ASSERT_TRUE(fft) << length;
        const Samples signal = noise(2 * length);
        Samples spectrum(2 * length);
        fft.forwardOrdered(signal.data(), spectrum.data());

        std::vector<Bin> exact;
        for (int i = 0; i < length; ++i) exact.emplace_back(signal[2 * i], signal[2 * i + 1]);
        for (int k = 0; k < length; ++k) {
            const Bin bin(spectrum[2 * k], spectrum[2 * k + 1]);
            ASSERT_LT(std::abs(bin - fourierSum(exact, k)), 1e-4) << length << " bin " << k;
        }
    }
}

TEST(Fft, ProductsOfSpectraConvolveInACircle) {
    const int length = 96;
    Fft fft(Fft::Real, length);
    const Samples signal = noise(length);
    Samples shift(length), a(length), b(length), result(length);
    // A delay of 86 in a circle of 96 is the same as an advance of 10, so sample 0 of the result
    // is sample 10 of the signal.
    shift[length - 10] = 1.0f;
    fft.forward(signal.data(), a.data());
    fft.forward(shift.data(), b.data());
    // The product is added to the zeros in the result. Forward and inverse together multiply by
    // the length, which the factor 1 ÷ 96 takes back.
    fft.multiplyAdd(a.data(), b.data(), result.data(), 1.0f / length);
    fft.inverse(result.data(), result.data());
    for (int i = 0; i < length; ++i) {
        EXPECT_NEAR(result[i], signal[(i + 10) % length], 1e-5) << i;
    }
}

} // namespace
} // namespace QevHQ
