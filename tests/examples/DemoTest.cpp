#include <gtest/gtest.h>

#include "examples/Recording.h"

namespace {

TEST(Demo, SoundsComeFromWhereItSays) {
    const Recording demo = Recording::ofFile(DEMO_PROGRAM);
    EXPECT_NEAR(demo.seconds(), 10, 0.02);
    // The bee is on the left after a second, behind after two, on the right after three.
    EXPECT_GT(demo.leftOverRight(0.8, 1.2), 4);
    EXPECT_NEAR(demo.leftOverRight(1.9, 2.1), 0, 2);
    EXPECT_LT(demo.leftOverRight(2.8, 3.2), -4);
    // The wind is loudest overhead, and stays in the middle.
    EXPECT_GT(demo.level(0, 5.7, 6.3), demo.level(0, 4.6, 5.0) + 6);
    EXPECT_NEAR(demo.leftOverRight(5.7, 6.3), 0, 2);
    // Then the knocks, and the room that rings after them.
    EXPECT_GT(demo.level(0, 7.5, 7.7), -40);
    EXPECT_GT(demo.level(0, 8.4, 8.6), -50);
    EXPECT_LT(demo.level(0, 9.5, 9.9), -70);
}

TEST(Demo, PlaysASoundWithoutSamples) {
    using namespace std::string_literals;
    // Mono, 48000 Hz, 16 bits.
    const TemporaryFile sound(
        "RIFF\x24\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0\x80\xBB\0\0\0\x77\1\0\2\0\x10\0data\0\0\0\0"s);
    const std::string command = DEMO_PROGRAM " /dev/null "s + sound.path() + " > /dev/null";
    EXPECT_EQ(std::system(command.c_str()), 0);
}

} // namespace
