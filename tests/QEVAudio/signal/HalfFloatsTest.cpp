/*
 * Checks the conversion between 16-bit and 32-bit floats in both directions. Every normal half has
 * to survive the way there and back, while numbers that no half can hold are cut towards zero or
 * become infinite. Gains and blends are applied while converting to floats.
 */
#include "QEVAudio/signal/HalfFloats.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <vector>

namespace QevHQ {
namespace {

TEST(HalfFloats, EveryNormalNumberSurvives) {
    std::vector<uint16_t> halfs;
    for (int bits = 0; bits <= 0xFFFF; ++bits) {
        const int exponent = bits >> 10 & 31;
        // Exponent 0 marks zeros and subnormal numbers, 31 infinities and NaNs. That leaves 2
        // signs × 30 exponents × 1024 fractions = 61440.
        if (exponent != 0 && exponent != 31) halfs.push_back(uint16_t(bits));
    }
    const int n = int(halfs.size());
    ASSERT_EQ(n, 61440);
    std::vector<float> floats(n);
    std::vector<uint16_t> back(n);
    Dsp::convertHalfsToFloatsIEEE(halfs.data(), floats.data(), n);
    EXPECT_EQ(floats.front(), std::exp2(-14.0f));
    EXPECT_EQ(floats.back(), -65504.0f);
    Dsp::convertFloatsToHalfsIEEE(floats.data(), back.data(), n);
    EXPECT_EQ(back, halfs);
}

TEST(HalfFloats, CutsOffWhatAHalfCannotHold) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    // The next half above 1 is 1.00098, and 1.0009 still falls back to 1. Likewise 65520 stays at
    // 65504, the largest half, and only 65536 becomes infinite. The smallest subnormal is 2⁻²⁴, so
    // 1e-8 vanishes.
    const struct {
        float number;
        int half;
    } cases[] = {{0.0f, 0},          {-0.0f, 0x8000},    {1.0009f, 0x3C00},  {65520.0f, 0x7BFF},
                 {65536.0f, 0x7C00}, {-1e30f, 0xFC00},   {infinity, 0x7C00}, {1e-8f, 0},
                 {0x1p-24f, 1},      {0x1.8p-15f, 0x300}};
    for (const auto& [number, expected] : cases) {
        uint16_t half;
        Dsp::convertFloatsToHalfsIEEE(&number, &half, 1);
        EXPECT_EQ(half, expected) << number;
    }
}

TEST(HalfFloats, BlendsTwoSignals) {
    const std::vector<uint16_t> a(11, 0x3C00), b(11, 0xC000); // 1 and −2
    std::vector<float> out(11);
    Dsp::convertHalfsToFloatsIEEEandBlend(a.data(), b.data(), out.data(), 11, 3.0f, 0.5f);
    EXPECT_EQ(out, std::vector<float>(11, 2.0f));
    Dsp::convertHalfsToFloatsIEEE(b.data(), out.data(), 11, 0.25f);
    EXPECT_EQ(out, std::vector<float>(11, -0.5f));
}

} // namespace
} // namespace QevHQ
