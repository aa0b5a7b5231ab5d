/*
 * Checks the delays that getITD derives from a spherical head, and the conversions between places,
 * angles and directions. Bad input, such as NaN, a zero vector or a negative radius, has to give a
 * usable number instead of spreading.
 */
#include "QEVAudio/hrtf/HeadModel.h"

#include <gtest/gtest.h>

#include <limits>

#include "QEVAudio/signal/Direction.h"

namespace QevHQ {
namespace {

constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

// Half the spread halves each ear's distance from the middle: 17.15 + 17.15 / 2 rounds to 26 and
// 17.15 - 10.92 / 2 to 12. Without a head there is no delay, and a huge one stops at 128 samples.
TEST(HeadModel, DelaysTheEarBehindTheHead) {
    // At 48 kHz, sound passes a radius of 0.078 m in 10.92 samples. The delays are π/2 radii for
    // both ears, π for the far ear and π/2 − 1 for the near one.
    const struct {
        const char* source;
        QEV::Vector3<float> direction;
        float radius;
        float scale;
        int left, right;
    } cases[] = {
        {"front", {0, 0, 5}, 0.078f, 1, 17, 17},
        {"above, near", {0, 0.1f, 0}, 0.078f, 1, 17, 17},
        {"right", {5, 0, 0}, 0.078f, 1, 34, 6},
        {"left", {-0.2f, 0, 0}, 0.078f, 1, 6, 34},
        {"right, half spread", {5, 0, 0}, 0.078f, 0.5f, 26, 12},
        {"at the centre", {0, 0, 0}, 0.078f, 1, 17, 17},
        {"nowhere", {kNaN, 0, 0}, 0.078f, 1, 17, 17},
        {"no head", {5, 0, 0}, 0, 1, 0, 0},
        {"negative head", {5, 0, 0}, -1, 1, 0, 0},
        {"a giant's head", {5, 0, 0}, 1e30f, 1, 128, 128},
    };
    for (const auto& c : cases) {
        int delays[2];
        getITD(c.direction, {c.radius}, 48000, c.scale, delays);
        EXPECT_EQ(delays[0], c.left) << c.source;
        EXPECT_EQ(delays[1], c.right) << c.source;
    }
}

TEST(Direction, AnglesOfAPlace) {
    const auto [distance, azimuth, elevation] = vectorToDistanceAndAngles({-2, 2, 0});
    EXPECT_FLOAT_EQ(distance, std::sqrt(8.0f));
    EXPECT_FLOAT_EQ(azimuth, -90);
    EXPECT_FLOAT_EQ(elevation, 45);
    // The way back from the angles has to end at the same place.
    const QEV::Vector3<float> back = directionOf(azimuth, elevation) * distance;
    EXPECT_NEAR((back - QEV::Vector3<float>{-2, 2, 0}).length(), 0, 1e-5);

    // At 0.009 m to the right, the distance is kept but the azimuth is 0 rather than 90: so near
    // the centre there is no direction.
    for (const float x : {kNaN, 0.0f, 0.009f}) {
        const auto place = vectorToDistanceAndAngles({x, 0, 0});
        EXPECT_EQ(place.azimuth, 0) << x;
        EXPECT_EQ(place.distance, x > 0 ? x : 0) << x;
    }
}

TEST(Direction, AngleBetweenVectors) {
    EXPECT_FLOAT_EQ(calculateAngle({0, 0, 3}, {0, 2, 2}), 45);
    // Rounding takes these two beyond a cosine of ±1.
    const QEV::Vector3<float> v{0.1f, 0.2f, 0.7f};
    // The arc cosine of a value beyond ±1 is NaN. Near ±1 it is also steep, so tiny rounding
    // errors grow to hundredths of a degree.
    EXPECT_NEAR(calculateAngle(v, v * 3), 0, 0.05);
    EXPECT_NEAR(calculateAngle(v, v * -3), 180, 0.05);
    EXPECT_EQ(calculateAngle(v, {}), 0);
    EXPECT_EQ(calculateAngle(v, {kNaN, 0, 1}), 0);
}

} // namespace
} // namespace QevHQ
