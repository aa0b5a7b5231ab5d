/*
 * Holds a convolution engine that works in partitions to the definition of a convolution, and
 * checks how it treats responses, channels and instances. Many tests send noise through the
 * fixture's Convolver and compare with a direct sum over a few impulses, shifted by the engine's
 * delay. Others look at single samples, or at the steps between them while responses cross-fade. A
 * response that is set before the first block counts at once and a later one fades in, so the
 * order of setIR and play matters.
 */
#include "dsp/convolution/Convolution.h"

#include <gmock/gmock.h>

#include <numbers>

#include "ConvolutionFixture.h"

namespace {

using qeva::AudioBuffer;
using qeva::Convolution;

TEST(Convolution, FollowsTheDefinitionForBlocksOfAnyLength) {
    // The first partition has 128 samples, half the delay. So 255 and 256 lie on either side of a
    // border between partitions, as do 1791 and 1792 = 14 × 128.
    const Impulses shortOne = {{0, 1.0f},     {255, -0.5f}, {256, 0.8f},
                               {1791, 0.25f}, {1792, 0.6f}, {5000, -0.7f}};
    const Impulses longOne = {{0, 1}, {3000, 1}, {5000, 1}, {20000, -1}, {50000, 1}};
    for (const Impulses& impulses : {shortOne, longOne}) {
        const Samples noise = whiteNoise(impulses.back().sample + 20000);
        for (size_t blockLength : {1, 128, 441, 480, 1024, 3000}) {
            SCOPED_TRACE(blockLength);
            Convolver convolver;
            convolver.setIR(impulses);
            expectConvolved(noise, impulses, convolver.play(noise, blockLength));
        }
    }
}

TEST(Convolution, CutsLevelsToTheSampleRate) {
    const struct {
        float rate;
        // In samples. The 1024 at 192 kHz last 5.3 ms, as do the 256 at 48 kHz, while the 128 at 8
        // kHz last 16 ms.
        size_t delay;
    } cases[] = {{8000, 128}, {16000, 128}, {44100, 256}, {96000, 512}, {192000, 1024}};
    const Samples noise = whiteNoise(30000);
    Impulses impulses;
    // As 613 is odd, the 33 impulses have 33 different places within a partition of 128 samples.
    for (size_t sample = 0; sample < 20000; sample += 613)
        impulses.push_back({sample, 1 - float(sample) / 20000});
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.rate);
        Convolver convolver({}, expected.rate);
        convolver.setIR(impulses);
        expectConvolved(noise, impulses, convolver.play(noise, 500), expected.delay);
    }
}

TEST(Convolution, GrowsWhileItPlays) {
    const struct {
        Impulses impulses;
        // The blocks have 128 samples and their number is odd, so the growth never comes at a
        // multiple of 256 or of a higher power of two.
        size_t blocksBefore, reserved;
    } cases[] = {
        {{{0, 1}, {500, 0.5f}}, 21, 6000},                 // more levels
        {{{0, 1}, {900, 0.5f}, {9000, 0.5f}}, 301, 70000}, // a longer last level
        {{{0, 1}, {45000, 0.5f}}, 501, 90000},
    };
    for (const auto& growth : cases) {
        SCOPED_TRACE(growth.reserved);
        Samples sine(128 * 600);
        for (size_t i = 0; i < sine.size(); ++i)
            sine[i] = float(std::sin(2 * std::numbers::pi * 1000 / 48000 * double(i)));
        const auto middle = sine.begin() + 128 * growth.blocksBefore;

        Convolver convolver;
        convolver.setIR(growth.impulses);
        Samples output = convolver.play({sine.begin(), middle}, 128);
        // This only makes room, the response stays as it is. The input so far has to survive the
        // change, or later echoes of it would be missing; the comparison runs across the seam.
        EXPECT_TRUE(convolver.engine.prepareIR(convolver.context, convolver.instance,
                                               {.sourceEnd = growth.reserved}));
        const Samples rest = convolver.play({middle, sine.end()}, 128);
        output.insert(output.end(), rest.begin(), rest.end());
        expectConvolved(sine, growth.impulses, output);
    }
}

