/*
 * Checks the delay line in DelayFilter and the gliding of its length in GlidingDelay. setTarget
 * says where the delay should go and how fast the source moves it; advance then gives a tap for
 * the next block, with the delay at its start and the step by which the reading position moves per
 * sample. A step of 1 keeps the delay, a smaller one lengthens it and a larger one shortens it.
 * jumpToTarget skips the glide, with a fade in the filter, and reset starts the filter at its
 * target. Ramps and constant input make the delay or the fade readable from the output.
 */
#include "dsp/DelayFilter.h"

#include <gtest/gtest.h>

#include <vector>

#include "math/SIMDArray.h"

namespace {

using qeva::AudioBuffer;
using qeva::DelayFilter;
using qeva::GlidingDelay;

/// Sample n of channel c of the stream is (c + 1) × n.
void fillWithRamp(AudioBuffer& buffer, size_t firstFrame) {
    for (size_t c = 0; c < buffer.channels(); ++c)
        for (size_t i = 0; i < buffer.frames(); ++i)
            buffer.channel(c)[i] = float((c + 1) * (firstFrame + i));
}

TEST(DelayFilter, GlidesWithoutJumpsAlsoBetweenBlocks) {
    DelayFilter filter;
    filter.initialize({1, 1024, {.sampleRate = 48000, .maxDelay = 0.2f, .maxDelayRate = 0.0031f}});
    filter.setTarget(0.2f, 0);

    AudioBuffer buffer;
    buffer.resize(1, 1024);
    // While the delay grows by 0.0031 s per second, the ramp rises by 1 - 0.0031 = 0.9969 per
    // sample. Starting one step below 0 makes the first sample pass the same check. In these 1.28
    // s the delay gets to about 0.004 s, far from its target.
    float last = -0.9969f;
    for (size_t block = 0; block < 60; ++block) {
        fillWithRamp(buffer, block * 1024);
        filter.process(buffer, buffer, 1024);
        for (size_t i = 0; i < 1024; ++i) {
            // Of a ramp up to 61440, a float holds steps of 1 / 256.
            ASSERT_NEAR(buffer.channel(0)[i] - last, 0.9969, 0.01) << block << ", " << i;
            last = buffer.channel(0)[i];
        }
    }
}

TEST(DelayFilter, RestsAtTheLongestDelayThroughEveryTurnOfTheRing) {
    DelayFilter filter;
    // 10.5 frames, all that the ring has room for
    filter.initialize({2, 8, {.sampleRate = 1000, .maxDelay = 0.0105f, .maxDelayRate = 0.005f}});
    // The target of 1 s is cut to the longest delay, and reset takes the filter there at once
    // instead of gliding.
    filter.setTarget(1, 0);
    filter.reset();

    AudioBuffer buffer;
    size_t frame = 0;
    // Uneven lengths make blocks start at changing places in the ring, so its end falls within
    // blocks as well as between them.
    for (size_t frames : {8, 8, 5, 8, 1, 8, 8, 8, 7, 8}) {
        buffer.resize(2, frames);
        fillWithRamp(buffer, frame);
        filter.process(buffer, buffer, frames);
        for (size_t i = 0; i < frames; ++i, ++frame) {
            const float expected = frame < 11 ? 0.0f : float(frame) - 10.5f;
            if (frame == 11) continue; // half silence, half the ramp
            ASSERT_NEAR(buffer.channel(0)[i], expected, 1e-4) << frame;
            ASSERT_NEAR(buffer.channel(1)[i], 2 * expected, 1e-4) << frame;
        }
    }
}

/// The sound ends as the delay falls from 0.1 s to 0, so only the fade is heard of it.
TEST(DelayFilter, FadesOverAfterAJumpHoweverTheBlocksAreCut) {
    for (const size_t frames : {1, 100, 480, 1024}) {
        DelayFilter filter;
        filter.initialize(
            {1, 1024, {.sampleRate = 48000, .maxDelay = 0.2f, .maxDelayRate = 0.005f}});
        filter.setTarget(0.1f, 0);
        filter.reset();
        AudioBuffer buffer;
        // 10240 samples are more than the delay of 4800, so the old tap reads ones from here on.
        for (size_t n = 0; n < 10; ++n) {
            buffer.resize(1, 1024);
            std::fill_n(buffer.channel(0), 1024, 1.0f);
            filter.process(buffer, buffer, 1024);
        }
        filter.setTarget(0, 0);
        filter.jumpToTarget();
        for (size_t n = 0; n < 1024; ++n) {
            if (n % frames == 0) {
                // New input is silent and the new delay is 0, so what is heard is the old tap
                // fading over 480 samples, 0.01 s. At n = 240 it is at 0.5, wherever the blocks
                // are cut.
                buffer.silence(1, frames);
                filter.process(buffer, buffer, frames);
            }
            ASSERT_NEAR(buffer.channel(0)[n % frames], std::max(1 - float(n) / 480, 0.0f), 1e-5f)
                << n << " in blocks of " << frames;
        }
    }
}

TEST(DelayFilter, FadesTheSoundOnItsWayFromWhatIsHeardNext) {
    DelayFilter filter;
    filter.initialize({1, 960, {.sampleRate = 48000, .maxDelay = 0.2f, .maxDelayRate = 0.005f}});
    filter.setTarget(0.1f, 0);
    filter.reset();
    AudioBuffer buffer;
    const auto play = [&] {
        buffer.resize(1, 960);
        std::fill_n(buffer.channel(0), 960, 1.0f);
        filter.process(buffer, buffer, 960);
    };
    for (int block = 0; block < 20; ++block) play();
    filter.fadeSoundOnItsWay(0.25f, 0.005f);
    for (size_t n = 0; n < 5760; ++n) {
        if (n % 960 == 0) play();
        // The fade to 0.25 takes 0.005 s, 240 samples: at n = 120 it has reached 0.625. Input
        // given after the call arrives 4800 samples later and must be at full level.
        const float expected = n < 4800 ? std::max(1 - 0.75f * float(n) / 240, 0.25f) : 1;
        ASSERT_NEAR(buffer.channel(0)[n % 960], expected, 1e-4f) << n;
    }
}

TEST(DelayFilter, ReadsBandVectorsInBothDirectionsAcrossTheSeam) {
    using BandVector = qeva::math::SIMDArray<float, 12>;
    BandVector ring[10], output[5];
    for (size_t i = 0; i < 10; ++i) ring[i] = float(i);

    // Reading starts at the given position less the delay and wraps at 10. At 9.5 it lies between
    // the last element, 9, and the first, 0, hence 4.5.
    DelayFilter::interpolateDelay(output, ring, 10, 8, {.delaySamples = 0, .step = 0.75}, 5);
    for (size_t i = 0; i < 5; ++i) // at 8, 8.75, 9.5, 0.25 and 1
        EXPECT_EQ(output[i][11], std::vector({8.0f, 8.75f, 4.5f, 0.25f, 1.0f})[i]);

    // It starts at 3 - 1.5 and runs backwards, through 0 to the end of the ring.
    DelayFilter::interpolateDelay(output, ring, 10, 3, {.delaySamples = 1.5, .step = -1}, 5);
    for (size_t i = 0; i < 5; ++i) // at 1.5, 0.5, 9.5, 8.5 and 7.5
        EXPECT_EQ(output[i][0], std::vector({1.5f, 0.5f, 4.5f, 8.5f, 7.5f})[i]);
}

/// A source may keep its velocity while it stands still, as in a pause. What counts is how far it
/// has moved: the target also jumps when another source, which was nearer, leaves.
TEST(GlidingDelay, WaitsForASourceAndCatchesUpWithIt) {
    GlidingDelay delay;
    delay.setTarget(0.15f, 0);
    delay.jumpToTarget();
    // Returns the step of the last block alone; those before it just let time pass.
    const auto stepAfter = [&](int blocks) { // of 0.01 s
        double step = 0;
        while (blocks--)
            step =
                delay.advance(480, {.sampleRate = 48000, .maxDelay = 0.2f, .maxDelayRate = 0.005f})
                    .step;
        return step;
    };
    // The velocity is believed at first, for a step of 1 + 0.1. As the target stays put, the delay
    // comes to rest 0.03 s ahead of it, 0.3 s of movement.
    delay.setTarget(0.15f, -0.1f);
    EXPECT_NEAR(stepAfter(10), 1.1, 1e-6);
    EXPECT_NEAR(stepAfter(300), 1, 1e-3);
    EXPECT_NEAR(delay.current(), 0.15f - 0.3f * 0.1f, 1e-4f);
    // The third argument is how far the source itself has moved. The target rises by 0.03 s, but
    // the source came nearer by as much, so the delay goes on falling.
    delay.setTarget(0.18f, -0.1f, -0.03f);
    EXPECT_NEAR(stepAfter(1), 1.1, 1e-6);
    // The source has now moved further than the delay has followed, so the delay falls a quarter
    // faster than the rate: 1 + 1.25 × 0.1.
    delay.setTarget(0.1f, -0.1f, -0.05f);
    EXPECT_NEAR(stepAfter(1), 1.125, 1e-6);
}

/// Two updates may come between blocks, and at the point of passing the rate is nearly 0.
TEST(GlidingDelay, FollowsASourceThatHasJustPassed) {
    GlidingDelay delay;
    delay.setTarget(0.01f, 0);
    delay.jumpToTarget();
    delay.setTarget(0.01f, 1e-5f, -2e-5f);
    delay.setTarget(0.011f, 0.05f, 0.001f);
    const GlidingDelay::Limits limits{
        .sampleRate = 48000, .maxDelay = 0.2f, .maxDelayRate = 0.005f};
    // The latest rate counts, 0.05, not the one near 0 from the update before: 1 - 0.05 = 0.95.
    EXPECT_NEAR(delay.advance(480, limits).step, 0.95, 1e-6);
}

/// The next update may come before a block, too.
TEST(GlidingDelay, FollowsASourceThatDrivesOffAfterAJump) {
    GlidingDelay delay;
    delay.setTarget(0.17f, 0);
    delay.jumpToTarget();
    delay.setTarget(0.01f, 0.05f, -0.16f);
    // This jump is still pending when the next target arrives, as no advance has come between. The
    // delay must then follow the new rate, not glide the long way from 0.17 s.
    delay.jumpToTarget();
    delay.setTarget(0.011f, 0.05f, 0.001f);
    const GlidingDelay::Limits limits{
        .sampleRate = 48000, .maxDelay = 0.2f, .maxDelayRate = 0.005f};
    EXPECT_NEAR(delay.advance(480, limits).step, 0.95, 1e-6);
}

TEST(GlidingDelay, MovesWithinItsLimits) {
    // In a block of 0.01 s the limit allows 0.005 s of change, but a source's own rate of 0.8 may
    // exceed it: 0.1 + 0.008 = 0.108.
    const GlidingDelay::Limits limits{.sampleRate = 48000, .maxDelay = 0.2f, .maxDelayRate = 0.5f};
    const struct {
        const char* what;
        float start, target, rate, end; // seconds, seconds per second
    } cases[] = {
        {"as fast as allowed", 0.0f, 0.1f, 0.0f, 0.005f},
        {"half of a short way", 0.1f, 0.098f, 0.0f, 0.099f},
        {"all of the last half sample", 0.1f, 0.10001f, 0.0f, 0.10001f},
        {"with a fast source, wherever the target is", 0.1f, 0.0f, 0.8f, 0.108f},
        {"never beyond the longest delay", 0.198f, 1.0f, 0.8f, 0.2f},
        {"not at all when it would fall below 0", 0.004f, 0.0f, -0.8f, 0.004f},
    };
    for (const auto& c : cases) {
        GlidingDelay delay;
        delay.setTarget(c.start, 0);
        delay.jumpToTarget();
        delay.setTarget(c.target, c.rate);
        const GlidingDelay::Tap tap = delay.advance(480, limits); // 0.01 s
        EXPECT_NEAR(tap.delaySamples, c.start * 48000, 0.001) << c.what;
        // For the first case, 0.005 s of growth in 0.01 s gives a step of 0.5.
        EXPECT_NEAR(tap.step, 1 - (c.end - c.start) / 0.01, 1e-5) << c.what;
        // The next tap starts where the last one ended; a gap between them would be heard as a
        // jump.
        EXPECT_NEAR(delay.advance(480, limits).delaySamples, c.end * 48000, 0.01) << c.what;
    }
}

} // namespace
