/*
 * Plays a GainRamp block by block and checks its gains against straight lines worked out by hand.
 * The helper reads the gains through mix, holds apply to the same values and then moves the ramp
 * on with advance. The ramp keeps its place between calls, so a later step of a test starts where
 * the one before it ended.
 */
#include "render/GainRamp.h"

#include <gmock/gmock.h>

#include <vector>

using namespace qeva;

namespace {

constexpr float rate = 48000;

/// The gains of so many frames, taken in blocks.
std::vector<float> play(GainRamp& ramp, size_t frames, size_t block) {
    const std::vector<float> ones(block, 1.0f);
    std::vector<float> gains(frames);
    for (size_t first = 0; first < frames; first += block) {
        const size_t count = std::min(block, frames - first);
        // Neither mix nor apply may move the ramp, or the two would disagree; advance passes the
        // block once both have read it.
        ramp.mix(ones.data(), &gains[first], count);

        std::vector<float> applied = ones;
        ramp.apply(applied.data(), count);
        EXPECT_TRUE(std::equal(&applied[0], &applied[0] + count, &gains[first]));
        ramp.advance(count);
    }
    return gains;
}

TEST(GainRamp, IsAStraightLineHoweverTheBlocksAreCut) {
    for (const size_t block : {7, 256, 1024, 3000}) {
        GainRamp ramp;
        ramp.rampTo(1, 0.05f, rate);
        const std::vector<float> gains = play(ramp, 3000, block);
        for (size_t n = 0; n < gains.size(); ++n)
            ASSERT_NEAR(gains[n], std::min(float(n) / 2400, 1.0f), 1e-5f) << block << ", " << n;
        EXPECT_EQ(ramp.current(), 1);
        EXPECT_FALSE(ramp.isRamping());
    }
}

TEST(GainRamp, KeepsItsEndWhenSteeredAndSetsOffAnewWhenRamped) {
    GainRamp steered(1);
    steered.steerTo(0, 0.05f, 0.2f, rate); // falls for 9600 frames
    steered.advance(4800);
    GainRamp ramped = steered;

    steered.steerTo(1.5f, 0.05f, 0.2f, rate);
    // From 0.5 to 1.5 in the 4800 frames left of the fall: halfway it is 1.
    EXPECT_NEAR(play(steered, 4800, 512)[2400], 1, 1e-5f);
    EXPECT_FALSE(steered.isRamping());
    steered.steerTo(2.5f, 0.05f, 0.2f, rate); // rises for 2400
    EXPECT_NEAR(play(steered, 2400, 512)[1200], 2, 1e-5f);

    // Sets off from 0.5 for a full 9600 frames.
    ramped.rampTo(0, 0.2f, rate);
    EXPECT_NEAR(play(ramped, 9600, 512)[4800], 0.25f, 1e-5f);
    EXPECT_TRUE(ramped.isSilent());
}

} // namespace
