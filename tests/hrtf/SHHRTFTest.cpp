/*
 * Checks how SHHRTF turns a set of harmonics into planes of spectra, one plane for each harmonic
 * with the channels one after the other inside it. initializeBroadband scales the set's spectra,
 * initializeMultiband multiplies them by a spectrum for each band, and rotate writes the planes
 * for a turned head into another object. What is heard from a direction is the sum of the planes
 * weighted by the harmonics there, which is how the test of rotation compares two objects.
 */
#include "hrtf/SHHRTF.h"

#include "hrtf/HarmonicSets.h"
#include "math/SIMDArray.h"

using namespace qeva;

namespace {

constexpr float sampleRate = 48000.0f;

/// Float `index` of a plane, as the HRTF hears it from a direction.
float atDirection(const SHHRTF& hrtf, size_t index, const HRTF::Direction& d) {
    // Room for (5 + 1)² = 36 harmonics, as many as the highest order has. A higher maxOrder needs
    // a larger array.
    float harmonics[36], sum = 0.0f;
    SH::cartesian(int(hrtf.order()), d[0], d[1], d[2], harmonics);
    for (size_t j = 0; j < (hrtf.order() + 1) * (hrtf.order() + 1); ++j)
        sum += harmonics[j] * hrtf.coefficients()[j * hrtf.planeSize() + index];
    return sum;
}

TEST(SHHRTF, HasTheOrderAskedForUpToFive) {
    const HRTF set = randomHarmonicSet(3, HRTF::Domain::Spectrum);
    // The set has order 3. A request for 5 is still granted, with zeros from coefficient 16 on,
    // and 7 is cut to 5.
    const struct { size_t asked, order; } cases[] = {{0, 0}, {2, 2}, {3, 3}, {5, 5}, {7, 5}};
    for (const auto& c : cases) {
        SHHRTF hrtf;
        ASSERT_TRUE(hrtf.initializeBroadband(set, 32, sampleRate, c.asked));
        EXPECT_EQ(hrtf.order(), c.order);
        EXPECT_EQ(hrtf.channelCount(), 2u);
        EXPECT_EQ(hrtf.length(), 32u);
        ASSERT_EQ(hrtf.planeSize(), 64u);
        for (size_t j = 0; j < (c.order + 1) * (c.order + 1); ++j) {
            for (const size_t k : {0, 1, 31}) {
                // A plane has 2 channels of 32 values, so channel 1 begins at 32. The values are
                // divided by the length, which is exact for a power of two and allows EXPECT_EQ.
                const float value = j < 16 ? set.shell(0).filter(1, j)[k] / 32.0f : 0.0f;
                EXPECT_EQ(hrtf.coefficients()[j * 64 + 32 + k], value) << j;
            }
        }
    }
}

TEST(SHHRTF, SplitsSpectraIntoBands) {
    const HRTF set = randomHarmonicSet(1, HRTF::Domain::Spectrum);
    using Bands = math::SIMDArray<float, 8>;
    Bands spectra[16][2];
    for (size_t k = 0; k < 16; ++k) {
        for (size_t b = 0; b < 8; ++b) {
            // Bin k of band b is k + bi, so swapped bins, bands or parts would show.
            spectra[k][0][b] = float(k);
            spectra[k][1][b] = float(b);
        }
    }
    SHHRTF hrtf;
    ASSERT_TRUE(hrtf.initializeMultiband(set, 32, sampleRate, 2, 5, spectra));
    EXPECT_EQ(hrtf.order(), 2u);
    EXPECT_EQ(hrtf.length(), 32u);
    // The 5 bands asked for are rounded up to 8, a full SIMD value.
    EXPECT_EQ(hrtf.bandCount(), 8u);
    ASSERT_EQ(hrtf.planeSize(), 2u * 16 * 2 * 8);
    for (const size_t j : {0, 3, 4}) {
        for (const size_t k : {0, 1, 15}) {
            // A bin has 8 real parts, one for each band, and then 8 imaginary ones. For harmonic 3
            // and bin 15 of channel 1 the offset is (7 × 16 + 15) × 16 = 2032.
            const float* bin = hrtf.coefficients() + ((j * 2 + 1) * 16 + k) * 16;
            // Harmonic 4 is beyond the set's order 1. The index stops at 3 to keep the pointer
            // valid, and zeros are expected there.
            const float* filter = set.shell(0).filter(1, std::min(j, size_t(3))) + 2 * k;
            for (const size_t b : {0, 7}) {
                // The complex product of filter and band, here without the division by the length.
                float real = filter[0] * float(k) - filter[1] * float(b);
                float imaginary = filter[0] * float(b) + filter[1] * float(k);
                // Bin 0 holds two real numbers. That of 0 Hz stays silent.
                if (k == 0) real = 0.0f, imaginary = filter[1] * float(b);
                EXPECT_FLOAT_EQ(bin[b], j < 4 ? real : 0.0f);
                EXPECT_FLOAT_EQ(bin[8 + b], j < 4 ? imaginary : 0.0f);
            }
        }
    }
}

TEST(SHHRTF, TurnsWithTheHead) {
    // Turned 90° to the left, then looking up 30°.
    constexpr float c = 0.8660254f, s = 0.5f;
    // Each row is one of the head's axes in the world. The head looks along its own −z, which is
    // (−0.866, 0.5, 0).
    const math::AffineTransform::Basis axes = {{0, 0, -1}, {s, c, 0}, {c, -s, 0}};
    math::SIMDArray<float, 4> spectra[32];
    std::fill_n(spectra, 32, 1.0f);
    SHHRTF hrtf, turned;
    for (const bool bands : {false, true}) {
        for (size_t order = 0; order <= SHHRTF::maxOrder; ++order) {
            const HRTF set = randomHarmonicSet(order, HRTF::Domain::Spectrum);
            ASSERT_TRUE(bands ? hrtf.initializeMultiband(set, 32, sampleRate, order, 4, spectra)
                              : hrtf.initializeBroadband(set, 32, sampleRate, order));
            hrtf.rotate(axes, turned);
            ASSERT_EQ(turned.planeSize(), hrtf.planeSize());
            for (const HRTF::Direction& d : evenDirections(2)) {
                const math::Vector4 v = {d[0], d[1], d[2]};
                // The direction in the head's own axes. The turned planes must give for d what the
                // original ones give for this.
                const HRTF::Direction seen = {dot3(axes.x, v), dot3(axes.y, v), dot3(axes.z, v)};
                for (const size_t index : {size_t(0), size_t(37), hrtf.planeSize() - 1})
                    EXPECT_NEAR(atDirection(turned, index, d), atDirection(hrtf, index, seen), 1e-4)
                        << order;
            }
        }
    }
}

TEST(SHHRTF, StaysAsItWasWhenASetIsRefused) {
    const HRTF set = randomHarmonicSet(1, HRTF::Domain::Spectrum);
    HRTF withoutSamples = set;
    // Leaves a shell that has a radius but no harmonics.
    withoutSamples.setShellSampleCount(0, 0);
    SHHRTF hrtf;
    ASSERT_TRUE(hrtf.initializeBroadband(set, 32, sampleRate, 1));
    // The refused calls all ask for order 2, so an order of 1 afterwards shows that none of them
    // took effect.
    EXPECT_FALSE(hrtf.initializeBroadband(HRTF(), 32, sampleRate, 2));
    EXPECT_FALSE(hrtf.initializeBroadband(set, 0, sampleRate, 2));
    EXPECT_FALSE(hrtf.initializeBroadband(set, 32, 0.0f, 2));
    EXPECT_FALSE(hrtf.initializeBroadband(withoutSamples, 32, sampleRate, 2));
    EXPECT_FALSE(hrtf.initializeMultiband(set, 32, sampleRate, 2, 13, nullptr));
    EXPECT_EQ(hrtf.order(), 1u);
    EXPECT_EQ(hrtf.coefficients()[5], set.shell(0).filter(0, 0)[5] / 32.0f);
}

} // namespace
