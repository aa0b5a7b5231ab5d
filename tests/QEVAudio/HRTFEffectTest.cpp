#include "QEVAudio/QEVAudio_HRTFEffect.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "QEVAudio/hrtf/UnitHRTFDataSet.h"

namespace QevHQ {
namespace {

using testing::Each;
using testing::FloatNear;

using Signal = std::vector<float>;
using Vector = QEV::Vector3<float>;

constexpr int kBlock = 1024;
constexpr int kFade = 256;

struct Rendered {
    Signal ears[2];
    Signal field; ///< Of the reflections: W, Y, Z and X after each other.
};

/// A listener with a flat HRTF, whose filters are 1 at tap 0, stands in a room of 8 × 3 × 5 m whose
/// walls return a quarter, with a source that doesn't fade with distance.
class HRTFEffectTest : public testing::Test {
protected:
    HRTFEffectTest() {
        int index = 0;
        context.dataSets.init(48000);
        context.dataSets.registerDataSet(&hrtf.set, &index);
        context.dataSets.setDataSetIndex(index);
        for (Room::Bands& bands : context.room.bandReflectance) bands.fill(1.0f);
        context.reflectionJitter = false;
        voice.settings.attenuation.rangeMin = 999.0f;
        voice.settings.attenuation.rangeMax = 1000.0f;
        voice.setBlendLength(kFade);
    }

    Rendered render(const Signal& input, bool update = true) {
        Rendered result{{Signal(kBlock, 9.0f), Signal(kBlock, 9.0f)}, Signal(4 * kBlock)};
        voice.process(input.data(), result.ears[0].data(), result.ears[1].data(), &ring, kBlock,
                      update);
        ring.drain(result.field.data(), kBlock);
        return result;
    }

