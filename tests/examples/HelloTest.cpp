#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

#include "examples/Recording.h"

namespace {

std::string textOf(const std::string& name) {
    std::ifstream file(PROJECT_FOLDER "/" + name);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(Hello, PlaysASecondOnTheRight) {
    const Recording hello(HELLO_PROGRAM);
    ASSERT_EQ(hello.seconds(), 1);
    // Noise within ±0.1 is at -25 dB, and the nearer ear hears it about as it is.
    EXPECT_NEAR(hello.level(1, 0, 1), -25, 6);
    EXPECT_LT(hello.leftOverRight(0, 1), -6);
}

TEST(Hello, IsTheProgramThatTheReadmeShows) {
    const std::string program = textOf("examples/hello.c");
    ASSERT_FALSE(program.empty());
    EXPECT_NE(textOf("README.md").find(program), std::string::npos);
}

} // namespace
