#include <gtest/gtest.h>

#include <future>

#include "examples/Recording.h"

namespace {

constexpr int left = 0, right = 1;

TEST(Walk, SoundsAsItSaysAndTheSameEachTime) {
#ifdef SANITIZED
    GTEST_SKIP() << "It would take minutes.";
#endif
    auto again = std::async(std::launch::async, [] { return Recording::ofFile(WALK_PROGRAM); });
    const Recording walk = Recording::ofFile(WALK_PROGRAM);
    EXPECT_TRUE(walk == again.get());
    ASSERT_NEAR(walk.seconds(), 20.5, 0.02);
    EXPECT_GT(walk.peak(), -12);
    EXPECT_LT(walk.peak(), -1);

    // The closed door lets a hundredth of the energy through, which is 20 dB less.
    const double closed = walk.level(right, 3.5, 4.9), open = walk.level(right, 7.0, 7.5);
    EXPECT_GT(closed, -70);
    EXPECT_GT(open, closed + 12);

    // The knocks are on the left; at their 210 Hz the head shades by only 3 dB. The bee is passed
    // on the right.
    EXPECT_GT(walk.leftOverRight(0.5, 0.55), 2);
    EXPECT_GT(walk.leftOverRight(16.0, 16.05), 2);
    EXPECT_LT(walk.leftOverRight(9.9, 10.4), -5);

    // The last knocks fall at 1.2 s and 16.7 s. Half a second later the dry room is below the
    // file's last bit, so the hall is held against that bit too.
    constexpr double lastBit = -90.3;
    EXPECT_GT(walk.level(left, 17.15, 17.25), std::max(walk.level(left, 1.65, 1.75), lastBit) + 30);

    // By Eyring's formula the hall's 4800 m³ and 2000 m² fall by 60 dB in 3.67 s. The air and the
    // corridor take a little more.
    const double fallInTwoSeconds = walk.level(left, 17.0, 17.6) - walk.level(left, 19.0, 19.6);
    EXPECT_NEAR(2 * 60 / fallInTwoSeconds, 3.67, 0.5);
}

/// The wall hides the sound from 1.5 s to 3.5 s. How many rays find the room depends on the
/// machine.
TEST(WallsExample, OnlyTheRoomIsHeardOfASoundBehindTheWall) {
    const Recording walls(WALLS_PROGRAM);
    ASSERT_EQ(walls.seconds(), 5);
    EXPECT_LT(walls.peak(), 0);
    EXPECT_GT(walls.leftOverRight(0.5, 1.4), 4);
    EXPECT_LT(walls.leftOverRight(3.7, 4.6), -4);
    // In the open it would be no fainter here than before. With a wet level of 1 the room would be
    // another 12 dB down.
    EXPECT_NEAR(walls.level(left, 2.2, 3.2) - walls.level(left, 0.5, 1.4), -10, 5);
}

TEST(SceneExample, KnocksAreHeardOnTheRightAndTheRoomRings) {
    const Recording scene = Recording::ofFile(SCENE_PROGRAM);
    ASSERT_GT(scene.seconds(), 2);
    EXPECT_GT(scene.level(right, 0, 0.8), -35);
    // Until the floor's reflection arrives, 5 ms after the direct sound. How much of the room
    // drowns the difference depends on the rays that the machine has time for.
    EXPECT_LT(scene.leftOverRight(0, 0.016), -5);
    // A fifth of a second after the last knock, which by itself has then fallen by 60 dB.
    EXPECT_GT(scene.level(right, 0.9, 0.95), scene.level(right, 0.7, 0.75) - 40);
}

} // namespace
