/*
 * Compares the fast convolution filters with convolution as it is defined, summed sample by
 * sample. Random signals run through ConvolutionFilterMono in calls of various lengths while its
 * responses change, and the output has to match a linear fade between two exact results. Impulses
 * then make delays, resets and leftovers visible as single samples. A small subclass fills in the
 * spectra itself to test how several channels add up at each ear. A response is set before the
 * process() call that should start using it.
 */
#include "QEVAudio/signal/ConvolutionFilter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace QevHQ {
namespace {

using testing::Each;

using Signal = std::vector<float>;

constexpr int kTaps = ConvolutionFilterMono::kTaps;

// A fixed seed repeats the same signal in each run, and different seeds keep the responses and the
// input unrelated.
Signal noise(int count, float level, int seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<float> uniform(-level, level);
    Signal signal(count);
    for (float& sample : signal) sample = uniform(random);
    return signal;
}

struct EarResponse {
    Signal taps;
    int delay;

    /// What the ear hears at one moment, by the definition of convolution.
    double at(const Signal& input, int moment) const {
        // Input before sample 0 counts as silence, so the loop ends where the delayed tap would
        // reach back past the start. The sum is in double to keep its own rounding far below the
        // tolerance.
        double sum = 0;
        for (int k = 0; k < kTaps && moment - delay - k >= 0; ++k) {
            sum += double(taps[k]) * input[moment - delay - k];
        }
        return sum;
    }
};

TEST(ConvolutionFilter, FadesBetweenExactConvolutions) {
    struct Case {
        int blockLength, frames, blendLength, laterDelay;
    };
    for (const auto& [blockLength, frames, blendLength, laterDelay] :
         {Case{16, 16, 16, 128}, Case{100, 100, 1, 70}, Case{128, 128, 128, 128},
          Case{192, 192, 64, 64}, Case{480, 480, 256, 128}, Case{1024, 1024, 1024, 0},
          Case{1024, 300, 1024, 128}}) {
        SCOPED_TRACE(testing::Message() << "calls of " << frames << " samples");
        // Both delays change, in opposite directions.
        const EarResponse left[] = {{noise(kTaps, 0.1f, 1), 34}, {noise(kTaps, 0.1f, 2), 6}};
        const EarResponse right[] = {{noise(kTaps, 0.1f, 3), 6},
                                     {noise(kTaps, 0.1f, 4), laterDelay}};
        // The first multiple of the call length above 400, so that the change falls between two
        // calls: 416 for calls of 16, 600 for calls of 300, 1024 for calls of 1024.
        const int change = (400 / frames + 1) * frames;
        // A fade has to end within the call that begins it, so short calls shorten it: 300 samples
        // instead of 1024 in the last case.
        const int fade = std::min(blendLength, frames);
        const Signal input = noise(2 * change, 1.0f, 5);

        ConvolutionFilterMono filter(blockLength);
        filter.setBlendLength(blendLength);
        // Filled with 9 so that samples which process() leaves out, or adds to instead of
        // overwriting, fail the comparison.
        Signal heard[2] = {Signal(input.size(), 9.0f), Signal(input.size(), 9.0f)};
        for (int start = 0; start < int(input.size()); start += frames) {
            const int now = start < change ? 0 : 1;
            if (start == 0 || start == change) {
                filter.setIR(left[now].taps.data(), left[now].delay, right[now].taps.data(),
                             right[now].delay);
            }
            filter.process(&input[start], &heard[0][start], &heard[1][start], frames);
        }

        for (int i = 0; i < int(input.size()); ++i) {
            // Before the change the weight is 0, which also demands that the first response sounds
            // at full strength from sample 0 and isn't faded in. With a fade of 1 only the first
            // sample after the change still has the old response.
            const double weight = std::clamp(double(i - change) / fade, 0.0, 1.0);
            for (const auto& [ear, response] : {std::pair(heard[0], left), {heard[1], right}}) {
                const double expected =
                    (1 - weight) * response[0].at(input, i) + weight * response[1].at(input, i);
                ASSERT_NEAR(ear[i], expected, 1e-5) << "sample " << i;
            }
        }
    }
}

/// Filters that are 1 at tap 0 and nothing else make delays countable.
struct Impulse : Signal {
    explicit Impulse(int length, float level = 1.0f) : Signal(length) { front() = level; }
};

TEST(ConvolutionFilter, ClampsDelaysToWhatItsWindowsHold) {
    struct Case {
        int blockLength, left, right, heardLeft, heardRight;
    };
    // The limit depends on the block length: 129 becomes 128 in blocks of 256, while 65 and 1 <<
    // 30 both become 64 in blocks of 192. Negative delays become 0.
    for (const Case& c : {Case{256, -1, 129, 0, 128}, Case{192, 1 << 30, 65, 64, 64}}) {
        ConvolutionFilterMono filter(c.blockLength);
        const Impulse taps(kTaps), input(c.blockLength);
        filter.setIR(taps.data(), c.left, taps.data(), c.right);
        Signal left(c.blockLength), right(c.blockLength);
        // An impulse through an impulse comes out as a single 1, whose index is the delay that was
        // really applied.
        filter.process(input.data(), left.data(), right.data(), c.blockLength);
        EXPECT_NEAR(left[c.heardLeft], 1.0f, 1e-6) << c.blockLength;
        EXPECT_NEAR(right[c.heardRight], 1.0f, 1e-6) << c.blockLength;
    }
}

TEST(ConvolutionFilter, IsSilentWithoutAResponseAndForgetsOnReset) {
    ConvolutionFilterMono filter(64);
    filter.setBlendLength(64);
    const Signal input(64, 1.0f);
    Signal left(64, 9.0f), right(64, 9.0f);
    filter.process(input.data(), left.data(), right.data(), 64);
    EXPECT_THAT(left, Each(0.0f));
    EXPECT_THAT(right, Each(0.0f));
    EXPECT_EQ(filter.irLength(), 0);

    const Impulse loud(kTaps, 100.0f), taps(kTaps);
    // A delay of 100 lies beyond the 64 samples of this call, so the loud response would be heard
    // only in the next one, after the reset.
    filter.setIR(loud.data(), 100, loud.data(), 100);
    filter.process(input.data(), left.data(), right.data(), 64);
    filter.reset();
    filter.process(input.data(), left.data(), right.data(), 64);
    EXPECT_THAT(left, Each(0.0f));

    // Neither the old input nor a fade from the old response is heard.
    filter.setIR(taps.data(), 10, taps.data(), 0);
    EXPECT_EQ(filter.irLength(), kTaps);
    filter.process(input.data(), left.data(), right.data(), 64);
    for (int i = 0; i < 64; ++i) {
        // The input is constantly 1, so anything but 0 in the first 10 samples would be input from
        // before the reset.
        EXPECT_NEAR(left[i], i < 10 ? 0.0f : 1.0f, 1e-5) << i;
        EXPECT_NEAR(right[i], 1.0f, 1e-5) << i;
    }
}

/// Each ear hears every channel with a gain of its own.
class GainFilter : public ConvolutionFilter {
public:
    // The gains are read ear by ear, and within an ear channel by channel: with three channels the
    // first three belong to the left ear.
    GainFilter(int channels, const float* gains) : ConvolutionFilter(channels, 256, 512) {
        for (Ear& ear : nextResponse()) {
            for (int at = 0; at < channels * 512; at += 512) {
                // A gain at tap 0 is a whole filter as long as the other taps are zero. Each
                // channel's filter takes 512 floats and is transformed in place.
                ear.filters[at] = *gains++;
                fft_.forward(&ear.filters[at], &ear.filters[at]);
            }
        }
        // The new response takes effect only with this call, so it has to come after all the
        // spectra are written.
        fadeToNextResponse();
    }
};

TEST(ConvolutionFilter, AddsUpTheChannelsForEachEar) {
    const int frames = 300; // more than one window takes in
    const float gains[] = {1.0f, 2.0f, 3.0f, 0.0f, -1.0f, 0.5f};
    GainFilter filter(3, gains);
    const Signal input = noise(3 * frames, 1.0f, 1);
    Signal left(frames), right(frames);
    filter.process(input.data(), left.data(), right.data(), frames);
    for (int i = 0; i < frames; ++i) {
        // The channels lie one after the other in the input, not interleaved.
        const float a = input[i], b = input[frames + i], c = input[2 * frames + i];
        ASSERT_NEAR(left[i], a + 2 * b + 3 * c, 1e-5) << i;
        ASSERT_NEAR(right[i], -b + 0.5f * c, 1e-5) << i;
    }
}

} // namespace
} // namespace QevHQ
