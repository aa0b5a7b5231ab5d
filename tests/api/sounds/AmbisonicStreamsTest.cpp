/*
 * Checks the ambisonic calls and the four-way binaural blend against numbers worked out on paper:
 * decoding a field to two ears, encoding a sound into a field, feeding a loudspeaker and mixing
 * recordings by yaw. The decoding test listens through PlainWorld, whose HRTF turns each ear into
 * a simple sum of two channels. The last test uses the SoundWorld alone and compares spectra
 * within tolerances instead of samples. A stream belongs to the context it is created on, so each
 * is destroyed before its world goes out of scope.
 */
#include <complex>

#include "PlainWorld.h"

namespace {

using testing::FloatNear;
using testing::Pointwise;

constexpr int32_t ambiX = qevAudioAmbisonicFormat_AmbiX, fuMa = qevAudioAmbisonicFormat_FuMa;
const auto rounded = FloatNear(PlainWorld::rounding);

/// The block is shorter than the stream's, and so are the planes.
TEST(AmbisonicFields, AreHeardAlikePlanarAndInterleaved) {
    constexpr int frames = 100;
    const struct {
        int32_t format, order;
        // FuMa stores W at √½ of its AmbiX level, so √2 brings it back.
        float gainOfW;
        // AmbiX orders the first channels W, Y, Z, X and FuMa W, X, Y, Z, so Y is channel 1 or 2.
        int channelOfY;
    } cases[] = {{ambiX, 2, 1, 1}, {fuMa, 1, std::sqrt(2.0f), 2}};
    for (const auto& [format, order, gainOfW, channelOfY] : cases) {
        SCOPED_TRACE(format);
        const int channels = (order + 1) * (order + 1);
        // Channel c takes the samples from c * frames on. With 9 channels at second order,
        // channels 2 to 8 carry noise too, yet the expected sums have no term for them.
        const std::vector<float> planar = signals::noise(channels * frames);
        std::vector<float> interleaved, expected;
        for (int i = 0; i < frames; ++i) {
            for (int c = 0; c < channels; ++c) interleaved.push_back(planar[c * frames + i]);
            const float w = gainOfW * planar[i], y = planar[channelOfY * frames + i];
            for (const float ear : {w + y, w - y})
                expected.push_back(PlainWorld::headroom * ear / 2);
        }

        PlainWorld world;
        qevAudioAmbisonicStream* stream;
        ASSERT_EQ(qevAudio_CreateAmbisonicStream(world.context, SoundWorld::rate, 128, format,
                                                 order, &stream),
                  qevAudioSuccess);
        std::vector<float> stereo(2 * frames);
        EXPECT_EQ(qevAudio_ProcessAmbisonicStreamInterleaved(
                      world.context, stream, interleaved.data(), stereo.data(), frames),
                  qevAudioSuccess);
        EXPECT_THAT(stereo, Pointwise(rounded, expected));

        // Both passes must start from the same state, because their outputs are compared below for
        // exact equality and not within a rounding.
        qevAudio_ResetAmbisonicStream(stream);
        EXPECT_EQ(qevAudio_ProcessNoninterleavedAmbisonicStreamLR(world.context, stream,
                                                                  planar.data(), world.left.data(),
                                                                  world.right.data(), frames),
                  qevAudioSuccess);
        std::vector<float> ears;
        for (int i = 0; i < frames; ++i) ears.insert(ears.end(), {world.left[i], world.right[i]});
        EXPECT_EQ(ears, stereo);
        qevAudio_DestroyAmbisonicStream(stream);
    }
}

/// The field of a sound from (2, 3, −6), which is 6/7 ahead, −2/7 to the left and 3/7 up: the
/// formats' own x, y and z. The second order is √3 xy, √3 yz, (3z² − 1) ÷ 2, √3 xz and
/// √3 (x² − y²) ÷ 2.
struct Encoding {
    int32_t format, order;
    std::vector<float> gains;

