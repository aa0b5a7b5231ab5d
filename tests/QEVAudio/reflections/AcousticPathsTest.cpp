/*
 * Places a source and a listener in a box-shaped room and checks the 24 paths that findReflections
 * returns: image positions, gains and delays. The fixture removes everything that would blur the
 * gains, so a path's gain tells how many walls it met. Paths that don't exist stay in the array
 * with a gain of 0, and so an index always means the same walls.
 */
#include "QEVAudio/reflections/AcousticPaths.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace QevHQ {
namespace {

using Vector = QEV::Vector3<float>;

/// A listener in a room of 8 × 3 × 5 m whose walls return a quarter, and a source that doesn't fade
/// with distance.
class AcousticPathsTest : public testing::Test {
protected:
    // Reflectance of 1 in each band adds no colour, and nothing fades before 999 m.
    AcousticPathsTest() {
        for (Room::Bands& bands : context.room.bandReflectance) bands.fill(1.0f);
        context.reflectionJitter = false;
        config.attenuation.rangeMin = 999.0f;
        config.attenuation.rangeMax = 1000.0f;
    }

    static int countOf(const AcousticPaths& paths, float gain) {
        // Gains tell the kinds of path apart: about -0.0796 for one wall, 0.0063 for two and 0 for
        // none.
        return int(std::count_if(paths.begin(), paths.end(), [&](const auto& path) {
            return std::fabs(path.gain - gain) < 1e-6f;
        }));
    }

    // Declared before config, which is built from it. Tests change the context afterwards and the
    // config sees it.
    HRTFContext context;
    ReflectionConfig config{context};

    // Every wall flips the sign, so two walls give a positive gain.
    static constexpr float kOneWall = -0.25f / 3.14159265f;
    static constexpr float kTwoWalls = kOneWall * kOneWall;
};

TEST_F(AcousticPathsTest, GoByWayOfOneOrTwoWalls) {
    const Vector source{1, 0.5f, 2};
    const AcousticPaths paths = findReflections(source, config);
    EXPECT_EQ(countOf(paths, kOneWall), 6);
    // Two opposite walls give an image for each order, 6 in all. For two adjacent walls both
    // orders give the same image, so 12 pairs make 12 more.
    EXPECT_EQ(countOf(paths, kTwoWalls), 18);

    // Images by way of the right wall, of the right and left walls, and of the right wall and the
    // ceiling.
    struct Case {
        int path;
        Vector image;
    };
    // The right wall is at x = 4, so x = 1 is mirrored to 7, and from there by the left wall at -4
    // to -15. The ceiling at 1.5 takes 0.5 to 2.5.
    for (const auto& [path, image] :
         {Case{0, {7, 0.5f, 2}}, Case{1, {-15, 0.5f, 2}}, Case{2, {7, 2.5f, 2}}}) {
        EXPECT_EQ(paths[path].position, image);
        // The delay counts from the direct sound: for path 0, (7.297 - 2.291) m are 701 samples.
        const double samples = (image.length() - source.length()) / 343.0 * 48000.0;
        EXPECT_EQ(paths[path].delay, std::lround(samples));
    }

    // Now the delay is the whole way, √53.25 m or 1021 samples.
    config.timeOfArrival = true;
    EXPECT_EQ(findReflections(source, config)[0].delay, std::lround(std::sqrt(53.25) / 343 * 48e3));
}

TEST_F(AcousticPathsTest, NeedAListenerInTheRoomAndASourceBeforeTheWall) {
    const Vector beyondRightWall{4.5f, 0, 0};
    const AcousticPaths paths = findReflections(beyondRightWall, config);
    EXPECT_EQ(countOf(paths, kOneWall), 5);
    // Path 0 goes by the right wall at x = 4, and the source is behind it.
    EXPECT_EQ(paths[0].gain, 0.0f);

    context.room.hasPosition = true;
    // The room now reaches from z = -0.5 to 4.5, so a listener at the origin is just inside, and
    // at -0.6 outside.
    context.room.position = {1, 0, 2};
    EXPECT_EQ(countOf(findReflections({1, 0, 2}, config), kOneWall), 6);
    context.listener.setOrientation({0, 0, -0.6f}, {0, 0, 1}, {0, 1, 0});
    EXPECT_EQ(countOf(findReflections({1, 0, 2}, config), 0.0f), 24);
}

TEST_F(AcousticPathsTest, LeaveOutPlacesThatAreNone) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    const float infinity = std::numeric_limits<float>::infinity();
    // 3e38 is finite, but its square overflows a float.
    for (const float bad : {nan, infinity, -infinity, 3e38f, 1e9f}) {
        for (int axis = 0; axis < 3; ++axis) {
            Vector source{1, 1, 1};
            source[axis] = bad;
            EXPECT_EQ(countOf(findReflections(source, config), 0.0f), 24) << bad;
        }
    }
}

