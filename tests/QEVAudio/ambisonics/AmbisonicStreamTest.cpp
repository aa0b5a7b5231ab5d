/*
 * Checks how an Ambisonic field becomes two ear signals. A stream takes FuMa or ambiX channels,
 * interleaved or planar, turns them by the field's rotation and the listener's orientation, and
 * filters them with the current HRTF. Some tests compare waves heard through the built-in HRTFs;
 * those with the fixture use a synthetic set in which the time of an output sample tells which
 * channel it came from.
 */
#include "QEVAudio/ambisonics/AmbisonicStream.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "QEVAudio/QEVAudio_HRTFContext.h"
#include "QEVAudio/hrtf/UnitHRTFDataSet.h"
#include "QEVAudio/signal/Status.h"

namespace QevHQ {
namespace {

using testing::Each;
using testing::FloatNear;
using testing::Pointwise;

using Signal = std::vector<float>;
using Vector = QEV::Vector3<float>;
using enum QevHQ_AmbisonicFormat;

// The sine and cosine of 45°, the listener's tilt below.
constexpr float kDiagonal = std::numbers::sqrt2_v<float> / 2;

struct Ears {
    Signal left, right;
    bool operator==(const Ears&) const = default;
};

Ears render(AmbisonicStream& stream, const Signal& interleaved) {
    const int frames = int(interleaved.size()) / stream.channels();
    // The ears start at 9 so that a stream which adds to its output, or leaves it unwritten,
    // shows.
    Ears ears{Signal(frames, 9.0f), Signal(frames, 9.0f)};
    EXPECT_EQ(stream.processInterleaved(interleaved.data(), stream.channels(), ears.left.data(),
                                        ears.right.data(), frames),
              kSuccess);
    return ears;
}

Signal impulse(int frames) {
    Signal signal(frames);
    signal[0] = 1.0f;
    return signal;
}

/// The field of an impulse from a direction: x right, y up, z back.
Signal impulseFrom(Vector direction, QevHQ_AmbisonicFormat format, int order, int frames = 512) {
    // An order N has (N + 1)² channels: 4 for order 1, 81 for order 8.
    Signal field(ambisonicChannelCount(order) * frames);
    AmbisonicStream::monoToAmbisonicMixInterleaved(impulse(frames).data(), direction, format, order,
                                                   field.data(), frames);
    return field;
}

double energy(const Signal& signal) {
    double sum = 0;
    for (const float sample : signal) sum += double(sample) * sample;
    return sum;
}

// The field's front is the world's right, and the listener looks up by 45°.
TEST(AmbisonicStream, AWaveComesFromItsDirectionInTheHeadsFrame) {
    const Vector inField{0.36f, 0.48f, 0.8f}; // right, up, front
    // In the world the field's front is x and its right is −z, so the wave lies at {0.8, 0.48,
    // −0.36}. The head's right is x, its top {0, 1, −1} / √2 and its front {0, 1, 1} / √2, which
    // gives {0.8, 0.594, 0.085}.
    const Vector inHead{inField.z, kDiagonal * (inField.y + inField.x),
                        kDiagonal * (inField.y - inField.x)};
    // The encoder's z points back, while the vectors above count the front as positive.
    const auto encoded = [](Vector v) { return Vector{v.x, v.y, -v.z}; };

    HRTFContext context;
    context.dataSets.init(48000);
    for (const auto format : {FuMa, AmbiX}) {
        for (const int order : {1, 3, 8}) {
            // FuMa is defined up to order 3 only.
            if (format == FuMa && order == 8) continue;
            SCOPED_TRACE(testing::Message() << "order " << order);
            context.listener.reset();
            AmbisonicStream still(context, 512, order, format);
            const Ears expected = render(still, impulseFrom(encoded(inHead), format, order));
            // The wave comes from x = 0.8, well to the right. Without this check, two silent
            // renderings would pass as equal.
            EXPECT_GT(energy(expected.right), 2 * energy(expected.left));

            // The top may be that of the head or of the world.
            for (const Vector top : {Vector{0, 1, -1}, Vector{0, 1, 0}}) {
                context.listener.setOrientation({5, 5, 5}, {0, 1, 1}, top);
                AmbisonicStream turned(context, 512, order, format);
                turned.setRotation({1, 0, 0}, {0, 1, 0});
                const Ears heard = render(turned, impulseFrom(encoded(inField), format, order));
                EXPECT_THAT(heard.left, Pointwise(FloatNear(1e-4f), expected.left));
                EXPECT_THAT(heard.right, Pointwise(FloatNear(1e-4f), expected.right));
            }
        }
    }
}

/// Each ear hears ambiX channel c after c samples, the right ear at half the level. Its harmonics
/// end with order 3.
class AmbisonicStreamTest : public testing::Test {
protected:
    AmbisonicStreamTest() {
        hrtf.set.shOrder = 3;
        hrtf.shHrirs.assign(2 * 16 * 256, 0.0f);
        for (int channel = 0; channel < 16; ++channel) {
            // The filters are laid out by ear, then channel, then 256 taps, so the right ear's
            // begin after 16 channels. Dividing by 0.4 cancels the gain that the renderer applies,
            // so a channel of level 1 is heard at 1 on the left.
            hrtf.shHrirs[channel * 256 + channel] = 1.0f / 0.4f;
            hrtf.shHrirs[(16 + channel) * 256 + channel] = 0.5f / 0.4f;
        }
        context.dataSets.init(48000);
        context.dataSets.registerDataSet(&hrtf.set, nullptr);
        // The first registered set has index 1, after the built-in one.
        context.dataSets.setDataSetIndex(1);
    }