TEST(Convolution, RoutesInputsAndResponsesToOutputs) {
    // Two inputs that feed two outputs each, and three responses.
    Convolver convolver({2, 2, 5, 3});
    AudioBuffer ir;
    ir.resize(3, 1);
    for (size_t channel = 0; channel < 3; ++channel) ir.channel(channel)[0] = float(channel + 1);
    convolver.engine.setIR(convolver.context, convolver.instance, ir, {});

    AudioBuffer buffer; // both input and output, which needs more room
    buffer.resize(2, 1000);
    std::fill_n(buffer.channel(0), 1000, 1.0f);
    std::fill_n(buffer.channel(1), 1000, 10.0f);
    const Convolution::InstanceBuffer element{convolver.instance, &buffer, &buffer};
    convolver.engine.convolve(convolver.context, &element, 1, 1000);
    ASSERT_EQ(buffer.channels(), 5u);
    // Row r takes input r ÷ 2 and response r, counted from 0, but no more than the last there is.
    // Row 3 would need a fourth response and gets the third again, and row 4 would need a third
    // input and gets the second.
    const float expected[] = {1 * 1, 1 * 2, 10 * 3, 10 * 3, 10 * 3};
    for (size_t row = 0; row < 5; ++row) EXPECT_NEAR(buffer.channel(row)[999], expected[row], 1e-4);
}

TEST(Convolution, TakesASpanOfABufferAsTheWholeResponse) {
    AudioBuffer ir;
    ir.resize(2, 400);
    // Writes through both channels, which lie one after the other: channel 1 starts with 400 and
    // ends with 799.
    for (size_t i = 0; i < 800; ++i) ir.channel(0)[i] = float(i);
    // The end of a span is exclusive and is cut to the buffer's 400 frames, so 399 to 1000 is one
    // sample. An empty span, a start beyond the end and a channel that isn't there give a silent
    // response, not a failure.
    const struct {
        Convolution::IRRequest request;
        Impulses expected;
    } cases[] = {
        {{.sourceStart = 398, .destinationOffset = 100}, {{100, 398}, {101, 399}}},
        {{.sourceStart = 1, .sourceEnd = 2, .destinationOffset = 3000, .gain = 0.5f},
         {{3000, 0.5f}}},
        {{.sourceStart = 399, .sourceEnd = 1000, .firstSourceChannel = 1}, {{0, 799}}},
        {{.firstSourceChannel = 2}, {}},
        {{.sourceStart = 5, .sourceEnd = 5}, {}},
        {{.sourceStart = 500}, {}},
    };
    Samples click(4000);
    click[0] = 1;
    for (const auto& span : cases) {
        SCOPED_TRACE(testing::Message() << &span - cases);
        Convolver convolver;
        EXPECT_TRUE(
            convolver.engine.setIR(convolver.context, convolver.instance, ir, span.request));
        Samples expected(4000);
        for (const Impulse& impulse : span.expected)
            expected[impulse.sample + Convolver::delay] = impulse.gain;
        EXPECT_THAT(convolver.play(click, 4000),
                    testing::Pointwise(testing::FloatNear(2e-4f), expected));
    }
}

TEST(Convolution, FadesFromResponseToResponse) {
    Convolver convolver;
    const Samples ones(4096, 1.0f);
    // What a constant input makes of this is the sum of the gains. One falls into each level.
    const auto response = [](float gain) {
        return Impulses{{0, gain}, {1000, gain}, {3000, gain}};
    };
    // Makes room for the impulses at 1000 and 3000 in advance, while only the one at 0 plays.
    convolver.engine.prepareIR(convolver.context, convolver.instance, {.sourceEnd = 4000});
    convolver.setIR({{0, 1}});
    EXPECT_NEAR(convolver.play(ones, 512).back(), 1, 1e-5);

    const struct {
        Impulses next;
        float expected;
    } cases[] = {
        {response(1), 3}, // the later levels join in
        {response(2), 6}, {response(-1), -3}, {{}, 0}, {response(1), 3},
    };
    float last = 1;
    for (const auto& change : cases) {
        SCOPED_TRACE(change.expected);
        convolver.setIR(change.next);
        const Samples output = convolver.play(ones, 512);
        // Even if all levels change at once, no faster than in 0.02 s.
        const float largestStep = std::abs(change.expected - last) / 960 + 1e-5f;
        // The bound was worked out before this loop moves the last value on. From 3 to 6 within
        // 0.02 s × 48000 = 960 samples, a step may be 3 ÷ 960 = 0.0031. The 4096 samples leave
        // time for the fade to end.
        for (float sample : output) {
            ASSERT_LT(std::abs(sample - last), largestStep);
            last = sample;
        }
        EXPECT_NEAR(last, change.expected, 1e-5);
    }
}