    /// Of the samples 1 and −2.
    std::vector<float> field() const {
        // Whole frames follow each other: first all channels for the sample 1, then all of them
        // for −2. First-order AmbiX gives 1, y, z, x, −2, −2y, −2z, −2x.
        std::vector<float> frames = gains;
        for (const float gain : gains) frames.push_back(-2 * gain);
        return frames;
    }
};
// The vector (2, 3, −6) has the length 7. Ahead is −z in the world, which makes x 6/7, and left is
// −x, which makes y −2/7.
constexpr float x = 6 / 7.0f, y = -2 / 7.0f, z = 3 / 7.0f, root3 = std::numbers::sqrt3_v<float>;
const Encoding firstOrder{ambiX, 1, {1, y, z, x}};
const Encoding firstOrderFuMa{fuMa, 1, {std::sqrt(0.5f), x, y, z}};
// For example, (3z² − 1) ÷ 2 is (27/49 − 1) ÷ 2 = −11/49, and (x² − y²) ÷ 2 is (36 − 4) ÷ 98 =
// 16/49. The products start with root3, so they are floats from the left on and no division is one
// of integers.
const Encoding secondOrder{
    ambiX,
    2,
    {1, y, z, x, root3 * -12 / 49, root3 * -6 / 49, -11 / 49.0f, root3 * 18 / 49, root3 * 16 / 49}};

TEST(AmbisonicFields, AreEncodedFromASoundAndItsDirection) {
    for (const Encoding& e : {firstOrder, firstOrderFuMa, secondOrder}) {
        const float sound[] = {1, -2};
        // Nines can't come from the encoding, so a sample that it fails to write shows up.
        std::vector<float> field(2 * e.gains.size(), 9.0f);
        // The direction is passed with its length of 7 while the expected gains are those of a
        // unit vector, so the length must not matter.
        EXPECT_EQ(qevAudio_MonoToAmbisonic(sound, e.format, e.order, field.data(), 2, 2, 3, -6),
                  qevAudioSuccess);
        EXPECT_THAT(field, Pointwise(rounded, e.field())) << e.format << ", order " << e.order;
    }
}

/// By the addition theorem a loudspeaker plays the sum of the Legendre polynomials of the cosine c
/// between it and the sound: 1 + c, and (3c² − 1) ÷ 2 more at second order.
TEST(AmbisonicFields, FeedLoudspeakersByTheirAngleToTheSound) {
    // The cosines to the sound are 1, −1 and 0, the last because 3·2 − 2·3 = 0. Second order thus
    // gives 1 + 1 + 1 = 3 towards the sound and 1 + 0 − ½ = ½ across.
    const qevAudioVector3f_ towards{2, 3, -6}, away{-2, -3, 6}, across{3, -2, 0};
    const struct {
        const Encoding& encoding;
        qevAudioVector3f_ speaker;
        float gain;
    } cases[] = {
        {firstOrder, towards, 2},     {firstOrder, across, 1},   {firstOrder, away, 0},
        {firstOrderFuMa, towards, 2}, {secondOrder, towards, 3}, {secondOrder, across, 0.5f},
    };
    for (const auto& [e, speaker, gain] : cases) {
        float feed[] = {9, 9};
        EXPECT_EQ(qevAudio_RenderAmbisonicSpeakerFeed(e.field().data(), e.format, e.order, feed, 2,
                                                      speaker.x, speaker.y, speaker.z),
                  qevAudioSuccess);
        EXPECT_THAT(feed, Pointwise(rounded, {gain, -2 * gain}))
            << e.format << ", order " << e.order;
    }
}

/// Each recording has one sample of its own, so the output shows their weights. These go evenly
/// with the angle, to the right.
TEST(QuadBinaural, BlendsTheTwoRecordingsAroundTheHeadsYaw) {
    // Recording i belongs to a yaw of 90° times i. Its 1 is at place i of the two stereo frames,
    // so stereo[i] is its weight.
    const float turned[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    const struct {
        const char* what;
        // The yaw comes from x and −z alone, so the 5 upwards changes nothing. 240° is 2⅔ quarter
        // turns: ⅓ of the recording for 180° and ⅔ of that for 270°. A yaw that rounds up to 360°
        // must wrap to the first recording, as there is no fifth. With NAN the output keeps its
        // nines.
        qevAudioVector3f_ forward;
        std::vector<float> weights;
        qevAudioResult result = qevAudioSuccess;
    } cases[] = {
        {"0°", {0, 0, -1}, {1, 0, 0, 0}},
        {"30°, looking up", {1, 5, -root3}, {2 / 3.0f, 1 / 3.0f, 0, 0}},
        {"135°", {1, 0, 1}, {0, 0.5f, 0.5f, 0}},
        {"180°", {0, 0, 1}, {0, 0, 1, 0}},
        {"240°", {-root3, 0, 1}, {0, 0, 1 / 3.0f, 2 / 3.0f}},
        {"330°", {-1, 0, -root3}, {2 / 3.0f, 0, 0, 1 / 3.0f}},
        {"rounded up to 360°", {-1e-9f, 0, -1}, {1, 0, 0, 0}},
        {"no number", {NAN, 0, -1}, {9, 9, 9, 9}, qevAudioError_Unknown},
    };
    for (const auto& [what, forward, weights, result] : cases) {
        float stereo[] = {9, 9, 9, 9};
        EXPECT_EQ(qevAudio_ProcessQuadBinaural(turned[0], turned[1], turned[2], turned[3], 2,
                                               stereo, forward.x, forward.y, forward.z),
                  result)
            << what;
        EXPECT_THAT(stereo, Pointwise(rounded, weights)) << what;
    }
}

/// Against the same sound alone. First order can't follow the phases between the ears far up, so it
/// gives them up where the third still has them.
TEST(AmbisonicFields, AreAsBrightAsTheSoundAheadAndBehind) {
    constexpr int frames = 1024;
    struct Ears {
        double level = 0;          ///< From 1 to 4 kHz, in decibels.
        std::complex<double> turn; ///< From the right to the left ear, around 1.2 kHz.
    };
    // Takes the Fourier transform of both ears at single frequencies, 50 Hz apart, from what the
    // world's buffers hold at the moment.
    const auto listen = [](const SoundWorld& world) {
        Ears ears;
        double power = 0;
        for (double hertz = 1000; hertz <= 4000; hertz += 50) {
            std::complex<double> left, right;
            for (int i = 0; i < frames; ++i) {
                const auto wave = std::polar(1.0, -2 * std::numbers::pi * hertz * i / world.rate);
                left += double(world.left[i]) * wave;
                right += double(world.right[i]) * wave;
            }
            // Equal steps put 20 frequencies between 1 and 2 kHz but 40 between 2 and 4 kHz.
            // Dividing by the frequency makes up for that.
            power += (std::norm(left) + std::norm(right)) / hertz; // each octave counts alike
            // The argument of this product is the left ear's phase minus the right one's. The sum
            // runs over 1000 to 1400 Hz, so its middle is 1200 Hz.
            if (hertz <= 1400) ears.turn += left * std::conj(right);
        }
        ears.level = 10 * std::log10(power);
        return ears;
    };
    const float side = std::sin(std::numbers::pi_v<float> / 4);
    const qevAudioVector3f_ directions[] = {{0, 0, -1}, {side, 0, -side}, {1, 0, 0}, {0, 0, 1}};
    for (const int order : {1, 3}) {
        for (const auto& [x, y, z] : directions) {
            SCOPED_TRACE(testing::Message() << "order " << order << " from " << x << ", " << z);
            SoundWorld world(frames);
            const std::vector<float> click = signals::impulse(frames);
            qevAudio_SetAudioSourcePos(world.context, 0, 10 * x, 10 * y, 10 * z);
            world.render(0, click.data());
            // The decoder below writes into the same two buffers, so the lone sound has to be
            // measured first.
            const Ears alone = listen(world);

            const int channels = (order + 1) * (order + 1);
            std::vector<float> field(channels * frames);
            qevAudio_MonoToAmbisonic(click.data(), ambiX, order, field.data(), frames, x, y, z);
            qevAudioAmbisonicStream* stream;
            ASSERT_EQ(qevAudio_CreateAmbisonicStream(world.context, world.rate, frames, ambiX,
                                                     order, &stream),
                      qevAudioSuccess);
            qevAudio_ProcessAmbisonicStreamInternalLR(world.context, stream, field.data(),
                                                      world.left.data(), world.right.data(), frames,
                                                      channels, true);
            const Ears decoded = listen(world);
            EXPECT_NEAR(decoded.level, alone.level, 3.5);
            // Dividing the two numbers subtracts their phases and keeps the difference between −π
            // and π. At 1.2 kHz, 0.4 radians are about 53 µs between the ears.
            if (order == 3) {
                EXPECT_LT(std::abs(std::arg(decoded.turn / alone.turn)), 0.4);
            }
            qevAudio_DestroyAmbisonicStream(stream);
        }
    }
}

} // namespace
