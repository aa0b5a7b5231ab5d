/*
 * Mixes a block of ones into a four-channel delay ring with chosen delays and gains, then drains
 * the ring and compares each frame. A ring holds 20 frames and a block 8, so delays up to 12 fit.
 * drainAll() takes out whole blocks until nothing is pending, so the channels it returns are
 * padded to a multiple of 8.
 */
#include "QEVAudio/reflections/AmbisonicAcousticPathRingBuffer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace QevHQ {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::Pointwise;

constexpr int kBlock = 8;

using Channels = std::array<std::vector<float>, 4>;

/// Everything that is left in the ring.
Channels drainAll(AmbisonicAcousticPathRingBuffer& ring) {
    Channels heard;
    while (ring.pending() > 0) {
        std::array<float, 4 * kBlock> block{};
        ring.drain(block.data(), kBlock);
        for (int c = 0; c < 4; ++c) {
            heard[c].insert(heard[c].end(), &block[c * kBlock], &block[c * kBlock] + kBlock);
        }
    }
    return heard;
}

const std::vector<float> kOnes(kBlock, 1.0f);

// The same signal from every position of a ring of 20 frames: it wraps in the fade, in the rest, or
// not at all.
TEST(AmbisonicAcousticPathRingBuffer, FadesAcrossItsEnd) {
    AmbisonicAcousticPathRingBuffer ring(20);
    for (int start = 0; start < 40; ++start) {
        // After 5 frames of delay, frame n of the fade has the gain start + (end − start) × n ÷ 4:
        // channel 1 goes −4, −2, 0, 2 and stays at 4. Two drains return 16 frames for the 13
        // pending.
        ring.fadeMixAcousticPath(kOnes.data(), kBlock, 5, {4, -4, 0, 8}, {0, 4, 8, 8}, 4);
        EXPECT_EQ(ring.pending(), 5 + kBlock);
        const Channels heard = drainAll(ring);
        ASSERT_THAT(heard[0], ElementsAre(0, 0, 0, 0, 0, 4, 3, 2, 1, 0, 0, 0, 0, 0, 0, 0));
        ASSERT_THAT(heard[1], ElementsAre(0, 0, 0, 0, 0, -4, -2, 0, 2, 4, 4, 4, 4, 0, 0, 0));
        ASSERT_THAT(heard[2], ElementsAre(0, 0, 0, 0, 0, 0, 2, 4, 6, 8, 8, 8, 8, 0, 0, 0));
        ASSERT_THAT(heard[3], ElementsAre(0, 0, 0, 0, 0, 8, 8, 8, 8, 8, 8, 8, 8, 0, 0, 0));
    }
}

TEST(AmbisonicAcousticPathRingBuffer, LeavesOutWhatItCannotHold) {
    AmbisonicAcousticPathRingBuffer ring(20);
    const AmbisonicAcousticPathRingBuffer::Gains gains{1, 1, 1, 1};
    // 13 + 8 frames are one too many for 20, and then nothing of the block is kept, not even its
    // start.
    for (const int delay : {13, 1 << 30}) {
        ring.fadeMixAcousticPath(kOnes.data(), kBlock, delay, gains, gains, 0);
        EXPECT_EQ(ring.pending(), 0);
    }
    ring.fadeMixAcousticPath(kOnes.data(), kBlock, 12, gains, gains, 0);
    EXPECT_EQ(ring.pending(), 20);
    ring.clear();
    EXPECT_EQ(ring.pending(), 0);
    // Channel 1 has gain 0 here, but the mix before put ones into it. Silence shows that clear()
    // wipes the samples and not only the count.
    ring.fadeMixAcousticPath(kOnes.data(), kBlock, 12, {}, {1}, 8);
    EXPECT_THAT(drainAll(ring)[1], Each(0.0f));
}

TEST(AmbisonicAcousticPathRingBuffer, OneChannelHasNoDirection) {
    AmbisonicAcousticPathRingBuffer ring(20);
    ring.setChannelCount(1);
    ring.fadeMixAcousticPath(kOnes.data(), kBlock, 0, {1, 2, 3, 4}, {1, 3, 4, 5}, 4);
    const Channels heard = drainAll(ring);
    EXPECT_EQ(heard[0], kOnes);
    for (const int channel : {1, 2, 3}) EXPECT_THAT(heard[channel], Each(0.0f));
}

} // namespace
} // namespace QevHQ