TEST(Convolution, ReplacesAResponseThatStillWaits) {
    Convolver convolver;
    const Samples ones(4096, 1.0f);
    convolver.setIR({{0, 1}});
    convolver.setIR({{0, 2}}); // no block has taken up the first
    // The first sample after the delay already has the full gain, so there was no fade from 0 or
    // from 1.
    EXPECT_NEAR(convolver.play(ones, 512)[Convolver::delay], 2, 1e-5) << "at once, in its place";

    // Those that wait for a cross-fade to end leave both of its responses alone.
    convolver.setIR({{0, 4}});
    Samples output = convolver.play(Samples(512, 1.0f), 512);
    // The fade from 2 to 4 has had 512 of its 960 samples, so these have to wait, and each takes
    // the place of the one before. Only the 6 may be heard: a fade from 4 to −100 would fall by
    // 104 ÷ 960 per sample.
    for (const float gain : {-100.0f, 100.0f, -100.0f, 6.0f}) convolver.setIR({{0, gain}});
    const Samples rest = convolver.play(ones, 512);
    output.insert(output.end(), rest.begin(), rest.end());
    // Both fades, 2 to 4 and 4 to 6, rise by 2 ÷ 960 per sample, so each step lies between 0 and
    // that.
    for (size_t n = 1; n < output.size(); ++n)
        ASSERT_NEAR(output[n] - output[n - 1], 1.0f / 960, 1.0f / 960 + 1e-5f) << n;
    EXPECT_NEAR(output.back(), 6, 1e-5);
}

TEST(Convolution, ForgetsItsInput) {
    Convolver convolver;
    const Impulses impulses = {{0, 1}, {700, 1}, {3000, 1}, {20000, 1}};
    convolver.setIR(impulses);
    convolver.play(whiteNoise(40000), 500);
    EXPECT_TRUE(convolver.engine.resetInput(convolver.context, convolver.instance));

    const Samples rest = convolver.play(Samples(1500), 500);
    EXPECT_EQ(rest[1200], 0) << "only what was complete may still come";
    const Samples noise = whiteNoise(30000);
    // If the old input were still there, the impulse at 20000 would repeat it until 20256 samples
    // after the reset, far into this noise.
    expectConvolved(noise, impulses, convolver.play(noise, 500));
}

/// It does nothing then, but the new response fades in all the same.
TEST(Convolution, TakesUpAResponseDuringSilence) {
    Convolver convolver;
    const Samples noise = whiteNoise(9000);
    const Impulses first = {{0, 1}, {5000, 1}}, second = {{0, -1}, {700, 1}, {3000, 1}};
    convolver.setIR(first);
    convolver.play(noise, 500);
    // The last sample of noise comes back after 5000 + 256 samples, so 256 are still due when the
    // second response is set.
    convolver.play(Samples(5000), 500); // it still rings
    convolver.setIR(second);
    // Outlasts the fade of 960 samples and the ringing of both responses. If the fade waited for
    // the next sound, the start of the noise below would still contain the first response.
    convolver.play(Samples(9000), 500);
    expectConvolved(noise, second, convolver.play(noise, 500));
}

TEST(Convolution, TakesDenormalInputForSilence) {
    Convolver convolver;
    convolver.setIR({{0, 1}});
    EXPECT_EQ(convolver.play(Samples(1000, 1e-40f), 1000).back(), 0) << "it costs far more time";
}