    // Declared before the context, and so destroyed after it, because the context was given a
    // pointer to this set.
    UnitHRTFDataSet hrtf;
    HRTFContext context;
};

TEST_F(AmbisonicStreamTest, HearsEveryChannelInCallsOfAnyLength) {
    struct Case {
        int blockLength, frames;
    };
    for (const auto& [blockLength, frames] :
         {Case{32, 32}, {480, 480}, {1024, 1024}, {1024, 7}, {4096, 4096}, {4096, 1500}}) {
        SCOPED_TRACE(testing::Message() << frames << " of " << blockLength);
        AmbisonicStream stream(context, blockLength, 4, AmbiX);
        // One frame sounds, in which each channel has its own level.
        for (int start = 0; start < 64; start += frames) {
            // An order of 4 has 25 channels, nine more than the HRTF has harmonics for. Calls
            // after the first carry silence, and what they return is the tail of the first one.
            Signal field(25 * frames);
            for (int c = 0; start == 0 && c < 25; ++c) field[c] = float(c + 1);
            const Ears ears = render(stream, field);
            for (int i = 0; i < frames; ++i) {
                // Channel 5 has level 6 and is heard at sample 5. Channels 16 to 24 must stay
                // silent. In calls of 7 frames, the samples up to 15 are spread over three calls,
                // so the stream has to keep its state between them.
                const float expected = start + i < 16 ? float(start + i + 1) : 0.0f;
                ASSERT_NEAR(ears.left[i], expected, 1e-4) << start + i;
                ASSERT_NEAR(ears.right[i], 0.5f * expected, 1e-4) << start + i;
            }
        }
    }
}

TEST_F(AmbisonicStreamTest, TakesTheChannelsThatItHas) {
    AmbisonicStream stream(context, 16, 1, FuMa);
    // An order of 1 has four channels. Those that the input lacks count as silent, and those
    // beyond the fourth are ignored.
    for (const int channels : {1, 3, 4, 6}) {
        Signal interleaved(channels * 16), planar(channels * 16);
        for (int c = 0; c < channels; ++c) interleaved[c] = planar[c * 16] = float(c + 1);
        // W X Y Z arrive as W Y Z X.
        Signal expected(16);
        const int places[] = {0, 3, 1, 2};
        for (int c = 0; c < std::min(channels, 4); ++c) expected[places[c]] = float(c + 1);
        // FuMa's W is 3 dB low and is raised again. Four channels with levels 1 to 4 are thus
        // heard as √2, 3, 4 and 2.
        expected[0] *= std::numbers::sqrt2_v<float>;

        Signal left(16), right(16);
        stream.reset();
        stream.processInterleaved(interleaved.data(), channels, left.data(), right.data(), 16);
        EXPECT_THAT(left, Pointwise(FloatNear(1e-5f), expected)) << channels;
        stream.reset();
        stream.processNoninterleaved(planar.data(), channels, left.data(), right.data(), 16);
        EXPECT_THAT(left, Pointwise(FloatNear(1e-5f), expected)) << channels;
    }

    // One frame more than the block length is refused as a whole, before anything is written.
    Signal untouched(17, 9.0f);
    EXPECT_EQ(
        stream.processInterleaved(Signal(4 * 17).data(), 4, untouched.data(), untouched.data(), 17),
        kInvalidParameter);
    EXPECT_THAT(untouched, Each(9.0f));
}

TEST_F(AmbisonicStreamTest, RendersAsItsModeSays) {
    AmbisonicStream stream(context, 16, 1, AmbiX);
    const Signal loud(4 * 16, 1.0f);
    render(stream, loud);
    // This mode skips the HRTF: both ears get 0.5 from the first sample on, where the fixture's
    // filters would build up to 4 on the left and 2 on the right.
    stream.renderMode = AmbisonicStream::kOmnidirectional;
    EXPECT_EQ(render(stream, loud), (Ears{Signal(16, 0.5f), Signal(16, 0.5f)}));
    // With no mode set, the call still succeeds but leaves the output as it was.
    stream.renderMode = 0;
    EXPECT_EQ(render(stream, loud), (Ears{Signal(16, 9.0f), Signal(16, 9.0f)}));
    // Nothing is left of the sound before.
    stream.renderMode = AmbisonicStream::kBinaural;
    // Channels 1 to 3 are delayed by as many samples, so a tail kept from the loud block would be
    // heard at the start of this one.
    EXPECT_THAT(render(stream, Signal(4 * 16)).left, Each(FloatNear(0.0f, 1e-6f)));
}

TEST_F(AmbisonicStreamTest, FadesToAnotherHRTFAndToAnotherOrientation) {
    AmbisonicStream stream(context, 1024, 1, AmbiX);
    Signal field(4 * 1024);
    for (int i = 0; i < 1024; ++i) field[4 * i + 3] = 1.0f; // X alone: a pressure gradient
    // A full block first, so that the fades start from a steady level of 1 and not from the
    // filter's onset.
    render(stream, field);
    const auto expectFade = [&](float from, float to) {
        const Ears ears = render(stream, field);
        for (int i = 0; i < 1024; ++i) {
            // A change is spread over the first 256 samples: from 1 to −1, sample 64 is at 0.5.
            const float way = std::min(1.0f, float(i) / 256);
            ASSERT_NEAR(ears.left[i], std::lerp(from, to, way), 1e-4) << i;
        }
    };
    // Facing the other way turns the sign of the front-back channel.
    context.listener.setOrientation({}, {0, 0, -1}, {0, 1, 0});
    expectFade(1.0f, -1.0f);
    // Looking up, the head has the field's front at its top.
    context.listener.setOrientation({}, {0, 1, 0}, {0, 1, 0});
    expectFade(-1.0f, 1.0f);
    // The wave is now in the head's Z, which is channel 2, so doubling that channel's tap doubles
    // the level. The same index is then selected again, and the stream must fade to the changed
    // filters although the index is the same.
    hrtf.shHrirs[2 * 256 + 2] *= 2.0f;
    context.dataSets.setDataSetIndex(1);
    expectFade(1.0f, 2.0f);
}

// The built-in HRTFs, at their own rates and converted.
TEST(AmbisonicStream, SoundsAlikeAtEveryHostRate) {
    const auto levelAt = [](int rate) {
        HRTFContext context;
        context.dataSets.init(rate);
        // The block length is the rate, so each call renders one second.
        AmbisonicStream stream(context, rate, 8, AmbiX);
        Signal sine(rate), field(81 * rate);
        for (int i = 0; i < rate; ++i) {
            sine[i] = std::sin(2 * std::numbers::pi_v<float> * 1000 * float(i) / float(rate));
        }
        AmbisonicStream::monoToAmbisonicMixInterleaved(sine.data(), {-1, 0, 0}, AmbiX, 8,
                                                       field.data(), rate);
        const Ears ears = render(stream, field);
        // Dividing by the number of samples gives the mean power, which can be compared between
        // rates.
        return std::pair(energy(ears.left) / rate, energy(ears.right) / rate);
    };
    const auto [left, right] = levelAt(48000);
    EXPECT_GT(left, 3 * right);
    for (const int rate : {16000, 24000, 44100}) {
        const auto [l, r] = levelAt(rate);
        EXPECT_NEAR(l / left, 1.0, 0.05) << rate;
        EXPECT_NEAR(r / right, 1.0, 0.05) << rate;
    }
}

TEST(AmbisonicStream, PlacesSoundsAndSpeakers) {
    const float root = std::numbers::sqrt2_v<float>;
    // Ambisonic X is the front, Y the left and Z the top, so {−1, 0, 0} goes to Y, which is
    // channel 1 in ambiX. These gains are for listening to a field: FuMa's √2 undoes the −3 dB at
    // which W is stored. Without a direction, W alone is left.
    const struct {
        Vector direction;
        QevHQ_AmbisonicFormat format;
        int order;
        Signal gains;
    } cases[] = {
        {{0, 0, -1}, FuMa, 1, {root, 1, 0, 0}},
        {{-1, 0, 0}, AmbiX, 1, {1, 1, 0, 0}},
        {{0, 1, 0}, FuMa, 2, {root, 0, 0, 1, 1, 0, 0, 0, 0}},
        {{0, 0, 0}, AmbiX, 2, {1, 0, 0, 0, 0, 0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        Signal gains(c.gains.size());
        calculateAmbisonicGains(c.direction, c.format, c.order, gains.data());
        EXPECT_THAT(gains, Pointwise(FloatNear(1e-6f), c.gains));
    }

    // FuMa carries W at −3 dB.
    EXPECT_NEAR(impulseFrom({0, 0, -3}, FuMa, 1)[0], 1 / root, 1e-6);
    for (const auto format : {FuMa, AmbiX}) {
        const Signal field = impulseFrom({0.1f, 0.2f, 0.3f}, format, 1, 4);
        Signal feed(4, 9.0f);
        AmbisonicStream::ambisonicToSpeakerFeed(field.data(), {1, 2, 3}, format, 1, feed.data(), 4);
        // The speaker stands where the wave comes from, as {1, 2, 3} is ten times {0.1, 0.2, 0.3}
        // and lengths don't count. W adds 1, and the unit direction multiplied by itself adds
        // another 1.
        EXPECT_THAT(feed, Pointwise(FloatNear(1e-6f), Signal{2, 0, 0, 0}));
    }
}

} // namespace
} // namespace QevHQ
