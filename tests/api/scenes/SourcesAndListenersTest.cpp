/*
 * Covers the settings of sources, listeners and objects through the C calls, then what is heard
 * from them. The first tests write a property and read it back, looking at clamping, at linked
 * values and at refused input that must leave the old value in place. The audio tests fill their
 * buffers with ones, so that added silence, overwriting and an untouched buffer can be told apart,
 * or compare the levels of a played sine. The last test guards the parent links of objects against
 * loops.
 */
#include <array>
#include <limits>

#include "api/World.h"
#include "engine/HeardScene.h"

namespace {

using testing::Each;
using testing::ElementsAre;

constexpr float notANumber = std::numeric_limits<float>::quiet_NaN();

TEST(SourcesAndListeners, KeepTheirNumbers) {
    World world;
    // Sets one property and reads one, which may be another, to show how the two depend on each
    // other.
    struct Step {
        uint32_t set;
        float value;
        uint32_t read;
        float expected;
    };

    // The steps share one source, so their order matters. With the maximum at 250, raising the
    // minimum to 300 pulls the maximum up to 300; asking for a maximum of 100 afterwards stops at
    // the minimum and still reads 300.
    for (const Step& s : {
             Step{3, 4, 2, 2},
             {2, -1, 3, 0}, // diameter and radius
             {5, -1, 5, 0},
             {9, -1, 9, -1}, //
             {6, 94, 6, 94}, // dB
             {8, 250, 7, 0},
             {7, 300, 8, 300}, // the range
             {8, 100, 8, 300},
             {7, -1, 7, 0}, //
             {10, -1, 10, -1},
             {11, -1, 11, 0}, //
             {12, 3, 12, 3},
         }) {
        // No step expects -7, so a read that writes nothing is noticed.
        float value = -7;
        EXPECT_EQ(qevAudio_SourceSetPropertyf(world.source, s.set, s.value), 0) << s.set;
        EXPECT_EQ(qevAudio_SourceGetPropertyf(world.source, s.read, &value), 0) << s.read;
        EXPECT_NEAR(value, s.expected, 1e-5) << s.set << " to " << s.value;
    }
    // The numbers don't behave as they do for a source: 7 and 8 keep a negative value here, while
    // a source turns a negative 7 into 0.
    for (const Step& s : {Step{2, 0.5f, 3, 1},
                          {6, -3, 6, -3},
                          {7, -1, 7, -1},
                          {8, -1, 8, -1},
                          {9, -1, 9, 0},
                          {10, -1, 10, 0}}) {
        float value = -7;
        EXPECT_EQ(qevAudio_ListenerSetPropertyf(world.listener, s.set, s.value), 0) << s.set;
        EXPECT_EQ(qevAudio_ListenerGetPropertyf(world.listener, s.read, &value), 0) << s.read;
        EXPECT_EQ(value, s.expected) << s.set << " to " << s.value;
    }

    float value = 0;
    for (uint32_t unknown : {0, 1, 4, 13})
        EXPECT_EQ(qevAudio_SourceSetPropertyf(world.source, unknown, 1),
                  qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_ListenerGetPropertyf(world.listener, 11, &value),
              qevAudioError_InvalidParam);
    // A refused value must not replace the 3 that the last step stored.
    EXPECT_EQ(qevAudio_SourceSetPropertyf(world.source, 12, notANumber),
              qevAudioError_InvalidParam);
    qevAudio_SourceGetPropertyf(world.source, 12, &value);
    EXPECT_EQ(value, 3);
}

TEST(SourcesAndListeners, KeepTheirPoses) {
    World world;
    std::array<float, 16> pose{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 1}, read{};
    EXPECT_EQ(qevAudio_ListenerSetTransform(world.listener, pose.data()), 0);
    // One bad element is enough to refuse the whole matrix; the read below still finds the 15 of
    // the first call.
    pose[14] = notANumber;
    EXPECT_EQ(qevAudio_ListenerSetPropertyfv(world.listener, 0, pose.data()),
              qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_ListenerGetPropertyfv(world.listener, 0, read.data()), 0);
    // The fourth element of each group of four isn't kept: 4, 8, 12 and the final 1 come back as
    // 0.
    EXPECT_THAT(read, ElementsAre(1, 2, 3, 0, 5, 6, 7, 0, 9, 10, 11, 0, 13, 14, 15, 0));

    const float centre[] = {1, 2, 3}, velocity[] = {4, 5, 6};
    float vector[3];
    // Both vectors are set before the centre is read, so storing them in the same place would
    // show.
    qevAudio_SourceSetPropertyfv(world.source, qevAudioVectorProperty_Center, centre);
    qevAudio_SourceSetPropertyfv(world.source, qevAudioVectorProperty_Velocity, velocity);
    qevAudio_SourceGetPropertyfv(world.source, qevAudioVectorProperty_Center, vector);
    EXPECT_THAT(vector, ElementsAre(1, 2, 3));
    EXPECT_EQ(qevAudio_SourceSetPropertyfv(world.source, 2, centre), qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_ObjectSetPropertyfv(world.object, qevAudioVectorProperty_Velocity, centre),
              qevAudioError_InvalidParam);
}

TEST(SourcesAndListeners, TellAHeadFromADirectivity) {
    World world;
    // Two distinct addresses stand for the handles. The test just compares them and has no real
    // data behind them.
    char places[2];
    const auto hrtf = reinterpret_cast<qevAudioHRTF>(&places[0]);
    const auto directivity = reinterpret_cast<qevAudioHRTF>(&places[1]);
    qevAudio_ListenerSetHRTF(world.listener, hrtf);
    qevAudio_ListenerSetDTF(world.listener, directivity);
    qevAudioHRTF read = nullptr;
    EXPECT_EQ(qevAudio_ListenerGetHRTF(world.listener, &read), 0);
    EXPECT_EQ(read, hrtf);
    EXPECT_EQ(qevAudio_ListenerGetDTF(world.listener, &read), 0);
    EXPECT_EQ(read, directivity);
}

TEST(SourcesAndListeners, TakeOnlyChannelsThatMakeSense) {
    World world;
    struct Case {
        uint32_t layout;
        uint64_t count;
        bool source, listener;
    };
    // A layout may suit one side alone: 3 with two channels is accepted for a listener but not for
    // a source. The last two cases pair a valid layout with a count of zero and with one far too
    // large.
    for (const Case& c : {Case{1, 1, true, true},
                          {7, 16, true, true},
                          {3, 2, false, true},
                          {0, 1, false, false},
                          {8, 1, false, false},
                          {7, 0, false, false},
                          {7, uint64_t(1) << 60, false, false}}) {
        const qevAudioSourceConfiguration configuration{1, 0, c.layout, 0, c.count};
        qevAudioSource source;
        qevAudioListener listener;
        EXPECT_EQ(qevAudio_CreateSource(world.context, &source, &configuration),
                  c.source ? qevAudioSuccess : qevAudioError_InvalidParam)
            << c.layout;
        EXPECT_EQ(qevAudio_CreateListener(world.context, &listener, &configuration),
                  c.listener ? qevAudioSuccess : qevAudioError_InvalidParam)
            << c.layout;
    }

    // The layout wins over a count that contradicts it: 2 is passed in and 6 is read back.
    qevAudioListenerConfiguration configuration{63, 0, qevAudioChannelLayout_Surround51, 0, 2};
    qevAudioListener listener;
    qevAudio_CreateListener(world.context, &listener, &configuration);
    qevAudio_GetListenerConfiguration(listener, &configuration);
    EXPECT_EQ(configuration.channelLayout, uint32_t(qevAudioChannelLayout_Surround51));
    EXPECT_EQ(configuration.channelCount, 6u);
}

TEST(SourcesAndListeners, AreSilentBeforeTheFirstUpdate) {
    World world;
    std::array<float, 8> samples, left, right;
    const auto reset = [&] {
        // Ones reveal what a call did: adding silence keeps them, overwriting with silence makes
        // them 0.
        for (auto* block : {&samples, &left, &right}) block->fill(1);
    };
    float* channels[] = {left.data(), right.data()};
    qevAudioBuffer planar{2, 4, nullptr, channels};

    reset();
    EXPECT_EQ(qevAudio_SourceWriteInterleaved(world.source, 1, 8, samples.data()), qevAudioSuccess);
    EXPECT_EQ(qevAudio_ListenerReadInterleaved(world.listener, 2, 4, samples.data()),
              qevAudioSuccess);
    EXPECT_THAT(samples, Each(1)) << "a listener's read adds";
    EXPECT_EQ(qevAudio_ListenerRead(world.listener, &planar), qevAudioSuccess);
    EXPECT_THAT(right, Each(1));

    reset();
    EXPECT_EQ(qevAudio_SourceReadWriteInterleaved(world.source, world.listener, 1, 2, 4,
                                                  left.data(), samples.data()),
              qevAudioError_InvalidParam)
        << "it has no output of its own";
    EXPECT_THAT(samples, Each(1));
    qevAudio_SourceSetFlag(world.source, qevAudioSourceFlag_OwnOutput, true);
    EXPECT_EQ(qevAudio_SourceReadWriteInterleaved(world.source, world.listener, 1, 2, 4,
                                                  left.data(), samples.data()),
              qevAudioSuccess);
    EXPECT_THAT(samples, Each(0)) << "a source's read overwrites";

    // Two unusable buffers follow, first with one channel where the listener has two, then with
    // neither an interleaved nor a planar pointer. Both must be refused before a sample is
    // written.
    reset();
    planar.channelCount = 1;
    EXPECT_EQ(qevAudio_ListenerRead(world.listener, &planar), qevAudioError_InvalidParam);
    planar = {2, 4, nullptr, nullptr};
    EXPECT_EQ(qevAudio_ListenerRead(world.listener, &planar), qevAudioError_InvalidParam);
    EXPECT_THAT(left, Each(1));

    qevAudio_SourceSetFlag(world.source, qevAudioSourceFlag_SourceDirectIR, true);
    qevAudioSourceDirectIR directIR{left.data(), 8, right.data(), 8, 0, 0, 0};
    // There is no response before an update. The call has to say so and leave the arrays as they
    // are.
    EXPECT_EQ(qevAudio_SourceGetDirectIR(world.source, world.listener, &directIR),
              qevAudioError_Unknown);
    EXPECT_THAT(left, Each(1));
}

/// The source is 3 m away, which is x = 2 m beyond its range's minimum. Each mode follows another
/// on the same source. Levels are compared with the first, so the air's share cancels and only
/// rounding is left.
TEST(Sources, FadeWithDistanceInTheModeThatWasSetLast) {
    HeardScene s(qevAudioContextFlag_IndirectPaths);
    const qevAudioSource source = s.addSource({0, 0, -3});
    const qevAudioListener listener = s.addListener();
    qevAudio_SourceSetPropertyf(source, qevAudioSourceProperty_RangeMin, 1);
    qevAudio_SourceSetPropertyf(source, qevAudioSourceProperty_RangeMax, 1001);
    // The update has to come between setting the mode and playing, so that the sound is rendered
    // with the new mode.
    const auto levelIn = [&](uint32_t mode, qevAudioAttenuationCurve curve) {
        EXPECT_EQ(qevAudio_SourceSetAttenuation(source, mode, curve), qevAudioSuccess) << mode;
        s.update();
        return signals::amplitude(s.play(source, listener, signals::sine(9600))[0]);
    };
    const double full = levelIn(qevAudioSourceAttenuation_None, nullptr);

    // The curve gets the distance beyond the minimum, not the full 3 m: 400 * 2 / (1001 - 1) =
    // 0.8, whereas 3 would give 1.2.
    const qevAudioAttenuationCurve own = [](float min, float max, float x) {
        return 400 * x / (max - min);
    };
    // With x = 2 the gains are 1 / (1 + x) = 1/3 for the inverse, 1 / (1 + x * x) = 1/5 for the
    // inverse squared and the square root of that for the natural mode. Had the inverse squared
    // mode asked the curve, it would give 0.8 again.
    const struct {
        uint32_t mode;
        qevAudioAttenuationCurve curve;
        double gain;
    } cases[] = {
        {qevAudioSourceAttenuation_Inverse, nullptr, 1.0 / 3},
        {qevAudioSourceAttenuation_Curve, own, 0.8},
        {qevAudioSourceAttenuation_InverseSquared, own, 1.0 / 5}, // which doesn't ask the curve
        {qevAudioSourceAttenuation_Natural, nullptr, 1 / std::sqrt(5)},
    };
    for (const auto& [mode, curve, gain] : cases)
        EXPECT_NEAR(levelIn(mode, curve) / full, gain, 1e-4 * gain) << "mode " << mode;
}

TEST(Objects, CannotBeTheirOwnAncestors) {
    World world;
    qevAudioObject child, grandchild, parent;
    qevAudio_CreateObject(world.context, &child, nullptr);
    qevAudio_CreateObject(world.context, &grandchild, nullptr);
    EXPECT_EQ(qevAudio_ObjectSetParent(child, world.object), 0);
    EXPECT_EQ(qevAudio_ObjectSetParent(grandchild, child), 0);
    // world.object is the grandparent of grandchild, so this link would close a loop over two
    // steps; looking at the direct parent alone wouldn't find it.
    EXPECT_EQ(qevAudio_ObjectSetParent(world.object, grandchild), qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_ObjectSetParent(child, child), qevAudioError_InvalidParam);
    qevAudio_ObjectGetParent(world.object, &parent);
    EXPECT_EQ(parent, nullptr);
    // Detaching child breaks the chain, and the link that was refused above becomes valid.
    EXPECT_EQ(qevAudio_ObjectSetParent(child, nullptr), 0);
    EXPECT_EQ(qevAudio_ObjectSetParent(world.object, grandchild), 0);
}

} // namespace
