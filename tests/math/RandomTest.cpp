/*
 * Pins the generator's draws and its state step to exact bits, and checks that default-constructed
 * generators start from different states.
 */
#include "math/Random.h"

#include <gtest/gtest.h>

#include <set>

using Random = qeva::math::Random<float, qeva::math::Xoroshiro128Plus>;

namespace {

TEST(Random, DrawsTheLowBitsOfTheSumAndThenSteps) {
    Random random;
    random.state = {1, 2};
    // The low 23 bits of 1 + 2 become the fraction, 3 · 2⁻²³. With all of them set the draw is
    // still below 1.
    EXPECT_EQ(random.next(), 0x3p-23f);
    EXPECT_EQ(random.state.s0, (1ull << 55) + (3ull << 14) + 3);
    EXPECT_EQ(random.state.s1, 3ull << 36);

    random.state = {0xFFFFFFFFFFFFFFFF, 0};
    EXPECT_EQ(random.next(), 1.0f - 0x1p-23f);
}

TEST(Random, GeneratorsMadeTogetherDiffer) {
    std::set<uint64_t> seeds;
    for (int i = 0; i < 100; ++i) seeds.insert(Random().state.s0);
    EXPECT_EQ(seeds.size(), 100u);
}

} // namespace
