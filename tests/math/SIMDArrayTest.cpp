/*
 * Checks the size and layout of the lane arrays, their arithmetic lane by lane, and the minimum,
 * maximum and direction products of four-lane vectors.
 */
#include "math/SIMDArray.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

using qeva::math::SIMDArray;
using qeva::math::Vector4;

namespace {

// Nine floats are padded to twelve, whole 16-byte vectors. Arrays of arrays get no such padding:
// nine elements of 16 bytes take 144.
static_assert(sizeof(SIMDArray<float, 9>) == 48 && alignof(SIMDArray<float, 9>) == 16);
static_assert(sizeof(SIMDArray<SIMDArray<float, 4>, 9>) == 144);
static_assert(sizeof(SIMDArray<SIMDArray<float, 12>, 36>) == 36 * 48);

TEST(SIMDArray, WorksLaneByLane) {
    SIMDArray<float, 12> a, b(3.0f);
    for (size_t i = 0; i < 12; ++i) a[i] = float(i + 1);
    const SIMDArray<float, 12> c = (a * b - 1.0f) / 2.0f + -a;
    const SIMDArray<float, 12> estimate = reciprocal(a) - reciprocalSqrt(a);
    for (size_t i = 0; i < 12; ++i) {
        const float x = float(i + 1);
        EXPECT_EQ(c[i], (x * 3.0f - 1.0f) / 2.0f - x);
        EXPECT_NEAR(estimate[i], 1 / x - 1 / std::sqrt(x), 1e-6);
    }
}

TEST(SIMDScalar, MinimumAndMaximumKeepTheRunningBoundBesideNaN) {
    const Vector4 bad(std::numeric_limits<float>::quiet_NaN());
    // The order of arguments matters: the value that may be NaN comes first, the running bound
    // second.
    EXPECT_EQ(min(bad, Vector4(2.0f)).x(), 2.0f);
    EXPECT_EQ(max(bad, Vector4(2.0f)).x(), 2.0f);
}

TEST(SIMDScalar, ProductsOfDirections) {
    // The fourth lane holds 9 to show that it stays out: 4 + 10 + 18 = 32, where counting it would
    // add 81.
    const Vector4 x(1, 0, 0, 9), y(0, 1, 0, 9), a(1, 2, 3, 9), b(4, 5, 6, 9);
    EXPECT_EQ(dot3(a, b), 32.0f);
    EXPECT_EQ(cross(x, y).z(), 1.0f);
    const Vector4 c = cross(a, b);
    EXPECT_EQ(c.x(), -3.0f);
    EXPECT_EQ(c.y(), 6.0f);
    EXPECT_EQ(c.z(), -3.0f);
}

} // namespace