TEST_F(AcousticPathsTest, KeepTheLoudest) {
    // The six paths by one wall are louder than any by two, so one place is left for those.
    context.reflectionLimit = 7;
    const AcousticPaths paths = findReflections({1, 0.5f, 2}, config);
    EXPECT_EQ(countOf(paths, kOneWall), 6);
    EXPECT_EQ(countOf(paths, kTwoWalls), 1);
    context.reflectionLimit = 0;
    EXPECT_EQ(countOf(findReflections({1, 0.5f, 2}, config), 0.0f), 24);
}

TEST_F(AcousticPathsTest, JitterIsTheSameInEveryRefresh) {
    const AcousticPaths even = findReflections({1, 0.5f, 2}, config);
    context.reflectionJitter = true;
    const AcousticPaths uneven = findReflections({1, 0.5f, 2}, config);
    const AcousticPaths again = findReflections({1, 0.5f, 2}, config);
    // Another seed must give other delays; the same one must repeat them, or paths would jump at
    // each refresh.
    config.jitterSeed = 2;
    const AcousticPaths other = findReflections({1, 0.5f, 2}, config);
    int changed = 0;
    for (size_t i = 0; i < even.size(); ++i) {
        EXPECT_EQ(uneven[i].delay, again[i].delay);
        EXPECT_GE(uneven[i].delay, even[i].delay);
        // Jitter only lengthens a path, by up to 1%. 140 is roughly the samples per metre, 48000 /
        // 343, and the 1 allows for rounding.
        EXPECT_LE(uneven[i].delay, even[i].delay + 0.01f * even[i].position.length() * 140 + 1);
        changed += uneven[i].delay != other[i].delay;
    }
    // More than half of the 24 paths.
    EXPECT_GT(changed, 12);
}

// The room's centre is 1 m to the right, so the left wall is 3 m away. Sound from 2 m ahead meets
// it 1 m ahead, and leaves the source at 18.43° from the direction to the left.
TEST_F(AcousticPathsTest, LeaveADirectedSourceTowardsTheWall) {
    context.room.hasPosition = true;
    context.room.position = {1, 0, 0};
    const Vector left{-1, 0, 0};
    // The config holds a pointer, so left has to outlive the calls.
    config.directivityForward = &left;
    float bands[4];
    context.directivity.calculateDirectivityFactor(18.4349f, bands);
    // The gain uses the mean of the four bands.
    const float mean = (bands[0] + bands[1] + bands[2] + bands[3]) / 4;
    const AcousticPaths paths = findReflections({0, 0, 2}, config);
    // Path 6 is the first by way of the left wall, as the right wall's own six paths come before
    // it. Path 0 leaves almost opposite to where the source points.
    EXPECT_NEAR(paths[6].gain, kOneWall * mean, 1e-5f);
    EXPECT_LT(std::fabs(paths[0].gain), std::fabs(paths[6].gain) / 2);
}

TEST_F(AcousticPathsTest, ComeFromTheDynamicRoomWhileItIsInUse) {
    const AcousticPaths paths = findReflections({0, 0, 2}, config);
    // The copy has to be taken before the static room loses its reflectance, or both rooms would
    // be silent.
    context.roomAnalyzer.room = context.room;
    context.room.reflectance = {};
    EXPECT_EQ(findReflections({0, 0, 2}, config)[0].gain, 0.0f);
    context.hasDynamicRoom = true;
    EXPECT_EQ(findReflections({0, 0, 2}, config)[0].gain, paths[0].gain);
}

} // namespace
} // namespace QevHQ
