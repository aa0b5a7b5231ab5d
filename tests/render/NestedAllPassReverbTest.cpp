/*
 * Feeds impulses, noise and a hum to NestedAllPassReverb and checks its delays, decay times,
 * mixing, glides and silence. A Room holds the network with its transform and parameters: a test
 * changes the fields, hands them over with update and then plays. The network keeps its tail from
 * one play to the next, so tests reset it where a response has to start from silence. Several
 * tests compare two rooms sample for sample, which works because the noise comes from a fixed
 * seed.
 */
#include "render/NestedAllPassReverb.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

#include "math/Random.h"
#include "platform/CountingAllocator.h"

namespace {

using qeva::AudioBuffer;
using qeva::NestedAllPassReverb;
using qeva::ReverbSHTransform;
using qeva::math::SIMDArray;

constexpr float sampleRate = 48000;
constexpr float nan = std::numeric_limits<float>::quiet_NaN();
constexpr float infinity = std::numeric_limits<float>::infinity();

/// A network and what it is fed with.
template <size_t Bands>
struct Room {
    using BandVector = SIMDArray<float, Bands>;

    // The order sets the number of harmonics, 36 for order 5, and the directivity needs one entry
    // for each of them.
    explicit Room(size_t order) {
        transform.update(order);
        directivity.resize(transform.channelCount());
        directivity[0] = 0.2820948f; // from everywhere
    }

    // Changed fields have no effect until this is called. With a transition time of 0 the new
    // values hold from the next frame on.
    void update(float transitionTime = 0) {
        reverb.updateParameters(rt60, level, directivity.data(), transform, sampleRate,
                                transitionTime);
    }

    /// Plays blocks of these lengths one after the other; returns each harmonic.
    std::vector<std::vector<float>> play(const std::vector<BandVector>& input,
                                         std::vector<size_t> blocks = {}) {
        // What the listed blocks leave over is played as one last block, so without a list the
        // whole input goes in at once. The lengths must add up to less than the input, since the
        // unsigned remainder would wrap around.
        AudioBuffer output;
        output.resize(transform.channelCount(), input.size());
        std::fill_n(output.channel(0), output.channels() * output.frames(), 0.0f);
        size_t start = 0;
        for (size_t frames : blocks) {
            reverb.process(&input[start], output, start, frames);
            start += frames;
        }
        reverb.process(&input[start], output, start, input.size() - start);

        std::vector<std::vector<float>> harmonics;
        for (size_t m = 0; m < output.channels(); ++m)
            harmonics.emplace_back(output.channel(m), output.channel(m) + output.frames());
        return harmonics;
    }

    // A single 1 in the first frame of one band; the other bands get nothing.
    std::vector<std::vector<float>> playImpulse(size_t band, size_t frames) {
        std::vector<BandVector> input(frames);
        input[0][band] = 1;
        return play(input);
    }

