#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <fstream>
#include <iterator>

namespace {

std::string textOf(const std::string& name) {
    std::ifstream file(PROJECT_FOLDER "/" + name);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(Hello, PlaysASecondOnTheRight) {
    FILE* output = popen(HELLO_PROGRAM, "r");
    ASSERT_TRUE(output);
    int frames = 0;
    double left = 0, right = 0;
    for (float ears[2]; std::fread(ears, sizeof ears, 1, output) == 1; ++frames) {
        left += ears[0] * ears[0];
        right += ears[1] * ears[1];
    }
    EXPECT_EQ(pclose(output), 0);
    ASSERT_EQ(frames, 48000);
    // Noise within ±0.1 is at -25 dB, and the nearer ear hears it about as it is.
    EXPECT_NEAR(10 * std::log10(right / frames), -25, 6);
    EXPECT_GT(10 * std::log10(right / left), 6);
}

TEST(Hello, IsTheProgramThatTheReadmeShows) {
    const std::string program = textOf("examples/hello.c");
    ASSERT_FALSE(program.empty());
    EXPECT_NE(textOf("README.md").find(program), std::string::npos);
}

} // namespace
