/*
 * Checks the real and complex Fourier transforms against their definition, summed in double
 * precision. Sparse test signals go forward and back, with separate and shared buffers, with and
 * without a work array, and with bins in order or as the passes leave them. The inverse does not
 * divide by the length, so the comparisons do. Further tests cover several bands transformed side
 * by side, lengths that build must refuse, and the number of allocations. A setup has to be built
 * for a length before it transforms anything.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <random>
#include <vector>

#include "math/FFTComplex.h"
#include "math/FFTReal.h"
#include "math/LargestError.h"
#include "platform/CountingAllocator.h"

using qeva::math::FFTComplexBase;
using qeva::math::FFTReal;
using qeva::math::FFTRealBase;
using qeva::math::SIMDArray;
using qeva::math::Vector4;

namespace {

using Complex = std::complex<double>;

/// Impulses of up to ±1 at some twenty places. Few enough that the definition of the transform can
/// be summed for every bin of a long one, and that single precision stays within `tolerance`.
template <typename Value>
std::vector<Value> impulses(int length, unsigned seed = 1) {
    // The fixed seed makes signals repeatable. Places can coincide, in which case the later
    // impulse replaces the earlier one.
    std::mt19937 random(seed);
    std::uniform_real_distribution<float> height(-1, 1);
    std::vector<Value> signal(length);
    for (int i = 0; i < 20; ++i) {
        Value& value = signal[random() % length];
        if constexpr (std::is_same_v<Value, float>)
            value = height(random);
        else
            value = {height(random), height(random)};
    }
    return signal;
}
constexpr double tolerance = 1e-5;

template <typename Value>
std::vector<Complex> spectrumOf(const std::vector<Value>& signal) {
    const size_t length = signal.size();
    std::vector<Complex> bins(length);
    for (size_t t = 0; t < length; ++t) {
        // Skipping zeros leaves at most twenty sums over the bins, instead of one for each sample.
        if (signal[t] == Value()) continue;
        // The remainder keeps the angle within one turn, so that large products of k and t lose no
        // precision.
        for (size_t k = 0; k < length; ++k)
            bins[k] += Complex(signal[t]) *
                       std::polar(1.0, -2 * std::numbers::pi * double(k * t % length) / length);
    }
    return bins;
}

/// The order in which spectra of real signals are stored.
std::vector<double> ordered(const std::vector<Complex>& bins) {
    const size_t length = bins.size();
    std::vector<double> values(length);
    // The imaginary parts of the first and the middle bin are 0, so the middle one's real part
    // takes the second place. For length 8 the order is re0, re4, re1, im1, re2, im2, re3, im3.
    for (size_t i = 0; i < length; ++i)
        values[i] = i == 1  ? bins[length / 2].real()
                    : i % 2 ? bins[i / 2].imag()
                            : bins[i / 2].real();
    return values;
}

// The scale divides the actual values only. Round trips pass the length here, as the inverse
// returns the signal multiplied by it.
template <typename Actual, typename Expected>
double largestDifference(const Actual& actual, const Expected& expected, double scale = 1) {
    LargestError largest;
    for (size_t i = 0; i < expected.size(); ++i)
        largest.add(std::abs(Complex(actual[i]) / scale - Complex(expected[i])));
    return largest.value();
}

TEST(FFTReal, FollowsTheDefinitionInBothDirections) {
    // Every radix alone and among others, odd and even numbers of passes, the plain sums, and
    // lengths whose passes go tile by tile.
    for (int length : {1, 2, 4, 8, 16, 32, 64, 96, 160, 256, 288, 480, 800, 2048, 7200, 16384}) {
        SCOPED_TRACE(length);
        FFTRealBase<float>::Setup fft;
        ASSERT_TRUE(fft.build(length));
        const std::vector<float> signal = impulses<float>(length);
        const std::vector<double> expected = ordered(spectrumOf(signal));

        std::vector<float> samples = signal, spectrum(length), back(length);
        // Each vector holds four floats, so this is room for one whole signal.
        std::vector<Vector4> work(length / 4);
        fft.forward(samples.data(), spectrum.data(), work.data());
        EXPECT_LT(largestDifference(spectrum, expected), tolerance);
        // With separate buffers the input must survive, and likewise the spectrum after the
        // inverse.
        EXPECT_EQ(samples, signal);
        const std::vector<float> kept = spectrum;
        fft.inverse(spectrum.data(), back.data(), work.data());
        EXPECT_LT(largestDifference(back, signal, length), tolerance);
        EXPECT_EQ(spectrum, kept);

        // Now in place and without a work array, so the setup has to find its own working memory.
        fft.forward(samples.data(), samples.data());
        EXPECT_LT(largestDifference(samples, expected), tolerance);
        fft.inverse(samples.data(), samples.data());
        EXPECT_LT(largestDifference(samples, signal, length), tolerance);
    }
}

TEST(FFTReal, SpectraOutOfOrderHoldTheSameBinsOnceEach) {
    for (int length : {32, 96, 256, 1024}) {
        SCOPED_TRACE(length);
        FFTReal<float> fft(length);
        const std::vector<float> signal = impulses<float>(length);
        std::vector<float> raw(length), ordered(length), back(length);
        fft.setup.forward(signal.data(), raw.data(), nullptr, false);
        fft.setup.forward(signal.data(), ordered.data());
        // The inverse has to be told of the same order as the forward transform, or it would take
        // the bins for others.
        fft.setup.inverse(raw.data(), back.data(), nullptr, false);
        EXPECT_LT(largestDifference(back, signal, length), tolerance);

        // In both orders the first and the middle bin share one slot, as both are real. Out of
        // order they head the first two vectors.
        EXPECT_EQ(raw[0], ordered[0]);
        EXPECT_EQ(raw[4], ordered[1]);
        // Bins of the upper half count as their mirror images.
        std::vector<std::pair<float, float>> bins, expected;
        for (int i = 1; i < length / 2; ++i) {
            // Four real parts are followed by their four imaginary parts: i = 5 gives 8 * 1 + 1 =
            // 9, with the imaginary part at 13.
            const int re = 8 * (i / 4) + i % 4;
            // A mirror image is the complex conjugate, so only the sign of its imaginary part
            // differs.
            bins.emplace_back(raw[re], std::abs(raw[re + 4]));
            expected.emplace_back(ordered[2 * i], std::abs(ordered[2 * i + 1]));
        }
        // Sorting removes the order of the passes from the comparison. What remains must be equal
        // to the bit, with no bin missing or doubled.
        std::ranges::sort(bins);
        std::ranges::sort(expected);
        EXPECT_EQ(bins, expected);
    }
}

TEST(FFTReal, DelayedImpulseTurnsWithFrequency) {
    FFTReal<float> fft(96);
    std::vector<float> values(96);
    values[1] = 1;
    fft.setup.forward(values.data(), values.data());
    // A delay of one sample turns bin 17 by -2π * 17 / 96, or -63.75°, whose cosine and sine are
    // expected here. This fixes the sign of the transform, which a round trip cannot show.
    EXPECT_NEAR(values[2 * 17], 0.442289, 1e-6);
    EXPECT_NEAR(values[2 * 17 + 1], -0.896873, 1e-6);
}

TEST(FFTComplex, FollowsTheDefinitionInBothDirections) {
    for (int length : {1, 2, 4, 8, 16, 32, 48, 80, 144, 240, 400, 1024, 7200, 8192}) {
        SCOPED_TRACE(length);
        FFTComplexBase<float>::Setup fft;
        ASSERT_TRUE(fft.build(length));
        using Values = std::vector<std::complex<float>>;
        // The standard lets an array of complex numbers be read as alternating real and imaginary
        // floats.
        const auto floats = [](Values& values) { return reinterpret_cast<float*>(values.data()); };
        const Values signal = impulses<std::complex<float>>(length);
        const std::vector<Complex> expected = spectrumOf(signal);

        for (bool inOrder : {true, false}) {
            Values values = signal, spectrum(length), back(length);
            // A vector holds two complex values. Rounding up leaves room for length 1.
            std::vector<Vector4> work((length + 1) / 2);
            fft.forward(floats(values), floats(spectrum), work.data(), inOrder);
            EXPECT_EQ(values, signal);
            const Values kept = spectrum;
            fft.inverse(floats(spectrum), floats(back), work.data(), inOrder);
            EXPECT_LT(largestDifference(back, signal, length), tolerance);
            EXPECT_EQ(spectrum, kept);

            fft.forward(floats(values), floats(values), nullptr, inOrder);
            // Compared exactly: sharing the buffer and leaving out the work array must not change
            // the result.
            EXPECT_EQ(values, spectrum);
            // Bins out of order do not line up with the definition; for them the round trip is
            // checked here and the layout in the next test.
            if (inOrder) {
                EXPECT_LT(largestDifference(values, expected), tolerance);
            }
            fft.inverse(floats(values), floats(values), nullptr, inOrder);
            EXPECT_LT(largestDifference(values, signal, length), tolerance);
        }
    }
}

TEST(FFTComplex, SpectraOutOfOrderHoldFourBinsToAPairOfVectors) {
    FFTComplexBase<float>::Setup fft;
    ASSERT_TRUE(fft.build(48));
    std::vector<float> values(96), raw(96);
    for (int i = 0; i < 96; ++i) values[i] = float(i * i % 7);
    fft.forward(values.data(), raw.data(), nullptr, false);
    fft.forward(values.data(), values.data());
    for (int pair = 0; pair < 12; ++pair) {
        for (int lane = 0; lane < 4; ++lane) {
            // Each pair of vectors has the real parts of four neighbouring bins and then their
            // imaginary parts. For pair 5 this gives 4 * (1 + 1 * 3) = 16, so raw[40] to raw[43]
            // are the real parts of bins 16 to 19.
            const int bin = 4 * (pair / 4 + pair % 4 * 3) + lane;
            EXPECT_EQ(raw[8 * pair + lane], values[2 * bin]);
            EXPECT_EQ(raw[8 * pair + 4 + lane], values[2 * bin + 1]);
        }
    }
}

template <size_t B>
void expectBandsApart() {
    // Lengths such as 6 and 50 work here because the lanes hold bands and not neighbouring
    // samples, so the length need not fill them.
    for (int length : {2, 4, 6, 10, 32, 50, 90, 480, 1024, 6000}) {
        SCOPED_TRACE(length);
        typename FFTRealBase<SIMDArray<float, B>>::Setup fft;
        ASSERT_TRUE(fft.build(length));
        std::vector<SIMDArray<float, B>> samples(length), spectrum(length), work(length);
        std::vector<std::vector<double>> expected;
        for (size_t band = 0; band < B; ++band) {
            // The band is the seed, so each band has its own signal and any leak between bands
            // shows.
            const std::vector<float> signal = impulses<float>(length, band);
            for (int t = 0; t < length; ++t) samples[t][band] = signal[t];
            expected.push_back(ordered(spectrumOf(signal)));
        }
        fft.forward(samples.data(), spectrum.data(), work.data());
        fft.forward(samples.data(), samples.data());
        for (int i = 0; i < length; ++i) {
            for (size_t band = 0; band < B; ++band) {
                ASSERT_NEAR(spectrum[i][band], expected[band][i], tolerance) << i << ' ' << band;
                ASSERT_EQ(samples[i][band], spectrum[i][band]);
            }
        }
    }
}

TEST(FFTReal, TransformsBandsSideBySide) {
    expectBandsApart<4>();
    expectBandsApart<8>();
    expectBandsApart<12>();
}

template <typename Setup>
void expectRefused(std::initializer_list<int> lengths) {
    for (int length : lengths) {
        SCOPED_TRACE(length);
        // Declared before the setup and so destroyed after it, when the setup has released its
        // memory.
        CountingAllocator counting;
        Setup fft;
        // Starting from a valid setup shows that a refusal also frees the old plan and sets the
        // length to 0.
        ASSERT_TRUE(fft.build(32));
        EXPECT_FALSE(fft.build(length));
        EXPECT_EQ(fft.N, 0);
        EXPECT_EQ(counting.liveCount(), 0u);
        // A refusal must leave a state from which build can be called again, with a bad length or
        // a good one.
        EXPECT_FALSE(fft.build(length));
        EXPECT_TRUE(fft.build(32));
    }
}

TEST(FFTPlan, RefusesLengthsThatThePassesCannotTake) {
    constexpr int fourteenFactors = 32 * 531441; // 2 × 4 × 3^12 after the lanes
    // Beyond the short lengths, those accepted above are multiples of 32 made of the factors 2, 3
    // and 5. So 48 fails by its size and 7 * 32 by its 7.
    expectRefused<FFTRealBase<float>::Setup>(
        {0, -1, -32, 3, 24, 48, 7 * 32, fourteenFactors, 1 << 30});
    // Complex transforms go in steps of 16 instead, so 48 is not in this list.
    expectRefused<FFTComplexBase<float>::Setup>(
        {0, -1, -16, 3, 24, 7 * 16, fourteenFactors, 1 << 30});
    // With bands side by side an even length is enough: 15 is odd, and 14 contains a 7.
    expectRefused<FFTRealBase<SIMDArray<float, 8>>::Setup>({0, -2, 1, 15, 14, fourteenFactors});
}

TEST(FFTPlan, AllocatesForNewLengthsAndForLongWorkArraysOnly) {
    CountingAllocator counting;
    std::vector<float> values(32768);
    FFTRealBase<float>::Setup fft;
    ASSERT_TRUE(fft.build(16384));
    // The same length again keeps the plan and allocates nothing.
    ASSERT_TRUE(fft.build(16384));
    fft.forward(values.data(), values.data());
    EXPECT_EQ(counting.allocations, 1u);
    ASSERT_TRUE(fft.build(32768));
    fft.inverse(values.data(), values.data());
    // One allocation for each of the two plans, and one for the work array of the long transform,
    // which was not passed in. Only the second plan is still alive at the end.
    EXPECT_EQ(counting.allocations, 3u);
    EXPECT_EQ(counting.liveCount(), 1u);
}

} // namespace