    const UnitHRTFDataSet hrtf;
    HRTFContext context;
    HRTFEffect voice{context};
    AmbisonicAcousticPathRingBuffer ring{48000};
};

Signal impulseAt(int sample, float gain) {
    Signal signal(kBlock);
    signal[sample] = gain;
    return signal;
}

TEST_F(HRTFEffectTest, ReachesEachEarInItsTime) {
    struct Case {
        const char* from;
        Vector position;
        int left, right;
    };
    context.listener.setOrientation({1, 2, 3}, {1, 0, 0}, {0, 1, 0});
    for (const auto& [from, position, left, right] : {
             Case{"the right", {1, 2, -2}, 34, 6},
             Case{"the left", {1, 2, 8}, 6, 34},
             Case{"the front", {6, 2, 3}, 17, 17},
             Case{"above", {1, 7, 3}, 17, 17},
         }) {
        SCOPED_TRACE(from);
        voice.reset();
        voice.setPosition(position);
        const Rendered heard = render(impulseAt(0, 1.0f));
        EXPECT_THAT(heard.ears[0], testing::Pointwise(FloatNear(1e-6f), impulseAt(left, 0.4f)));
        EXPECT_THAT(heard.ears[1], testing::Pointwise(FloatNear(1e-6f), impulseAt(right, 0.4f)));
    }
}

TEST_F(HRTFEffectTest, ReflectionsComeFromTheirImages) {
    voice.setReflectionsEnabled(true);
    voice.setPosition({1, 0, 2});
    Signal field[4];
    for (int block = 0; block < 2; ++block) {
        const Rendered heard = render(block == 0 ? impulseAt(0, 1.0f) : Signal(kBlock));
        for (int c = 0; c < 4; ++c) {
            const auto channel = heard.field.begin() + c * kBlock;
            field[c].insert(field[c].end(), channel, channel + kBlock);
        }
    }
    const float gain = -0.25f / 3.14159265f;
    for (const Vector image : {Vector{7, 0, 2}, {-9, 0, 2}, {1, 0, 3}, {1, 0, -7}}) {
        const float distance = image.length();
        const long sample = std::lround((distance - std::sqrt(5.0)) / 343 * 48000);
        EXPECT_NEAR(field[0][sample], gain, 1e-6f);
        EXPECT_NEAR(field[1][sample], gain * -image.x / distance, 1e-6f);
        EXPECT_NEAR(field[2][sample], 0.0f, 1e-6f);
        EXPECT_NEAR(field[3][sample], gain * image.z / distance, 1e-6f);
    }
}

TEST_F(HRTFEffectTest, ReflectionsThatEndFadeOut) {
    const Signal ones(kBlock, 1.0f);
    voice.setReflectionsEnabled(true);
    voice.setPosition({1, 0.5f, 2});
    for (int block = 0; block < 8; ++block) render(ones);
    float last = render(ones).field[kBlock - 1];
    ASSERT_LT(last, -0.1f);

    voice.setReflectionsEnabled(false);
    const float allPaths = 6 * 0.25f / 3.14f + 18 * 0.0625f / 9.86f;
    for (int block = 0; block < 8; ++block) {
        const Rendered heard = render(ones);
        for (int i = 0; i < kBlock; ++i) {
            ASSERT_NEAR(heard.field[i], last, allPaths / kFade) << block << ", " << i;
            last = heard.field[i];
        }
    }
    EXPECT_NEAR(last, 0.0f, 1e-6f);
    EXPECT_EQ(ring.pending(), 0);
}

/// The host has faded the input with the distance. The reflections undo that.
TEST_F(HRTFEffectTest, ReflectionsOfMovingSourcesDoNotStep) {
    const Signal ones(kBlock, 1.0f);
    voice.settings.attenuation = {0.0f, 1.0f, 101.0f};
    voice.setReflectionsEnabled(true);
    voice.setPosition({1, 0.5f, 1.5f});
    for (int block = 0; block < 8; ++block) render(ones);
    float last = render(ones).field[kBlock - 1];
    const float before = last;

    voice.setPosition({1, 0.5f, 2});
    for (int block = 0; block < 8; ++block) {
        const Rendered heard = render(ones);
        for (int i = 0; i < kBlock; ++i) {
            ASSERT_NEAR(heard.field[i], last, std::abs(before) / kFade) << block << ", " << i;
            last = heard.field[i];
        }
    }
    EXPECT_GT(std::abs(last), 1.1f * std::abs(before));
}

// What is left of a sine when its own oscillation is taken away shows steps in level and time.
TEST_F(HRTFEffectTest, MovesThroughTheHeadWithoutClicks) {
    context.dataSets.setDataSetIndex(0);
    const double step = 2 * 3.14159265 * 500 / 48000;
    Signal heard;
    for (int block = 0; block < 40; ++block) {
        Signal sine(kBlock);
        for (int i = 0; i < kBlock; ++i) sine[i] = float(std::sin((block * kBlock + i) * step));
        voice.setPosition({0.2f * float(block - 20), 0.01f, 0}); // 9.4 m/s
        const Rendered now = render(sine);
        heard.insert(heard.end(), now.ears[0].begin(), now.ears[0].end());
    }
    for (size_t i = 1000; i + 1 < heard.size(); ++i) {
        const double oscillation = 2 * std::cos(step) * heard[i] - heard[i - 1];
        ASSERT_NEAR(heard[i + 1], oscillation, 0.004) << i;
    }
}

// The reference distance of a room of 8 × 3 × 5 m is 2.667 m, and its walls are silent here.
TEST_F(HRTFEffectTest, LevelsFollowTheDistance) {
    context.room.bandReflectance = {};
    const float at3Metres = 0.25f / std::sqrt(4.0f + 0.0625f); // range 1 to 101 m
    voice.settings.attenuation = {0.0f, 1.0f, 101.0f};
    voice.settings.gain = 0.5f;
    voice.settings.reverbSendLevel = 2.0f;
    voice.setPosition({0, 0, 3});

    render(Signal(kBlock));
    EXPECT_FLOAT_EQ(voice.overallGain(), 0.5f);
    EXPECT_FLOAT_EQ(voice.reverbSendGain(), 16.0f / 6 / 3 / at3Metres * context.room.meanLevel());
    voice.settings.attenuated = true;
    render(Signal(kBlock));
    EXPECT_FLOAT_EQ(voice.overallGain(), 0.5f * at3Metres);
    EXPECT_FLOAT_EQ(voice.reverbSendGain(), 16.0f / 6 / 3 * context.room.meanLevel());
}

/// The listener is 4.9 m away from the room's corners. Its walls are silent, so its level falls
/// with the distance. A step of 1 % of the way takes 2 % of the level at most, however steep the
/// sound's own curve is.
TEST_F(HRTFEffectTest, FadesOutOfTheBoxWithoutSteps) {
    context.room.bandReflectance = {};
    voice.settings.attenuated = true;
    const DistanceAttenuation cases[] = {
        {0, 1, 5}, {0, 1, 10.5f}, {0, 1, 250}, {0, 9.5f, 50}, {20, 1, 50}};
    for (const auto& attenuation : cases) {
        SCOPED_TRACE(testing::Message() << attenuation.radius << ' ' << attenuation.rangeMax);
        voice.settings.attenuation = attenuation;
        const auto sentFrom = [&](float metresToSurface) {
            const float metres = attenuation.radius + metresToSurface;
            voice.setPosition({0, 0, metres});
            render(Signal(kBlock));
            return metres * voice.reverbSendGain();
        };
        const float inside = sentFrom(2);
        EXPECT_FLOAT_EQ(sentFrom(4.9f), inside);
        float last = inside;
        for (float metres = 4.9f; metres < 510; metres *= 1.01f) {
            const float sent = sentFrom(metres);
            ASSERT_LE(sent, 1.0001f * last) << metres;
            ASSERT_GT(sent, last - 0.025f * inside) << metres;
            last = sent;
        }
        EXPECT_LT(last, 0.01f * inside);

        // An application that fades the input by the same curve hears the same.
        const float end = 0.9f * attenuation.rangeMax;
        const float byEngine = sentFrom(end);
        voice.settings.attenuated = false;
        EXPECT_NEAR(sentFrom(end) * attenuation.gain(attenuation.radius + end) / byEngine, 1, 1e-4);
        voice.settings.attenuated = true;
    }
}

/// The box's walls are silent, so its level falls with the distance. What is 7 m away is at its far
/// end first. Then the listener stands outside, with a source nearby, or far away in the box.
TEST_F(HRTFEffectTest, FadesNothingWithinABoxThatStaysInItsPlace) {
    context.room.bandReflectance = {};
    context.room.hasPosition = true;
    voice.settings.attenuation = {};
    voice.settings.attenuated = true;
    const auto sentFrom = [&](float metres, float centre) {
        context.room.position = {centre, 0, 0};
        voice.setPosition({metres, 0, 0});
        render(Signal(kBlock));
        return metres * voice.reverbSendGain();
    };
    EXPECT_FLOAT_EQ(sentFrom(7, 3), sentFrom(2, 3));
    EXPECT_FLOAT_EQ(sentFrom(2, 20), sentFrom(2, 3));
    EXPECT_NEAR(sentFrom(20, 20) / sentFrom(2, 3), 0.5f, 0.01f);
}

/// A player who stands still may be in a box twice as large a second later.
TEST_F(HRTFEffectTest, KeepsWhatIsFarBeyondItsRangeWhileTheBoxChanges) {
    context.room.bandReflectance = {};
    voice.settings.attenuated = true;
    voice.settings.attenuation = {0, 1, 20};
    voice.setPosition({0, 0, 60});
    const auto sentInto = [&](float depth) {
        context.room.depth = depth;
        context.room.dirty = true;
        render(Signal(kBlock));
        return voice.reverbSendGain();
    };
    EXPECT_GT(sentInto(20) / sentInto(40), 0.25f);
}

/// A minimum distance of 500 m is for what should be heard from everywhere.
TEST_F(HRTFEffectTest, IsTwiceAsLoudInATracedRoomAtMost) {
    voice.settings.attenuation = {};
    const auto heardFrom = [&](float metres, float minDistance) {
        const float gain = std::min(1.0f, minDistance / metres);
        voice.settings.host = {1.0f, gain};
        voice.setPosition({0, 0, metres});
        render(Signal(kBlock));
        return gain * voice.tracedSendGain();
    };
    const float usual = heardFrom(1, 1);
    EXPECT_NEAR(heardFrom(40, 1) / usual, 1, 0.02);
    EXPECT_NEAR(heardFrom(3, 10) / usual, std::cbrt(3), 0.02);
    EXPECT_NEAR(heardFrom(40, 0.25f) / usual, 0.25, 0.01);
    EXPECT_NEAR(heardFrom(40, 500) / usual, 2, 0.02);

    // Also at once, when a script makes it louder.
    heardFrom(40, 1);
    voice.settings.host->gain = 1;
    render(Signal(kBlock), false);
    EXPECT_NEAR(voice.tracedSendGain() / usual, 2, 0.02);
}

TEST_F(HRTFEffectTest, RefreshesInItsFirstBlockAndThenOnRequest) {
    // Without a position the input passes.
    EXPECT_EQ(render(impulseAt(0, 1.0f), false).ears[0], impulseAt(0, 1.0f));

    struct Case {
        Vector position;
        bool update;
        int left;
    };
    for (const auto& [position, update, left] :
         {Case{{5, 0, 0}, false, 34}, {{-5, 0, 0}, false, 34}, {{-5, 0, 0}, true, 6}}) {
        voice.setPosition(position);
        Signal late = impulseAt(kFade, 1.0f); // after the fade
        EXPECT_NEAR(render(late, update).ears[0][kFade + left], 0.4f, 1e-6f);
    }
    EXPECT_EQ(voice.irLength(), 128);
    voice.reset();
    EXPECT_EQ(render(impulseAt(0, 1.0f), false).ears[0], impulseAt(0, 1.0f));
}

TEST_F(HRTFEffectTest, StaysFiniteWhereThereIsNoPlace) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    const float infinity = std::numeric_limits<float>::infinity();
    context.dataSets.setDataSetIndex(0);
    voice.settings.directivity = true;
    voice.settings.attenuated = true;
    voice.setReflectionsEnabled(true);
    const auto finite = testing::Truly([](float x) { return std::isfinite(x); });
    for (const Vector position : {Vector{nan, 0, 0},
                                  {1, 1, nan},
                                  {infinity, 0, 0},
                                  {0, -infinity, 1},
                                  {1e30f, 0, 0},
                                  {0, 0, 0}}) {
        voice.setPosition(position);
        const Rendered heard = render(Signal(kBlock, 1.0f));
        EXPECT_THAT(heard.ears[0], Each(finite));
        EXPECT_THAT(heard.ears[1], Each(finite));
        EXPECT_THAT(heard.field, Each(finite));
        EXPECT_TRUE(std::isfinite(voice.reverbSendGain()));
    }
}

} // namespace
} // namespace QevHQ
