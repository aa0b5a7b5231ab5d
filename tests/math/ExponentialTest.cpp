/*
 * Compares the vectorised exponential with the standard library, and pins down its results at
 * zero, for NaN and beyond the range of a float.
 */
#include "math/Exponential.h"

#include <gtest/gtest.h>

#include <limits>

namespace qeva::math {
namespace {

TEST(Exponential, FollowsTheLibraryInDoublePrecisionOverItsWholeRange) {
    for (float x = -87.0f; x < 87.0f; x += 0.003f) {
        // The scaled lanes cover small powers closely, down to about 1e-8, where the result is
        // nearly 1.
        const Vector4 powers(x, x + 1.0f, x * 0.01f, x * 1e-5f);
        const Vector4 result = exponential(powers);
        for (size_t lane = 0; lane < 4; ++lane)
            ASSERT_NEAR(result[lane] / std::exp(double(powers[lane])), 1.0, 3e-7) << powers[lane];
    }
}

TEST(Exponential, IsExactAtZeroAndFiniteFarFromIt) {
    const float infinity = std::numeric_limits<float>::infinity();
    const float powers[] = {0.0f, -0.0f, -88.0f, -1e10f, -infinity, NAN, 100.0f, infinity};
    SIMDArray<float, 8> x;
    for (size_t i = 0; i < 8; ++i) x[i] = powers[i];

    const SIMDArray<float, 8> result = exponential(x);
    // From -88 down the result is exactly 0 and not a denormal number, and NaN gives 0 as well.
    for (size_t i = 0; i < 6; ++i) EXPECT_EQ(result[i], i < 2 ? 1.0f : 0.0f) << powers[i];
    // This is e^88, still finite: larger powers stop there instead of becoming infinite.
    for (size_t i = 6; i < 8; ++i) EXPECT_NEAR(result[i], 1.65163625e38f, 1e32f) << powers[i];
}

} // namespace
} // namespace qeva::math
