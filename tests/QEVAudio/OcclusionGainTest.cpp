/*
 * Checks that a gain glides to its target over a time that depends on whether it opens or closes,
 * goes on smoothly from block to block and ends on the target exactly.
 */
#include "QEVAudio/QEVAudio_OcclusionGain.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace QevHQ {
namespace {

/// The gains of the next block.
std::vector<float> render(OcclusionGain& occlusion, int frames) {
    // With ones as input, the output is the gain curve itself.
    std::vector<float> left(frames, 1.0f), right = left;
    occlusion.apply(left.data(), right.data(), frames, 48000);
    EXPECT_EQ(left, right);
    return left;
}

TEST(OcclusionGain, GlidesAndStopsAtItsTarget) {
    struct Case {
        int frames;
        float from, to, afterOneBlock;
    };
    // At 48 kHz, 0.15 s are 7200 samples, so 1024 of them take the gain from 1 to 0.929. A block
    // of 16384 holds the whole glide, which must then stay at its target until the block ends.
    for (const auto& [frames, from, to, afterOneBlock] : {
             Case{1024, 1.0f, 0.5f, 1.0f - 0.5f * 1024 / 7200}, // 0.15 s to close
             Case{1024, 0.0f, 1.0f, 1024.0f / 2400},            // 0.05 s to open
             Case{16384, 1.0f, 0.5f, 0.5f},
         }) {
        OcclusionGain occlusion;
        occlusion.jumpTo(from);
        occlusion.setTarget(to);
        float last = render(occlusion, frames).back();
        EXPECT_NEAR(last, afterOneBlock, 5e-4f);
        for (int block = 0; block < 100; ++block) {
            const std::vector<float> gains = render(occlusion, frames);
            EXPECT_NEAR(gains.front(), last, 5e-4f); // no step between blocks
            ASSERT_TRUE(from < to ? std::is_sorted(gains.begin(), gains.end())
                                  : std::is_sorted(gains.rbegin(), gains.rend()));
            last = gains.back();
        }
        EXPECT_EQ(last, to);
    }
}

} // namespace
} // namespace QevHQ
