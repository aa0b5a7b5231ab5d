/*
 * Checks the sample loops in Dsp: gains and ramps, peaks, interleaving, mixing into ambisonics,
 * matrix products. The inputs are mostly small whole numbers, which floats hold exactly, so many
 * results can be compared for equality. Since the loops may treat whole vectors and the remaining
 * samples differently, the tests look at every sample. Functions that mix must add to what the
 * output holds, while the others overwrite it, which is why outputs often start with a value of
 * their own.
 */
#include "QEVAudio/signal/Dsp.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <limits>
#include <numeric>
#include <vector>

namespace QevHQ {
namespace {

using testing::Each;
using testing::ElementsAre;

using Signal = std::vector<float>;

/// Lengths and offsets that leave a rest after whole SIMD vectors.
constexpr int kLength = 23;

/// 1, 2, 3 ...
Signal counting(int n, float first = 1.0f) {
    Signal signal(n);
    std::iota(signal.begin(), signal.end(), first);
    return signal;
}

// Sample i gets the gain 1 − i ÷ 23, so the last one still has 1 ÷ 23. The next block can then
// begin at the end gain without repeating it.
TEST(Dsp, RampsStartAtTheirGainAndStopOneStepShortOfTheEnd) {
    const Signal in(kLength, 2.0f);
    Signal written(kLength, 100.0f);
    Signal mixed(kLength, 100.0f);
    Dsp::rampMono(in.data(), written.data(), kLength, 1.0f, -1.0f / kLength);
    Dsp::mixRampMono(in.data(), mixed.data(), kLength, 1.0f, -1.0f / kLength);
    for (int i = 0; i < kLength; ++i) {
        EXPECT_NEAR(written[i], 2.0f * float(kLength - i) / kLength, 1e-6) << i;
        EXPECT_NEAR(mixed[i], 100.0f + written[i], 1e-5) << i;
    }
}

TEST(Dsp, GainsWorkInPlace) {
    Signal signal = counting(kLength);
    Dsp::rampMono(signal.data(), signal.data(), kLength, 0.0f, 1.0f);
    Dsp::ampMono(signal.data(), signal.data(), kLength, 2.0f);
    Dsp::blendMono(signal.data(), signal.data(), signal.data(), kLength, 3.0f, -2.0f);
    // Sample i starts as i + 1. The ramp multiplies it by i, the gain by 2, and the blend of 3 and
    // −2 leaves it as it is, so sample 2 goes 3, 6, 12, 12.
    for (int i = 0; i < kLength; ++i) EXPECT_EQ(signal[i], 2.0f * i * (i + 1)) << i;
}

// NaN times 0 is still NaN, so a gain of zero has to skip the mixing rather than multiply. A ramp
// counts as silent when both its start and its step are zero.
TEST(Dsp, MixingWithGainZeroIgnoresBrokenInput) {
    const Signal in(kLength, std::numeric_limits<float>::quiet_NaN());
    Signal out(kLength, 1.0f);
    Dsp::mixMono(in.data(), out.data(), kLength, 0.0f);
    Dsp::mixRampMono(in.data(), out.data(), kLength, 0.0f, 0.0f);
    EXPECT_THAT(out, Each(1.0f));
}

TEST(Dsp, PeakIsTheLargestMagnitudeWhereverItStands) {
    EXPECT_EQ(Dsp::getPeakLevelMono(nullptr, 0), 0.0f);
    // The peak moves through every position, so neither the whole vectors nor the rest can be
    // overlooked. Being negative, it also shows that magnitudes are compared.
    for (int i = 0; i < kLength; ++i) {
        Signal signal(kLength, 0.5f);
        signal[i] = -3.0f;
        EXPECT_EQ(Dsp::getPeakLevelMono(signal.data(), kLength), 3.0f) << i;
    }
}

TEST(Dsp, LayoutsOfTwoAndFourChannels) {
    const Signal a = counting(kLength, 100), b = counting(kLength, 200), c = counting(kLength, 300),
                 d = counting(kLength, 400);
    Signal two(2 * kLength), four(4 * kLength);
    Dsp::interleave2x32(a.data(), b.data(), two.data(), kLength);
    Dsp::interleave4x32(a.data(), b.data(), c.data(), d.data(), four.data(), kLength);
    for (int i = 0; i < kLength; ++i) {
        EXPECT_EQ(two[2 * i], a[i]);
        EXPECT_EQ(two[2 * i + 1], b[i]);
        EXPECT_THAT(std::vector(&four[4 * i], &four[4 * i] + 4),
                    ElementsAre(a[i], b[i], c[i], d[i]));
    }

    std::array<Signal, 4> back;
    back.fill(Signal(kLength));
    Dsp::deinterleave2x32(two.data(), back[0].data(), back[1].data(), kLength);
    // The two signals that weren't passed have to be still zero, which would reveal writing past
    // the end of the second.
    EXPECT_THAT(back, ElementsAre(a, b, Signal(kLength), Signal(kLength)));
    Dsp::deinterleave4x32(four.data(), back[0].data(), back[1].data(), back[2].data(),
                          back[3].data(), kLength);
    EXPECT_THAT(back, ElementsAre(a, b, c, d));

    // Mixed into themselves, signals double.
    Dsp::mixDeinterleave4xf32(four.data(), back[0].data(), back[1].data(), back[2].data(),
                              back[3].data(), kLength);
    Dsp::mixInterleave2xf32(a.data(), b.data(), two.data(), kLength);
    for (int i = 0; i < kLength; ++i) {
        EXPECT_EQ(back[0][i], 2 * a[i]);
        EXPECT_EQ(back[3][i], 2 * d[i]);
        EXPECT_EQ(two[2 * i + 1], 2 * b[i]);
    }
}

// Four gains spread each mono sample over one frame of four interleaved channels, added to the 10
// already there. The fade follows the ramps' rule and stops one step short of its target.
TEST(Dsp, MonoIntoAmbisonics) {
    const int n = 6;
    const float from[4] = {1.0f, 0.0f, -1.0f, 4.0f};
    const float to[4] = {1.0f, 6.0f, 2.0f, -2.0f};
    const Signal in(n, 2.0f);
    Signal constant(4 * n, 10.0f), fading(4 * n, 10.0f);
    Dsp::monoToAmbisonicMixInterleaved(in.data(), constant.data(), n, from);
    Dsp::monoToAmbisonicMixFadeInterleaved(in.data(), fading.data(), n, from, to);
    for (int i = 0; i < n; ++i) {
        const auto frame = [i](const Signal& field) {
            return std::vector(&field[4 * i], &field[4 * i] + 4);
        };
        EXPECT_THAT(frame(constant), ElementsAre(12, 10, 8, 18)) << i;
        // Over 6 frames the gains move by 0, 1, 0.5 and −1 per frame. The third channel thus holds
        // 10 + 2 × (−1 + 0.5 i) = 8 + i.
        EXPECT_THAT(frame(fading), ElementsAre(12, 10 + 2 * i, 8 + i, 18 - 2 * i)) << i;
    }
}

TEST(Dsp, MatricesMultiplyRowsByColumns) {
    const Signal a = counting(16);
    Signal swap(16), product(16);
    swap[1] = swap[4] = swap[10] = swap[15] = 1.0f; // exchanges the first two columns
    // With the factors exchanged, or with columns stored first, the first two rows would change
    // places instead and the product would begin with 5.
    Dsp::matrixMultiply4x4(a.data(), swap.data(), product.data());
    EXPECT_THAT(product, ElementsAre(2, 1, 3, 4, 6, 5, 7, 8, 10, 9, 11, 12, 14, 13, 15, 16));
}

} // namespace
} // namespace QevHQ
