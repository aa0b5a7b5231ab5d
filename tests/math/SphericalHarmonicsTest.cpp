/*
 * Checks the real spherical harmonics against their mathematical definition, known values and each
 * other. Channel l · (l + 1) + m holds order l and degree m, so orders up to L fill (L + 1)²
 * channels without gaps. The evaluated channels then serve as the reference for dot, which sums
 * coefficients against them in each band, and for accumulate, which adds a scaled copy to a field.
 * Comparisons with the definition allow a tolerance, while those between the code's own paths
 * demand equal bits and so depend on the order of additions.
 */
#include "math/SphericalHarmonics.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>
#include <utility>
#include <vector>

using namespace qeva::math;

namespace {

constexpr float nan = std::numeric_limits<float>::quiet_NaN();

struct Direction {
    float x, y, z;
};

// The seed is fixed, so every call yields the same sequence. Scaled normal draws cover the sphere
// evenly.
std::vector<Direction> randomDirections(size_t count) {
    std::mt19937 random(1);
    std::normal_distribution<float> normal;
    std::vector<Direction> directions(count);
    for (auto& [x, y, z] : directions) {
        x = normal(random), y = normal(random), z = normal(random);
        const float length = std::sqrt(x * x + y * y + z * z);
        x /= length, y /= length, z /= length;
    }
    return directions;
}

/// The definition, with the standard library's normalised Legendre functions.
double definition(int l, int m, Direction d) {
    // Taking the angle from both hypot and z keeps it accurate near the poles, where z alone
    // hardly changes. The library's Legendre functions already include the normalisation and the
    // Condon–Shortley phase.
    const long double theta = std::atan2(std::hypot((long double)d.x, (long double)d.y), d.z);
    const long double azimuth = std::atan2((long double)d.y, (long double)d.x);
    const long double legendre = std::sph_legendre(unsigned(l), unsigned(std::abs(m)), theta);
    if (m == 0) return legendre;
    const long double angle = std::abs(m) * azimuth;
    // The factor √2 makes up for splitting a complex pair into a cosine for positive m and a sine
    // for negative m.
    return std::numbers::sqrt2_v<long double> * legendre *
           (m > 0 ? std::cos(angle) : std::sin(angle));
}

TEST(SphericalHarmonics, FollowTheirDefinitionAtEveryOrder) {
    std::vector<Direction> directions = randomDirections(30);
    // The poles, where the azimuth is undefined, and two directions on the equator.
    directions.insert(directions.end(), {{0, 0, 1}, {0, 0, -1}, {1, 0, 0}, {0, -1, 0}});
    // So close to the pole that the squared length still rounds to 1 in float, yet x and y are not
    // zero.
    directions.push_back({1e-4f, 1e-4f, 1});
    for (const Direction d : directions) {
        float harmonics[51 * 51];
        SH::cartesian(50, d.x, d.y, d.z, harmonics);
        for (int l = 0; l <= 50; ++l)
            for (int m = -l; m <= l; ++m)
                ASSERT_NEAR(harmonics[l * (l + 1) + m], definition(l, m, d), 1e-5)
                    << l << ' ' << m << ' ' << d.x << ' ' << d.y << ' ' << d.z;
    }
}

TEST(SphericalHarmonics, RunTimeOrdersAgreeAndStayInTheirArray) {
    float all[24 * 24], some[24 * 24];
    SH::cartesian(22, 0.36f, 0.48f, 0.8f, all);
    // Order −1 has no channels, so nothing at all may be written. The largest order fills 23² =
    // 529 of the 576 elements and still leaves some to watch.
    for (int order = -1; order <= 22; ++order) {
        const int count = (order + 1) * (order + 1);
        std::fill(std::begin(some), std::end(some), 7.0f);
        SH::cartesian(order, 0.36f, 0.48f, 0.8f, some);
        EXPECT_TRUE(std::equal(some, some + count, all)) << order;
        EXPECT_EQ(std::count(some + count, std::end(some), 7.0f), 24 * 24 - count) << order;
    }
    // Index 5 is l = 2, m = −1: −√(15 / 4π) · y · z = −1.09255 · 0.48 · 0.8 ≈ −0.41954.
    EXPECT_NEAR(all[5], -0.419539, 1e-6);
    EXPECT_NEAR(all[20], -0.197184, 1e-6);
    EXPECT_NEAR(all[25], 0.050893, 1e-6);
    EXPECT_NEAR(all[30], -0.373792, 1e-6);
}

TEST(SphericalHarmonics, SingleOnesStayFiniteAndExactAtHighOrders) {
    const float theta = std::acos(0.48f), phi = std::atan2(0.64f, 0.6f);
    EXPECT_NEAR(SH::Y(20, 14, theta, phi), -0.160505, 2e-6);
    EXPECT_NEAR(SH::Y(20, 20, theta, phi), -0.052683, 2e-6);
    EXPECT_NEAR(SH::Y(33, 0, theta, phi), -0.297439, 2e-6);
    // No harmonic has |m| above l; such a request yields zero.
    EXPECT_EQ(SH::Y(2, -3, theta, phi), 0);

    // Just beyond the pole, as a fast normalisation leaves it.
    float harmonics[51 * 51];
    // With z above 1, 1 − z² is negative and its root would be NaN. The range begins at order 10,
    // whose first channel is 10² = 100, and so does the check.
    SH::evaluateOrderRange(10, 50, 0, 0, 1.0000001f, harmonics);
    for (int k = 100; k < 51 * 51; ++k) ASSERT_TRUE(std::isfinite(harmonics[k])) << k;
}

template <typename Bands>
class PerBandHarmonics : public testing::Test {};
using BandCounts = testing::Types<SIMDArray<float, 4>, SIMDArray<float, 8>, SIMDArray<float, 12>>;
TYPED_TEST_SUITE(PerBandHarmonics, BandCounts);

/// Sums of the same terms in the same order, to the last bit: polar channels first, then for each m
/// its orders, cosine before sine.
TYPED_TEST(PerBandHarmonics, DotSumsEachBandInAFixedOrder) {
    constexpr size_t bands = TypeParam::size();
    std::mt19937 random(2);
    std::normal_distribution<float> normal;
    for (const Direction d : randomDirections(50)) {
        TypeParam coefficients[169];
        // The exponential spreads the magnitudes widely, so that adding the terms in another order
        // is likely to change the last bits and be noticed.
        for (TypeParam& c : coefficients)
            for (size_t b = 0; b < bands; ++b) c[b] = normal(random) * std::exp(3 * normal(random));
        float harmonics[169];
        SH::cartesian(12, d.x, d.y, d.z, harmonics);

        for (int order = 0; order <= 9; ++order) {
            // For order 2 the list is 0, 2, 6, then 3, 1, 7, 5 for m = 1, then 8, 4 for m = 2.
            std::vector<int> channels;
            for (int m = 0; m <= order; ++m)
                for (int l = m; l <= order; ++l) {
                    channels.push_back(l * (l + 1) + m);
                    if (m) channels.push_back(l * (l + 1) - m);
                }
            // A NaN in the first coefficient past the order would spoil the sum if it were read.
            // The real value is put back before the next order needs it.
            const TypeParam beyond = std::exchange(coefficients[(order + 1) * (order + 1)], nan);
            const TypeParam sum = SH::dot(order, d.x, d.y, d.z, coefficients);
            coefficients[(order + 1) * (order + 1)] = beyond;
            for (size_t b = 0; b < bands; ++b) {
                float expected = coefficients[0][b] * harmonics[0];
                for (size_t i = 1; i < channels.size(); ++i)
                    expected += harmonics[channels[i]] * coefficients[channels[i]][b];
                ASSERT_EQ(sum[b], expected) << "order " << order << ", band " << b;
            }
        }

        // Beyond order 9 the sum goes on channel by channel.
        TypeParam expected = SH::dot(9, d.x, d.y, d.z, coefficients);
        // Channel 100 is the first of order 10 and 168 the last of order 12.
        for (int k = 100; k < 169; ++k) expected += harmonics[k] * coefficients[k];
        const TypeParam sum = SH::dot(12, d.x, d.y, d.z, coefficients);
        for (size_t b = 0; b < bands; ++b) ASSERT_EQ(sum[b], expected[b]) << "band " << b;
    }
}

TYPED_TEST(PerBandHarmonics, EvaluateAndAccumulateReachEveryBand) {
    constexpr size_t bands = TypeParam::size();
    float harmonics[36];
    SHOrder<float, float, 5>::evaluate(0.36f, 0.48f, 0.8f, harmonics);
    // The element past the 36 channels of order 5 is there to show that neither call writes to it.
    TypeParam value, field[37];
    for (size_t b = 0; b < bands; ++b) value[b] = 0.3f * float(b);
    SHOrder<float, TypeParam, 5>::evaluate(0.36f, 0.48f, 0.8f, field);
    SHOrder<float, TypeParam, 5>::accumulate(0.36f, 0.48f, 0.8f, value, field);
    for (size_t b = 0; b < bands; ++b) {
        // evaluate sets the same harmonic in every band, and accumulate adds it again times the
        // band's own value. Band 0 has the value 0 and so keeps the harmonic alone.
        for (size_t k = 0; k < 36; ++k)
            EXPECT_EQ(field[k][b], harmonics[k] + harmonics[k] * value[b]) << k << ' ' << b;
        EXPECT_EQ(field[36][b], 0) << b;
    }
}

} // namespace
