#include <gtest/gtest.h>

#include "examples/Recording.h"

using namespace std::string_literals;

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

/// A click of half the full level, mono at 48000 Hz.
TEST(Demo, PlaysYourSoundFromItsKindsOfHeader) {
    const auto recordingOf = [](const std::string& format, const std::string& samples) {
        const TemporaryFile sound("RIFF\xFF\0\0\0WAVEfmt "s + format + "data" + samples);
        return Recording::ofFile(DEMO_PROGRAM, {sound.path()});
    };
    const std::string click16 = "\4\0\0\0\0\x40\0\0"s, clickFloat = "\4\0\0\0\0\0\0\x3F"s;
    const std::string plain16 = "\x10\0\0\0\1\0\1\0\x80\xBB\0\0\0\x77\1\0\2\0\x10\0"s;
    const std::string extensible16 =
        "\x28\0\0\0\xFE\xFF\1\0\x80\xBB\0\0\0\x77\1\0\2\0\x10\0"
        "\x16\0\x10\0\4\0\0\0\1\0\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71"s;
    const std::string extensibleFloat =
        "\x28\0\0\0\xFE\xFF\1\0\x80\xBB\0\0\0\xEE\2\0\4\0\x20\0"
        "\x16\0\x20\0\4\0\0\0\3\0\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71"s;

    const double peak = recordingOf(plain16, click16).peak(); // of the direct sound
    EXPECT_GT(peak, -20);
    EXPECT_EQ(recordingOf(extensible16, click16).peak(), peak);
    EXPECT_EQ(recordingOf(extensibleFloat, clickFloat).peak(), peak);
    EXPECT_EQ(recordingOf(plain16, "\0\0\0\0"s).peak(), -INFINITY); // without samples
}

} // namespace