TEST(Convolution, RendersInstancesSideBySideAndPausesTheOthers) {
    Convolver silent({.outputChannelCount = 2});
    Convolution& engine = silent.engine;
    const size_t context = silent.context;
    const Impulses impulses = {{0, 1}, {300, 1}, {2000, 1}};
    // They don't all start at the same place of a frame.
    size_t instances[9];
    for (size_t& instance : instances) {
        instance = engine.newInstance(context, {});
        engine.setIR(context, instance, responseOf(impulses), {});
    }

    const Samples noise = whiteNoise(9000);
    Samples outputs[9];
    for (size_t done = 0; done < noise.size(); done += 100) {
        AudioBuffer buffers[11];
        for (AudioBuffer& buffer : buffers) {
            buffer.resize(1, 100);
            std::copy_n(&noise[done], 100, buffer.channel(0));
        }
        // These four must not make the call fail: an instance without a response, a number that
        // doesn't exist, a missing input and a missing output. The first still gets its two output
        // channels, with silence in them.
        std::vector<Convolution::InstanceBuffer> elements = {
            {silent.instance, &buffers[9], &buffers[9]},
            {99, &buffers[10], &buffers[10]},
            {instances[0], nullptr, &buffers[10]},
            {instances[0], &buffers[10], nullptr}};
        // Lets the second call below pass only the four elements above. The first of the nine
        // instances is among them just with a null buffer, so it has to stand still, or its output
        // would no longer fit the noise.
        const size_t others = elements.size();
        for (size_t i = 0; i < 9; ++i) elements.push_back({instances[i], &buffers[i], &buffers[i]});
        EXPECT_TRUE(engine.convolve(context, elements.data(), elements.size(), 100));

        for (size_t i = 0; i < 9; ++i)
            outputs[i].insert(outputs[i].end(), buffers[i].channel(0), buffers[i].channel(0) + 100);
        ASSERT_EQ(buffers[9].channels(), 2u);
        EXPECT_EQ(buffers[9].channel(1)[99], 0);
        EXPECT_EQ(buffers[10].channel(0)[99], noise[done + 99]) << "left alone";
        // A block without an instance doesn't count for it.
        EXPECT_TRUE(engine.convolve(context, elements.data(), others, 100));
    }
    for (const Samples& output : outputs) expectConvolved(noise, impulses, output);
}

TEST(Convolution, AnswersForWhatDoesNotExist) {
    CountingAllocator counting;
    Convolution engine;
    const size_t context = engine.newContext({}), other = engine.newContext({});
    const size_t instance = engine.newInstance(context, {0, 0, 0, 0});
    AudioBuffer ir;
    ir.resize(1, 10);
    EXPECT_TRUE(engine.prepareIR(context, instance, {.sourceEnd = 100}));
    const size_t allocations = counting.allocations;
    EXPECT_TRUE(engine.prepareIR(context, instance, {}));
    EXPECT_EQ(counting.allocations, allocations) << "reserves a length that nobody knows";

    EXPECT_EQ(engine.newInstance(99, {}), Convolution::none);
    // A number counts only within its context: this instance exists, but not in the other one.
    for (const auto& [badContext, badInstance] :
         {std::pair(context, 1ul), {other, instance}, {99, instance}}) {
        EXPECT_FALSE(engine.prepareIR(badContext, badInstance, {.sourceEnd = 100}));
        EXPECT_FALSE(engine.setIR(badContext, badInstance, ir, {}));
        EXPECT_FALSE(engine.resetInput(badContext, badInstance));
        EXPECT_FALSE(engine.deleteInstance(badContext, badInstance));
    }
    EXPECT_FALSE(engine.convolve(context, nullptr, 0, 100));
    const Convolution::InstanceBuffer element;
    EXPECT_FALSE(engine.convolve(99, &element, 1, 100));

    engine.newInstance(context, {});
    engine.newInstance(other, {});
    EXPECT_EQ(engine.getInstanceCount(), 3u);
    EXPECT_EQ(engine.getInstanceCount(context), 2u);
    EXPECT_EQ(engine.getInstanceCount(99), 0u);
    EXPECT_TRUE(engine.deleteInstance(context, instance));
    EXPECT_FALSE(engine.deleteInstance(context, instance));
    engine.clearInstances(context);
    // Clearing starts the numbers at 0 again, so one kept from before may name a new instance.
    EXPECT_EQ(engine.newInstance(context, {}), 0u);
    EXPECT_TRUE(engine.deleteContext(context));
    EXPECT_FALSE(engine.deleteContext(context));
    // The deleted context took its instance with it, and the one in the other context is left.
    EXPECT_EQ(engine.getContextCount(), 1u);
    EXPECT_EQ(engine.getInstanceCount(), 1u);
}

TEST(Convolution, LeavesTheBulkOfADeletedInstanceToItsRemains) {
    const CountingAllocator memory;
    Convolver convolver;
    convolver.setIR({{96000, 1}});
    const size_t playing = memory.liveBytes;
    {
        // Takes over the memory of the instance, so that deleting frees less than a tenth of it.
        // The rest goes when this object does, at a time that the caller chooses.
        qeva::Convolution::Remains remains;
        convolver.engine.deleteInstance(convolver.context, convolver.instance, &remains);
        EXPECT_GT(memory.liveBytes, playing * 9 / 10);
    }
    EXPECT_LT(memory.liveBytes, playing / 10);
}

} // namespace