    NestedAllPassReverb reverb;
    ReverbSHTransform transform;
    BandVector rt60 = 1.0f, level = 1.0f;
    std::vector<BandVector> directivity;
};

template <size_t Bands>
std::vector<SIMDArray<float, Bands>> noise(size_t frames) {
    // The fixed seed gives equal calls equal noise, so two rooms can be fed alike by separate
    // calls.
    qeva::math::Random<float, qeva::math::Xoroshiro128Plus> random(1);
    std::vector<SIMDArray<float, Bands>> input(frames);
    for (auto& frame : input)
        for (size_t b = 0; b < Bands; ++b) frame[b] = random.next() - 0.5f;
    return input;
}

/// The time of a decay by 60 dB, extrapolated from −5 to −35 dB of the energy still to come.
double decayTime(const std::vector<float>& response) {
    // One entry more than the response: the last stays 0 and starts the sum, which runs backwards.
    // The sums never rise with time, so each limit is crossed once, however much the response
    // itself swings.
    std::vector<double> energy(response.size() + 1);
    for (size_t i = response.size(); i-- > 0;)
        energy[i] = energy[i + 1] + double(response[i]) * response[i];
    const auto fallsBelow = [&](double dB) {
        const double limit = energy[0] * std::pow(10.0, dB / 10);
        return std::find_if(energy.begin(), energy.end(), [=](double e) { return e < limit; });
    };
    // The 30 dB between the two limits count twice to make 60. If they are crossed at frames 4000
    // and 28000, the result is 2 × 24000 ÷ 48000 = 1 s.
    return 2.0 * double(fallsBelow(-35) - fallsBelow(-5)) / sampleRate;
}

// The lengths are in frames and must match exactly. They depend on the order and the channel but
// not on the number of bands, so rooms of 4 and 12 bands share each row. Channel 35 is the last of
// order 5.
TEST(NestedAllPassReverb, HasTheSameDelaysInEveryNetworkOfAnOrder) {
    const struct {
        size_t order, channel;
        std::vector<uint32_t> loops, allPasses, diffusers;
    } cases[] = {
        {0, 0, {1461, 1537, 1673}, {962, 1325, 1557}, {269, 329, 409, 446}},
        {1, 0, {1461, 1537, 1673}, {962, 1325, 1557}, {249, 335, 397, 474}},
        {5, 35, {1443, 1542, 1624}, {1009, 1393, 1619}, {247, 325, 390, 438}},
    };
    for (const auto& expected : cases) {
        Room<4> four(expected.order);
        Room<12> twelve(expected.order);
        four.update();
        twelve.update();
        for (const NestedAllPassReverb* reverb : {&four.reverb, &twelve.reverb}) {
            // Stops the test before the index below can run past the channels.
            ASSERT_GT(reverb->channels().size(), expected.channel);
            const auto& channel = reverb->channels()[expected.channel];
            std::vector<uint32_t> loops, allPasses, diffusers;
            for (const auto& loop : channel.loops) {
                loops.push_back(loop.delay.length);
                allPasses.push_back(loop.allPass.length);
            }
            for (const auto& diffuser : channel.diffusers) diffusers.push_back(diffuser.length);
            EXPECT_EQ(loops, expected.loops) << expected.order;
            EXPECT_EQ(allPasses, expected.allPasses) << expected.order;
            EXPECT_EQ(diffusers, expected.diffusers) << expected.order;
        }
    }
}

/// The first sample has passed seven all-pass filters but no delay: their gains multiplied (those
/// of the three loops added up), × 1 ÷ 4π, × 1 ÷ √3, and 1.5 dB more.
TEST(NestedAllPassReverb, HasAnImpulseResponseThatDecaysSmoothly) {
    Room<4> room(0);
    room.update();
    const auto response = room.playImpulse(1, 2 * size_t(sampleRate))[0];
    EXPECT_NEAR(response[0], 0.0039981f, 1e-7);
    // The measured time may lie between 0.9975 and 1.1025 s for the 1 s asked for.
    EXPECT_NEAR(decayTime(response), 1.05, 0.05 * 1.05);
}

TEST(NestedAllPassReverb, LetsEachBandDecayInItsOwnTime) {
    Room<12> room(0);
    // From 0.3 s in the first band to 2.5 s in the last. Even the slowest falls by 35 dB within
    // the two seconds played, as decayTime needs.
    for (size_t b = 0; b < 12; ++b) room.rt60[b] = 0.3f + 0.2f * float(b);
    for (size_t b = 0; b < 12; ++b) {
        room.update();
        // The bands end up in the same harmonic, so the tail of the one before would be measured
        // along with this one.
        room.reverb.reset();
        const auto response = room.playImpulse(b, 2 * size_t(sampleRate))[0];
        EXPECT_NEAR(decayTime(response) / room.rt60[b], 1.05, 0.05) << "band " << b;
    }
}

TEST(NestedAllPassReverb, MixesEachBandIntoTheHarmonicsOfItsDirection) {
    const size_t frames = 5000;
    Room<12> even(5), directed(5);
    const size_t channels = even.transform.channelCount();
    // Each band has a pattern of its own.
    for (size_t n = 1; n < channels; ++n)
        for (size_t b = 0; b < 12; ++b) directed.directivity[n][b] = std::sin(float(n * (b + 1)));
    even.update();
    directed.update();
    std::vector<SIMDArray<float, 12>> gains(channels * channels);
    // Scaled by 4π, the matrix is relative to sound from everywhere, so it can be applied directly
    // to what the even room plays.
    directed.transform.computeDirectivityMatrix<12>(4 * std::numbers::pi_v<float>,
                                                    directed.directivity.data(), gains.data());

    for (size_t band : {0, 6, 11}) {
        // Sound from everywhere shows what the channels play, since none reaches another harmonic.
        const auto channel = even.playImpulse(band, frames);
        const auto harmonic = directed.playImpulse(band, frames);
        for (size_t m = 0; m < channels; ++m) {
            for (size_t i = 0; i < frames; i += 7) {
                double expected = 0;
                // Row c, column m is the share of channel c that goes into harmonic m, with a gain
                // of its own in each band.
                for (size_t c = 0; c < channels; ++c)
                    expected += double(gains[c * channels + m][band]) * channel[c][i];
                ASSERT_NEAR(harmonic[m][i], expected, 1e-6) << "band " << band << " in " << m;
            }
        }
        // Both start the next band from silence, or the tail of this one would be added to it.
        even.reverb.reset();
        directed.reverb.reset();
    }
}

TEST(NestedAllPassReverb, PlaysTheSameInBlocksOfAnyLength) {
    const auto input = noise<8>(8000);
    Room<8> whole(2), parts(2);
    whole.update();
    parts.update();
    // The list covers 3873 frames and the remaining 4127 follow in one block. The results must be
    // equal to the last bit, with odd lengths and with an empty block that may change nothing.
    EXPECT_EQ(whole.play(input), parts.play(input, {1, 7, 0, 64, 1024, 3, 129, 2000, 5, 640}));
}

TEST(NestedAllPassReverb, GlidesToANewLevel) {
    const auto input = noise<4>(4000);
    Room<4> steady(1), rising(1);
    steady.update();
    rising.update();
    rising.level = 3.0f;
    rising.update(0.02f); // 960 frames
    // Both rooms hear the same noise, so their ratio is the gain alone: 1 at the start, 2 at frame
    // 480 and 3 from frame 960 on. The tolerance is what the gain climbs in four frames, and
    // nearly nothing after the glide.
    const auto before = steady.play(input)[2], after = rising.play(input, {100, 333})[2];
    const float peak = *std::max_element(before.begin(), before.end());
    for (size_t i = 0; i < input.size(); ++i) {
        const float gain = 1 + 2 * std::min(float(i) / 960, 1.0f);
        // The gain may lag by four frames.
        ASSERT_NEAR(after[i], gain * before[i], (i < 960 ? 2 * 4.0f / 960 : 1e-6f) * peak) << i;
    }

    // One room jumps to the level that the other has glided to. Exact equality shows that the
    // level does not change what circulates in the network: the sound stored at level 1 comes out
    // the same as that stored during the glide.
    steady.level = 3.0f;
    steady.update(0);
    EXPECT_EQ(steady.play(input)[2], rising.play(input)[2]);
}

TEST(NestedAllPassReverb, ChangesItsTimesWithoutAClick) {
    Room<4> room(0);
    room.update();
    // Half a second holds 50 whole periods of 480 frames, so the second hum joins the first
    // without a jump of its own.
    std::vector<SIMDArray<float, 4>> hum(24000);
    const float step = 2 * std::numbers::pi_v<float> * 100 / sampleRate;
    for (size_t i = 0; i < hum.size(); ++i) hum[i] = std::sin(step * float(i));
    room.play(hum);
    room.rt60 = 0.2f;
    room.update(0.02f);
    const auto output = room.play(hum)[0];

    // A sine curves by step² × its amplitude from sample to sample; a jump stands out.
    const float amplitude = *std::max_element(output.begin(), output.end());
    // Here step² is about 0.00017, so the limit leaves nearly six times the curve of the sine
    // itself.
    for (size_t i = 2; i < output.size(); ++i)
        ASSERT_LT(std::abs(output[i] - 2 * output[i - 1] + output[i - 2]), 0.001f * amplitude) << i;
}

// A value that is not finite would stay in a feedback loop for good once it got in. Band 2 gets
// the bad values while the network is sounding, and band 1 shows that its neighbours play on.
TEST(NestedAllPassReverb, KeepsABandSilentThatHasNoTimeOrLevel) {
    const struct {
        float rt60, level, directivity;
    } cases[] = {{0, 1, 1},        {-1, 1, 1}, {nan, 1, 1}, {1.1920929e-7f, 1, 1}, {1, nan, 1},
                 {1, infinity, 1}, {1, 0, 1},  {1, 1, nan}, {nan, nan, 1}};
    const auto input = noise<4>(6000);
    for (const auto& [rt60, level, directivity] : cases) {
        Room<4> room(1);
        room.update();
        room.play(input);
        room.rt60[2] = rt60;
        room.level[2] = level;
        room.directivity[0][2] = directivity;
        room.update(0.02f);
        // Takes the glide of 960 frames to its end before the reset empties the network.
        room.play(input);
        const std::string what = testing::PrintToString(std::vector{rt60, level, directivity});
        room.reverb.reset();
        EXPECT_THAT(room.playImpulse(2, 6000)[0], testing::Each(0.0f)) << what;
        EXPECT_GT(room.playImpulse(1, 6000)[0][0], 0) << what;

        // And it comes back.
        room.rt60[2] = room.level[2] = room.directivity[0][2] = 1;
        // Valid values must be enough to revive the band, which fails if anything not finite was
        // left behind.
        room.update(0.02f);
        room.play(input);
        room.reverb.reset();
        EXPECT_GT(room.playImpulse(2, 6000)[0][0], 0) << what;
    }
}

TEST(NestedAllPassReverb, EndsInExactSilence) {
    Room<4> room(1);
    room.rt60 = 0.1f;
    room.update();
    // Three seconds are thirty decay times, a fall of some 1800 dB and far more than a float can
    // span. The tail therefore has to reach exactly 0, and without passing through subnormal
    // numbers, which many processors handle slowly.
    const auto response = room.playImpulse(0, 3 * size_t(sampleRate))[0];
    EXPECT_THAT(std::vector(response.end() - 4800, response.end()), testing::Each(0.0f));
    for (float sample : response) ASSERT_NE(std::fpclassify(sample), FP_SUBNORMAL);
}

TEST(NestedAllPassReverb, StartsAfreshAfterAReset) {
    Room<4> used(1), fresh(1);
    used.update();
    fresh.update();
    used.play(noise<4>(7777));
    used.reverb.reset();
    EXPECT_EQ(used.playImpulse(0, 6000), fresh.playImpulse(0, 6000));
}

TEST(NestedAllPassReverb, AllocatesNothingOnceItIsBuilt) {
    // Declared first, so it outlives the room and the buffers.
    CountingAllocator counting;
    Room<4> room(1);
    room.update();
    AudioBuffer output;
    output.resize(4, 1000);
    const auto input = noise<4>(1000);
    // Taken once the network, the output and the input exist, so that just the three calls below
    // are counted.
    const size_t built = counting.allocations;
    room.update(0.02f);
    room.reverb.process(input.data(), output, 0, 1000);
    room.reverb.reset();
    EXPECT_EQ(counting.allocations, built);
}

TEST(NestedAllPassReverb, StartsAfreshWithOtherBandsOrHarmonics) {
    Room<4> small(1);
    EXPECT_THAT(small.play(noise<4>(5000))[0], testing::Each(0.0f)) << "not built yet";
    small.update();
    small.play(noise<4>(5000));

    Room<8> large(2), fresh(2);
    // The room of 8 bands and order 2 takes over a sounding network of 4 bands and order 1. The
    // update has to rebuild it, leaving no old tail and nothing to glide from: despite the 0.02 s
    // it must equal a room updated at once.
    large.reverb = small.reverb;
    large.update(0.02f);
    fresh.update();
    EXPECT_EQ(large.playImpulse(5, 5000), fresh.playImpulse(5, 5000));
}

} // namespace
