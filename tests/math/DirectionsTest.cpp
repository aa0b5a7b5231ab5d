/*
 * Checks the fast sine and cosine against the standard library, and random directions for evenness
 * and for the frames built around them.
 */
#include "math/Directions.h"

#include <gtest/gtest.h>

namespace qeva::math {
namespace {

TEST(Directions, PolynomialsFollowTheSineAndCosineAroundTheCircle) {
    for (int step = 0; step <= 10000; ++step) {
        const float angle = 2.0f * std::numbers::pi_v<float> * float(step) / 10000.0f;
        const auto [sine, cosine] = fastSineAndCosine(angle);
        ASSERT_NEAR(sine, std::sin(angle), 4e-6f) << angle;
        ASSERT_NEAR(cosine, std::cos(angle), 4e-6f) << angle;
    }
}

TEST(Directions, AreEvenAndHaveRightHandedFrames) {
    constexpr int draws = 20000;
    // A fixed seed makes each run draw the same directions, so the statistical bounds below cannot
    // fail by chance.
    RandomFloats random(1);
    Vector4 mean, meanSquare;
    for (int i = 0; i < draws; ++i) {
        const Vector4 direction = uniformDirection(random);
        mean += direction / float(draws);
        meanSquare += direction * direction / float(draws);

        const auto frame = frameAround(direction);
        ASSERT_NEAR(length(frame.x), 1.0f, 1e-5f);
        ASSERT_NEAR(length(frame.y), 1.0f, 1e-5f);
        // Together with the unit lengths this also proves the axes perpendicular, as the cross
        // product would otherwise be shorter than 1.
        ASSERT_NEAR(distance(cross(frame.x, frame.y), direction), 0.0f, 1e-5f);
    }
    // For the mean, 4 * √(1/3 / 20000) = 0.0163.
    for (size_t axis = 0; axis < 3; ++axis) { // both within four standard errors
        EXPECT_NEAR(mean[axis], 0.0f, 0.016f);
        EXPECT_NEAR(meanSquare[axis], 1.0f / 3.0f, 0.009f);
    }
}

} // namespace
} // namespace qeva::math
