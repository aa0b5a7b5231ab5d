/*
 * Checks numerically what listeners hear. A test builds a scene, changes it, calls update to hand
 * the change to the renderer, and then uses play to write blocks to a source and read the same
 * number of frames from a listener. Order matters: a change is heard only after an update, and
 * each read moves the stream on, so tests often read silence first to flush old sound. At 48000
 * frames a second and 344 m/s a metre takes about 139.5 frames, from which the expected onsets
 * follow. Amplitudes are compared with levelAtTwoMetres, and clicks are found as steps steeper
 * than a sine allows.
 */
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "engine/AudioSceneResultSet.h"
#include "engine/HeardScene.h"
#include "hrtf/DefaultHRTF.h"
#include "platform/AllocationCount.h"

using namespace qeva;
using namespace signals;
using math::Vector4;
using testing::Each;

namespace {

// Ahead is towards negative z and right is towards positive x. A unit is a metre unless the
// scene's unitScale differs from 1.
const Vector4 twoMetresAhead(0, 0, -2);
// Half a turn about the y axis: x and z change sign, so what was on the right is now on the left.
const math::AffineTransform::Basis turnedRound{{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}};

/// 1.02 ÷ √(1 + 2²) in harmonic 0, which is 1 ÷ √4π.
constexpr double levelAtTwoMetres = 0.128;

/// A source two metres ahead of a first-order listener, in the open.
struct OpenAir : HeardScene {
    OpenAir() : HeardScene(qevAudioContextFlag_IndirectPaths) {}

    // Harmonic 0 has no direction, so the result depends on distance and gain but not on where the
    // source lies. Each call also moves the stream on by the given frames, 0.2 s by default, so
    // repeated calls are not independent.
    double level(size_t frames = 9600) {
        return amplitude(play(source, listener, sine(frames))[0]);
    }

    // The base class is complete before these initialisers run, so they may already call its
    // methods. The source is added before the listener, in the order of declaration.
    GeometricAudioSource* source = addSource(twoMetresAhead);
    GeometricAudioListener* listener = addListener();
};

// The listener is turned to show that an ambisonic field ignores its orientation: the source at
// negative z must still give a negative third channel.
TEST(Hearing, ASourceAheadInAmbisonics) {
    OpenAir s;
    s.listener->transform.basis = turnedRound; // the field stays in the scene's axes
    s.update();
    const auto heard = s.play(s.source, s.listener, sine(9600));
    EXPECT_NEAR(amplitude(heard[0]), levelAtTwoMetres, 0.00128);
    // The harmonic along z is √3 times harmonic 0 in this normalisation, and negative because the
    // source lies at negative z. Comparing sample by sample also proves that both have the same
    // delay.
    for (size_t n = 0; n < heard[0].size(); ++n)
        ASSERT_NEAR(heard[2][n], -1.732051f * heard[0][n], 1e-6f) << n;
    // The source is on the z axis, so the harmonics along the two other axes have to be exactly 0,
    // not just small.
    EXPECT_THAT(heard[1], Each(0));
    EXPECT_THAT(heard[3], Each(0));
}

// Two metres take 2 / 344 × 48000 = 279 frames. Convolution adds 256 more, so a delayed and
// convolved pulse begins at 535. The last row shows that loudspeakers stay at 279 even when
// partitioned convolution is allowed.
TEST(Hearing, SoundArrivesAfterItsTravelTime) {
    const struct {
        uint32_t layout, channels;
        bool isDelayed;
        size_t onset;
        /// Then all but loudspeakers hear 256 frames later,
        bool mayBeConvolved = false;
        uint32_t withoutFlag = 0; ///< and so also what isn't convolved
    } cases[] = {{qevAudioChannelLayout_SphericalHarmonics, 4, true, 279},
                 {qevAudioChannelLayout_SphericalHarmonics, 4, false, 0},
                 {qevAudioChannelLayout_Binaural, 2, false, 256},
                 {qevAudioChannelLayout_SphericalHarmonics, 4, true, 279 + 256, true},
                 {qevAudioChannelLayout_SphericalHarmonics, 4, false, 256, true},
                 {qevAudioChannelLayout_SphericalHarmonics, 4, true, 279 + 256, true,
                  qevAudioSourceFlag_Convolution},
                 {qevAudioChannelLayout_Stereo, 2, true, 279, true}};
    for (const auto& [layout, channels, isDelayed, expected, mayBeConvolved, without] : cases) {
        HeardScene s;
        s.setFlag(qevAudioContextFlag_PartitionedIR, mayBeConvolved);
        auto* source = s.addSource(twoMetresAhead);
        qevAudio_SourceSetFlag(source, without, false);
        auto* listener = s.addListener({}, 0, layout, channels);
        qevAudio_SourceSetFlag(source, qevAudioSourceFlag_PropagationDelay, isDelayed);
        s.update();
        // Where partitioned convolution is allowed, values up to 1e-5 ahead of the pulse count as
        // silence. Elsewhere the samples before it must be exactly 0.
        const float rounding = mayBeConvolved ? 1e-5f : 0;
        EXPECT_EQ(onset(s.play(source, listener, impulse(1024))[0], 0, rounding), expected);
    }
}

// Allowing convolution makes the path 256 frames longer while a tone is sounding. The listener has
// to move over to it without a step, and afterwards the full 279 + 256 frames must be in force.
TEST(Hearing, AnAmbisonicListenerGlidesWhenConvolutionIsAllowed) {
    OpenAir s;
    qevAudio_SourceSetFlag(s.source, qevAudioSourceFlag_Convolution, false);
    s.update();
    // 4800 frames are 100 whole periods at 1000 Hz, so the next sine goes on in phase and any step
    // heard later comes from the renderer.
    s.play(s.source, s.listener, sine(4800));
    s.setFlag(qevAudioContextFlag_PartitionedIR, true);
    s.update();
    // The last argument is the number of frames in a read. Reads of 1000 frames don't line up with
    // the convolution's 256.
    const Samples heard = s.play(s.source, s.listener, sine(96000), 1000)[0];
    // A sine of amplitude A changes by at most A × 2π × f / rate from one sample to the next, here
    // 0.128 × 0.131 = 0.0168. Any larger step is a click.
    const double steepest = levelAtTwoMetres * 2 * std::numbers::pi * 1000 / rate;
    for (size_t n = 1; n < heard.size(); ++n)
        ASSERT_LT(std::abs(heard[n] - heard[n - 1]), 1.01 * steepest) << n;
    // Half a second of silence lets the tone die away, or its remains would be taken for the onset
    // of the impulse.
    s.play(s.source, s.listener, Samples(24000));
    EXPECT_EQ(onset(s.play(s.source, s.listener, impulse(1024))[0], 0, 1e-5f), 279u + 256);
}

// The mono listener at the same place gives the reference, so the two gains depend on the panning
// alone and not on distance or level.
TEST(Hearing, LoudspeakersTurnWithTheListener) {
    HeardScene s;
    auto* source = s.addSource({2, 0, 0});
    auto* mono = s.addListener({}, 0, qevAudioChannelLayout_Mono, 1);
    auto* stereo = s.addListener({}, 0, qevAudioChannelLayout_Stereo, 2);
    s.update();
    const double whole = amplitude(s.play(source, mono, sine(9600))[0]);
    auto heard = s.play(source, stereo, sine(9600));
    EXPECT_NEAR(amplitude(heard[0]) / whole, 0.09, 0.01);
    EXPECT_NEAR(amplitude(heard[1]) / whole, 0.97, 0.01);

    // The same sine again, so the turn is a straight line between the two ears of before.
    const auto before = s.play(source, stereo, sine(1920));
    // After half a turn the source on the right is on the left, so the two channels must swap
    // their gains.
    stereo->transform.basis = turnedRound;
    s.update();
    heard = s.play(source, stereo, sine(1920), 100);
    for (size_t n = 0; n < 1920; ++n) {
        // The turn takes 960 frames, which is 20 ms, and then holds. At frame 480 the left channel
        // is halfway: the mean of what both channels played in the block before.
        const float turned = std::min(float(n) / 960, 1.0f);
        ASSERT_NEAR(heard[0][n], std::lerp(before[0][n], before[1][n], turned), 0.003f) << n;
    }
    EXPECT_NEAR(amplitude(heard[0]) / whole, 0.97, 0.01);
    EXPECT_NEAR(amplitude(heard[1]) / whole, 0.09, 0.01);
}

// Each call builds its own scene, so the exact comparisons below also need noise to give the same
// samples whenever it is called with the same arguments.
TEST(Hearing, TwoEarsTurnWithTheHeadWhateverTheChannels) {
    const auto hear = [](uint64_t channels, const math::AffineTransform::Basis& axes) {
        HeardScene s;
        auto* source = s.addSource({2, 0, 0});
        auto* listener = s.addListener({}, 0, qevAudioChannelLayout_Binaural, channels);
        listener->transform.basis = axes;
        s.update();
        return s.play(source, listener, noise(4800));
    };
    const auto ears = hear(2, {}), wide = hear(3, {}), turned = hear(2, turnedRound);
    EXPECT_GT(energy(ears[1]), 5 * energy(ears[0]));
    EXPECT_GT(energy(turned[0]), 5 * energy(turned[1]));
    // A third channel must not change the two ears in any bit, and it stays silent itself.
    EXPECT_EQ(wide[0], ears[0]);
    EXPECT_EQ(wide[1], ears[1]);
    EXPECT_THAT(wide[2], Each(0));
}

// Nothing is read between the updates, so the renderer never plays the first orientation. If it
// kept the older state, the right ear would be the louder one.
TEST(Hearing, FollowsTheLaterOfTwoUpdatesBetweenReads) {
    for (const bool isConvolved : {false, true}) {
        HeardScene s;
        s.setFlag(qevAudioContextFlag_PartitionedIR, isConvolved);
        auto* source = s.addSource({2, 0, 0});
        auto* listener = s.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
        s.update();
        listener->transform.basis = turnedRound;
        s.update();
        const auto ears = s.play(source, listener, noise(4800));
        EXPECT_GT(energy(ears[0]), 5 * energy(ears[1])) << isConvolved;
    }
}

// The source is 4 units away, which at a unitScale of 0.5 is 2 m. In the fourth row the range runs
// from 1 to 3 m, so the source is halfway and gets (1 − 0.5⁴)² = 0.8789. A curve gets the distance
// beyond rangeMin: (4 − 1) / (11 − 1) = 0.3. Without a function the curve mode falls back to 1 /
// √5, and a result that is not a number counts as 0.
TEST(Hearing, SourcesFadeWithDistanceAsTheirModeSays) {
    const struct {
        uint32_t mode;
        qevAudioAttenuationCurve curve;
        float rangeMin, rangeMax; ///< half metres
        double gain;
    } cases[] = {
        {qevAudioSourceAttenuation_None, nullptr, 0, FLT_MAX, 1},
        {qevAudioSourceAttenuation_Inverse, nullptr, 0, FLT_MAX, 1.0 / 3},
        {qevAudioSourceAttenuation_InverseSquared, nullptr, 2, FLT_MAX, 0.5},
        {qevAudioSourceAttenuation_None, nullptr, 2, 6, 0.8789}, // (1 − 0.5⁴)²
        {qevAudioSourceAttenuation_Natural, nullptr, 0, 4, 0},
        {qevAudioSourceAttenuation_Natural, nullptr, 1, 1, 1},
        {qevAudioSourceAttenuation_Curve, nullptr, 0, FLT_MAX, 0.4472},
        {qevAudioSourceAttenuation_Curve,
         [](float min, float max, float x) { return x / (max - min); }, 1, 11, 0.3},
        {qevAudioSourceAttenuation_Curve, [](float, float, float) { return NAN; }, 0, 10, 0},
    };
    for (const auto& [mode, curve, rangeMin, rangeMax, gain] : cases) {
        OpenAir s;
        s.scene->unitScale = 0.5f;
        // Doubling the coordinates makes up for the halved unit, so the distance in metres is that
        // of levelAtTwoMetres.
        s.source->transform.translation = twoMetresAhead * 2;
        s.source->rangeMin = rangeMin;
        s.source->rangeMax = rangeMax;
        s.source->attenuationMode = mode;
        s.source->attenuationCurve = curve;
        s.update();
        // levelAtTwoMetres contains the natural attenuation 1 / √(1 + 2²), so dividing by √5
        // leaves the gain of the mode alone. Where the expected gain is 0 the tolerance is 0 too,
        // and the source must be entirely silent.
        EXPECT_NEAR(s.level() / levelAtTwoMetres / std::sqrt(5), gain, 0.01 * gain)
            << mode << ", " << rangeMin << " to " << rangeMax;
    }
}

/// Both are in one pair, and no direct sound says how far it is.
TEST(Hearing, ReverberationFadesWithEachSourcesOwnDistance) {
    HeardScene s;
    s.setProperty(qevAudioContextProperty_QualityScale, 0.1f);
    s.addMesh(meshes::box({-9, -3, -15}, {9, 3, 15}), meshes::material(s.context, 0.2f, 0.5f, 0));
    auto* listener = s.addListener({}, 0.1f);
    GeometricAudioSource* sources[] = {s.addSource({0, 0, -7}), s.addSource({0, 0, -9})};
    for (auto* source : sources) {
        qevAudio_SourceSetFlag(source, qevAudioSourceFlag_DirectPaths, false);
        // The range ends at 8, between the sources at 7 and 9 m. As they share a pair, the range
        // has to act on each source and not on the pair as a whole.
        qevAudio_SourceSetPropertyf(source, qevAudioSourceProperty_RangeMax, 8);
    }
    s.update();
    ASSERT_EQ(s.syncCopy().pairs.size(), 1u);
    // The source out of range is played first. After the other one the shared pair would still be
    // ringing, and an exact 0 could not be expected.
    EXPECT_EQ(energy(s.play(sources[1], listener, noise(9600))[0]), 0);
    EXPECT_GT(energy(s.play(sources[0], listener, noise(9600))[0]), 0);
}

// One bad sample or gain may silence what it touches, but must not stay in filters or delay lines:
// the last check wants the usual level again in the same stream.
TEST(Hearing, OutlastsSamplesAndGainsThatAreNotFinite) {
    OpenAir s;
    s.update();
    Samples bad = sine(480);
    bad[100] = NAN;
    // The sample that is not a number silences the whole output here, the 100 good frames before
    // it included.
    EXPECT_THAT(s.play(s.source, s.listener, bad)[0], Each(0));

    // The level is in decibels and 40 stands for a gain of 1. A level of 1000 would be a gain of
    // 10^48, which is beyond a float's range.
    s.listener->level = 1000;
    s.update();
    EXPECT_EQ(s.level(12000), 0);
    s.listener->level = 40;
    s.setProperty(qevAudioContextProperty_GainScale, 0.5f);
    s.update();
    EXPECT_NEAR(s.level(), levelAtTwoMetres / 2, 0.001);
}

TEST(Hearing, OutlastsASampleThatOverflowsWithItsGain) {
    OpenAir s;
    s.setProperty(qevAudioContextProperty_GainScale, 1000);
    s.update();
    Samples bad = sine(480);
    // The sample is finite by itself and becomes infinite only when it is multiplied by the gain
    // of 1000, so a check of the input alone would let it through.
    bad[100] = FLT_MAX;
    // What this block sounds like is left open. Only the tone after it is checked, to within 1 %.
    s.play(s.source, s.listener, bad);
    EXPECT_NEAR(s.level(), 1000 * levelAtTwoMetres, 1.28);
}

// The same noise is heard in two scenes, once in reads of 100 frames and once in a single
// interleaved read of 2500. The results have to agree, however the stream is cut up.
TEST(Hearing, AReadAddsWhateverItsFormAndLength) {
    OpenAir planar, interleaved;
    planar.update();
    interleaved.update();
    const Samples sound = noise(2500);
    const auto expected = planar.play(planar.source, planar.listener, sound, 100);

    // The buffer starts at 1 to show that a listener's read adds to it. It has five channels for a
    // listener of four, and the fifth must still be 1 afterwards. Sample 12, for instance, is
    // channel 2 of frame 2.
    Samples output(5 * sound.size(), 1.0f);
    qevAudio_SourceWriteInterleaved(interleaved.source, 1, sound.size(), sound.data());
    qevAudio_ListenerReadInterleaved(interleaved.listener, 5, sound.size(), output.data());
    for (size_t i = 0; i < output.size(); ++i)
        ASSERT_NEAR(output[i], 1 + (i % 5 < 4 ? expected[i % 5][i / 5] : 0), 1e-6f) << i;
}

TEST(Hearing, ABlockIsHeardAtOnceAndOnlyOnce) {
    OpenAir s;
    s.update();
    // 1000 reads of 16 frames with no new sound. They must not put off the block that comes next.
    s.play(nullptr, s.listener, Samples(16000), 16);
    EXPECT_EQ(onset(s.play(s.source, s.listener, noise(480))[0]), 279u) << "after 1000 reads";

    // Disabling the source and reading half a second of silence ends its pair, and enabling it
    // makes a new one. That pair must not replay the last block the source was given, which has
    // been heard already.
    const auto hearsNothingInANewPair = [&] {
        qevAudio_SourceSetFlag(s.source, qevAudioSourceFlag_Enabled, false);
        s.update();
        s.play(nullptr, s.listener, Samples(24000));
        qevAudio_SourceSetFlag(s.source, qevAudioSourceFlag_Enabled, true);
        s.update();
        return energy(s.play(nullptr, s.listener, Samples(2400))[0]) == 0;
    };
    EXPECT_TRUE(hearsNothingInANewPair());

    qevAudio_SourceWriteInterleaved(s.source, 1, 480, noise(480).data());
    // At this point the block has been written but not yet read. The reset has to come in between,
    // or the block would be played.
    s.context->resetSource(s.source);
    s.update();
    EXPECT_THAT(s.play(nullptr, s.listener, Samples(2400))[0], Each(0)) << "a reset drops it";
    EXPECT_NEAR(s.level(1440), levelAtTwoMetres, 0.002) << "and then it doesn't fade in";

    // This time no update follows the reset, so the source takes part in nothing, although its
    // samples are still being written.
    s.context->resetSource(s.source);
    EXPECT_LT(s.level(4800), 1e-6) << "it is in no pair until the next update";
}

TEST(Hearing, ANewSoundKeepsItsAttackWhenALightRefreshHasMadeItsPair) {
    HeardScene s;
    auto* listener = s.addListener();
    s.update();
    auto* source = s.addSource(twoMetresAhead);
    // The light refresh makes the pair before the full update has seen the source. The pair must
    // not count as an old one by then, or the tone would be faded in and its first 30 ms would
    // come out too quiet.
    s.refreshLightly();
    s.update();
    EXPECT_NEAR(amplitude(s.play(source, listener, sine(1440))[0]), levelAtTwoMetres, 0.002);
}

TEST(Hearing, ANewSoundKeepsItsAttackForEachListener) {
    OpenAir s;
    auto* second = s.addListener();
    s.update();
    const double first = energy(s.play(s.source, s.listener, impulse(480))[0]);
    // This play has no source, so the second listener hears just the block that was written during
    // the first one's read. It has to get that whole, with the same attack.
    EXPECT_NEAR(energy(s.play(nullptr, second, Samples(480))[0]) / first, 1, 1e-3);
}

/// Pools park their sources far away.
TEST(Hearing, AShotKeepsItsAttackWhenItsSourceComesIntoRange) {
    OpenAir s;
    s.source->rangeMax = 100;
    s.source->transform.translation = {0, 0, -1000};
    s.update();
    s.play(s.source, s.listener, Samples(480));
    s.source->transform.translation = {0, 0, -20};
    s.update();
    Samples shot = noise(960);
    shot.resize(9600);
    const double first = energy(s.play(s.source, s.listener, shot)[0]);
    EXPECT_GT(first / energy(s.play(s.source, s.listener, shot)[0]), 0.7);
}

TEST(Hearing, ALoopThatIsRunningStartsWithoutAClickAndAShotWithItsAttack) {
    OpenAir s;
    // Writes one sound while the source is disabled and then the first block of the next, and
    // returns what is heard once the source is enabled. The renderer has to tell from the two
    // whether a sound goes on or a new one begins.
    const auto hearFirst = [&](const Samples& before, const Samples& sound) {
        qevAudio_SourceSetFlag(s.source, qevAudioSourceFlag_Enabled, false);
        s.update();
        s.play(nullptr, s.listener, Samples(24000));
        s.play(s.source, s.listener, before);
        qevAudio_SourceWriteInterleaved(s.source, 1, 480, sound.data());
        qevAudio_SourceSetFlag(s.source, qevAudioSourceFlag_Enabled, true);
        s.update();
        return s.play(nullptr, s.listener, Samples(960))[0];
    };
    // A period has 48 frames, so skipping 12 starts the loop at its peak. The 480 frames left are
    // 10 whole periods, and the loop repeats without a seam. Begun at full gain, it would jump
    // from 0 to its peak.
    const Samples wave = sine(492), loop(wave.begin() + 12, wave.end()); // starts at its peak
    const Samples heard = hearFirst(loop, loop);
    const double steepest = levelAtTwoMetres * 2 * std::numbers::pi * 1000 / rate;
    // The block arrives after 279 frames and lasts 480. Its end is left out, because the tone
    // stops there at its peak and makes a step of its own.
    for (size_t n = 1; n < 279 + 479; ++n)
        ASSERT_LT(std::abs(heard[n] - heard[n - 1]), 1.2 * steepest) << n;

    EXPECT_THAT(hearFirst(loop, Samples(480)), Each(0)) << "another sound, which begins in silence";

    const double afterSilence = energy(hearFirst(Samples(480), impulse(480)));
    // A constant 0.001 stands for faint noise in a recording. It must not pass for a running loop,
    // as that would cost the impulse its attack.
    const double afterNoiseFloor = energy(hearFirst(Samples(480, 1e-3f), impulse(480)));
    s.update();
    const double attack = energy(s.play(s.source, s.listener, impulse(960))[0]);
    EXPECT_NEAR(afterSilence / attack, 1, 1e-3);
    EXPECT_NEAR(afterNoiseFloor / attack, 1, 3e-3);
}

// The sound is still on its way when the source is removed. The remaining tail is compared with
// that of a source which stayed, and may differ by half a decibel.
TEST(Hearing, ASoundStillArrivesWhenItsSourceHasGone) {
    for (const bool isConvolved : {false, true}) {
        const auto hearShot = [&](bool removed) {
            OpenAir s;
            s.setFlag(qevAudioContextFlag_PartitionedIR, isConvolved);
            s.source->transform.translation = {0, 0, -60}; // 175 ms away
            s.update();
            s.play(s.source, s.listener, noise(1920));
            if (removed) qevAudio_SceneRemoveSource(s.scene, s.source);
            s.update();
            return energy(s.play(nullptr, s.listener, Samples(24000))[0]);
        };
        EXPECT_NEAR(10 * std::log10(hearShot(true) / hearShot(false)), 0, 0.5) << isConvolved;
    }
}

/// Also when a source from elsewhere joins it in that update.
TEST(Hearing, ADelayFallsAtOnceAfterAJump) {
    const struct {
        float from, to, seconds, heardFrom;
        bool isJoined = false;
    } cases[] = {{60, 2, 0.05f, 2},      {60, 2, 0, 2},       {60, 2, 0.2f, 2}, {60, 2, 2, 2},
                 {60, 2, 0.2f, 2, true}, {60, 45, 0.05f, 60}, {2, 60, 0.05f, 2}};
    for (const auto& [from, to, seconds, heardFrom, isJoined] : cases) {
        OpenAir s;
        s.addMesh(meshes::box({-90, -90, -90}, {90, 90, 90}));
        s.source->transform.translation = {0, 0, -from};
        auto* other = isJoined ? s.addSource({from, 0, 0}) : nullptr;
        s.update();
        // The delay line is filled and the pair established before the move, so that the jump
        // meets a running stream.
        s.play(s.source, s.listener, Samples(24000));
        s.source->transform.translation = {0, 0, -to};
        if (other) other->transform.translation = {0, 0, -to};
        s.update(seconds);
        ASSERT_EQ(s.syncCopy().pairs.size(), 1u);
        s.play(s.source, s.listener, Samples(480));
        EXPECT_NEAR(onset(s.play(s.source, s.listener, impulse(12000))[0], 0, 1e-4f),
                    heardFrom * 139.5, 50) // 0.5 % of the longest delay, while the pulse travels
            << from << " to " << to << " m in " << seconds << " s";
    }
}

/// Ahead, within an update of 0.05 s. The game takes velocities from its positions.
void jumpTo(float metres, GeometricAudioSource* source) {
    const Vector4 place(0, 0, -metres);
    // The velocity needs the old position, so it is set before the translation. Going from 20 to
    // 60 m gives −800 m/s along z.
    source->velocity = (place - source->transform.translation) / 0.05f;
    source->transform.translation = place;
}

/// Each step is too short for a jump.
TEST(Hearing, ADelayFollowsWhatComesNearerFasterThanSound) {
    OpenAir s;
    s.source->velocity = {0, 0, 400};
    // Eleven positions from 82 to 2 m, 8 m apart in 0.02 s, agree with the velocity of 400 m/s.
    // Each is followed by 960 frames, so the sound and the scene advance at the same pace.
    for (float metres = 82; metres >= 2; metres -= 8) {
        s.source->transform.translation = {0, 0, -metres};
        s.update(0.02f);
        s.play(s.source, s.listener, Samples(960));
    }
    s.source->velocity = {};
    s.update(0.02f);
    // The delay may lag by 480 frames, which is 10 ms. The one for 82 m would be about 11440
    // frames.
    EXPECT_NEAR(onset(s.play(s.source, s.listener, impulse(12000))[0], 0, 1e-4f), 279, 480);
}

/// Of a sine, between its first and its last rise through 0.
double hertz(std::span<const float> samples) {
    double first = 0, last = 0;
    // Starts at −1 because the first rise opens a period and doesn't complete one.
    int periods = -1;
    for (size_t n = 1; n < samples.size(); ++n) {
        if (!(samples[n - 1] < 0 && samples[n] >= 0)) continue;
        // The crossing is placed on the straight line between both samples. With −1 at frame 9 and
        // 3 at frame 10 it is 10 − 3 / 4 = 9.25. Whole frames would be too coarse for so short a
        // block.
        last = double(n) - samples[n] / (samples[n] - samples[n - 1]);
        if (++periods == 0) first = last;
    }
    return periods * rate / (last - first);
}

/// A car passes 5 m ahead of the listener. Its shift changes by up to 1 % in 20 ms.
TEST(Hearing, APassingCarStaysInTune) {
    constexpr float speed = 30, soundSpeed = 344;
    for (const float seconds : {0.01f, 0.02f}) {
        OpenAir s;
        s.source->velocity = {speed, 0, 0};
        const Samples sound = sine(size_t(seconds * rate));
        for (float time = -2; time < 2; time += seconds) {
            const Vector4 place(speed * time, 0, -5);
            s.source->transform.translation = place;
            s.update(seconds);
            const auto heard = s.play(s.source, s.listener, sound);
            // The part of the velocity that points to the listener. At x = −60 it is 30 × 60 /
            // 60.2 = 29.9 m/s, which raises the tone to about 1087 Hz. It is 0 as the car passes
            // and negative after that.
            const float approach = -speed * place.x() / std::sqrt(dot3(place, place));
            if (time > -1.8f) { // its first sound has arrived
                EXPECT_NEAR(hertz(heard[0]), 1000 * (1 + approach / soundSpeed), 15) << time;
            }
        }
    }
}

/// The game takes velocities from its positions, and smooths them over 0.1 s.
void moveTo(Vector4 place, float seconds, GeometricAudioSource* source) {
    const Vector4 velocity = (place - source->transform.translation) / seconds;
    // An update of 0.02 s takes over 18 % of the difference, one of 0.2 s about 86 %. A jump of 45
    // m in 0.02 s thus leaves some 408 m/s, which fades over the next updates although the source
    // stands still.
    source->velocity += (velocity - source->velocity) * (1 - std::exp(-seconds / 0.1f));
    source->transform.translation = place;
}

/// Also if loading holds the game up.
TEST(Hearing, ASourceStaysInTuneAfterAJump) {
    for (const float seconds : {0.02f, 0.2f}) {
        OpenAir s;
        s.source->transform.translation = {0, 0, -60};
        s.update();
        s.play(s.source, s.listener, sine(24000));
        moveTo({0, 0, -15}, seconds, s.source);
        s.update(seconds);
        s.play(s.source, s.listener, sine(960)); // the two places cross-fade
        for (int update = 0; update < 20; ++update) {
            moveTo({0, 0, -15}, 0.02f, s.source);
            s.update(0.02f);
            EXPECT_NEAR(hertz(s.play(s.source, s.listener, sine(960))[0]), 1000, 20) << update;
        }
    }
}

/// Its velocity always points a little outwards.
TEST(Hearing, AKartThatCirclesComesOnTime) {
    OpenAir s;
    const auto drive = [&](float time) { // at 15 m/s, 2 to 18 m away
        const float angle = 15 * time / 8;
        moveTo({8 * std::cos(angle), 0, 8 * std::sin(angle) - 10}, 0.02f, s.source);
        s.update(0.02f);
        s.play(s.source, s.listener, Samples(960));
    };
    // The 30 s are about nine laps, long enough for a small error in each update to add up. In the
    // end the delay may differ by 10 ms from the distance divided by 344 m/s.
    for (int update = 0; update < 1500; ++update) drive(0.02f * float(update));
    const RenderPair& pair = **s.renderState(s.listener).renderPairs.begin();
    EXPECT_NEAR(pair.preDelay.currentDelay(), pair.sources[0].distance / 344, 0.01f);
}

/// The two share a pair, and its delay is that of the nearer one.
TEST(Hearing, ACarKeepsItsDopplerShiftWhenItsNeighbourJumps) {
    for (const float speed : {-25.0f, 25.0f}) {
        OpenAir s;
        s.addMesh(meshes::box({-90, -90, -90}, {90, 90, 90}));
        auto* neighbour = s.addSource();
        s.source->velocity = neighbour->velocity = {0, 0, -speed};
        for (int update = 0; update < 40; ++update) {
            const float metres = 35 + speed * 0.02f * float(update);
            const bool hasJumped = update >= 20;
            if (update == 20) {
                ASSERT_EQ(s.syncCopy().pairs.size(), 1u);
                // The neighbour stands still after its jump, while the car keeps its velocity and
                // must keep its pitch.
                neighbour->velocity = {};
            }
            s.source->transform.translation = {0, 0, -metres};
            neighbour->transform.translation = {0, 0, hasJumped ? -2 : 6 - metres};
            s.update(0.02f);
            const double heard = hertz(s.play(s.source, s.listener, sine(960))[0]);
            // The first updates after the jump are left out, while the car moves over to a pair of
            // its own.
            if (update > 23) { // the car has its own pair
                EXPECT_NEAR(heard, 1000 * (1 - speed / 344), 5) << update;
            }
        }
    }
}

/// At 60 m it stands still while the sound runs on. Its velocity may be 0 then, or still what it
/// was.
TEST(Hearing, ACarKeepsItsDopplerShiftThroughAPause) {
    for (const float speedInPause : {0.0f, 40.0f}) {
        OpenAir s;
        // Moves the source, updates and returns the pitch of the next 960 frames. A positive speed
        // along z comes towards the listener, who is at the origin.
        const auto heardAt = [&](float metres, float seconds, float speed) {
            s.source->transform.translation = {0, 0, -metres};
            s.source->velocity = {0, 0, speed};
            s.update(seconds);
            return hertz(s.play(s.source, s.listener, sine(960))[0]);
        };
        // Steps of 0.8 m in 0.02 s are 40 m/s, so position and velocity agree until the pause.
        for (int update = 10; update > 0; --update) heardAt(60 + 0.8f * float(update), 0.02f, 40);
        for (int update = 0; update < 100; ++update) {
            const double heard = heardAt(60, 0, speedInPause);
            // The pitch is checked only if the reported velocity is 0 as well, and not in the
            // first block, in which the tone changes over from the moving source.
            if (speedInPause == 0 && update > 0) {
                EXPECT_NEAR(heard, 1000, 6) << update;
            }
        }
        for (int update = 1; update < 50; ++update) heardAt(60 - 0.8f * float(update), 0.02f, 40);
        // Whatever the delay did during the 2 s of sound in the pause, by 20 m the shift has to be
        // right again: 1000 × (1 + 40 / 344) = 1116 Hz.
        EXPECT_NEAR(heardAt(20, 0.02f, 40), 1000 * (1 + 40 / 344.0), 5);
    }
}

/// It would repeat what has just been heard.
TEST(Hearing, ADelayThatHasYetToGrowDoesntJumpUp) {
    OpenAir s;
    s.update();
    s.play(s.source, s.listener, Samples(480));
    for (const float metres : {60.0f, 20.0f}) {
        jumpTo(metres, s.source);
        s.update();
        s.play(s.source, s.listener, Samples(480));
    }
    EXPECT_NEAR(onset(s.play(s.source, s.listener, impulse(12000))[0], 0, 1e-4f), 279, 10);
}

// Here the delay in use is still near that of 20 m when the source arrives at 10 m, so it really
// is too long and has to fall at once, to 10 × 139.5 = 1395 frames.
TEST(Hearing, ADelayThatHasYetToGrowFallsAtOnceWhenTheSourceIsNearerThanThat) {
    OpenAir s;
    s.source->transform.translation = {0, 0, -20};
    s.update();
    s.play(s.source, s.listener, Samples(9600));
    for (const float metres : {60.0f, 10.0f}) {
        jumpTo(metres, s.source);
        s.update();
        s.play(s.source, s.listener, Samples(960));
    }
    EXPECT_NEAR(onset(s.play(s.source, s.listener, impulse(12000))[0], 0, 1e-4f), 1395, 10);
}

/// It cuts back after a second, when the delay has hardly grown. The game attenuates the source, so
/// its gain is up to 30 times as high from afar.
TEST(Hearing, ACameraThatCutsAwayAndBackDoesntClick) {
    const struct {
        float near, far, swell; // metres, and a factor: gain and path pass each other
    } cases[] = {{0.2f, 30, 6}, {2, 32, 4}, {2, 17, 2}};
    for (const auto& [near, far, swell] : cases) {
        OpenAir s;
        s.source->attenuationMode = qevAudioSourceAttenuation_None;
        // Plays a second of a 250 Hz tone from the given distance and returns the largest step
        // between two samples, which grows with loudness and with clicks alike.
        const auto steepestFrom = [&](float metres) {
            s.source->transform.translation = {0, 0, -metres};
            s.update();
            const Samples heard = s.play(s.source, s.listener, sine(48000, 250))[0];
            float steepest = 0;
            for (size_t n = 1; n < heard.size(); ++n)
                steepest = std::max(steepest, std::abs(heard[n] - heard[n - 1]));
            return steepest;
        };
        // The first run contains the onset of the tone, so its result is dropped and the next one
        // gives the usual steepness.
        steepestFrom(near);
        const float usual = steepestFrom(near);
        steepestFrom(far);
        EXPECT_LT(steepestFrom(near) / usual, swell) << near << " and " << far << " m";
    }
}

/// From afar they share a pair, and part as the camera returns. The game attenuates them.
TEST(Hearing, SourcesThatPartWhenACameraReturnsDontBurstOut) {
    HeardScene s;
    s.addMesh(meshes::box({-10, -2, -25}, {10, 8, 45}), meshes::material(s.context, 0.9f, 0.5f));
    GeometricAudioSource* sources[] = {s.addSource({0, 0, -2}), s.addSource({1, 0, -2}),
                                       s.addSource({-1, 0, -2})};
    for (auto* source : sources) source->attenuationMode = qevAudioSourceAttenuation_None;
    auto* listener = s.addListener();
    // Plays 100 blocks of 10 ms, a second in all, with an update before each fifth block. The
    // energy of the loudest block is returned, so a short burst isn't averaged away.
    const auto loudestFrom = [&](float z) {
        listener->transform.translation = {0, 0, z};
        double loudest = 0;
        for (int block = 0; block < 100; ++block) {
            if (block % 5 == 0) s.update();
            const Samples sound = noise(480);
            // All three sources get their block before the listener reads, so they sound together.
            // The play below has no source and only reads.
            for (auto* source : sources) qevAudio_SourceWriteInterleaved(source, 1, 480, &sound[0]);
            loudest = std::max(loudest, energy(s.play(nullptr, listener, Samples(480))[0]));
        }
        return loudest;
    };
    // This run lets the sound in the room build up, and its result is not used.
    loudestFrom(0);
    const double usual = loudestFrom(0);
    loudestFrom(30);
    // Four times the energy is 6 dB above the loudest block before the cut.
    EXPECT_LT(loudestFrom(0) / usual, 4);
}

// The second source is never given any sound. When it jumps to 2 m the pair it shares must not
// take over its short delay, or the audible source would be heard about 8100 frames too early.
TEST(Hearing, ASilentSourceThatJumpsLeavesItsNeighboursAlone) {
    for (const float metres : {60.0f, 70.0f}) {
        OpenAir s;
        s.addMesh(meshes::box({-90, -90, -90}, {90, 90, 90}));
        s.source->transform.translation = {0, 0, -60};
        auto* silent = s.addSource({0, 0, -metres});
        s.update();
        ASSERT_EQ(s.syncCopy().pairs.size(), 1u);
        s.play(s.source, s.listener, Samples(24000));
        for (const float place : {2.0f, metres, 2.0f}) {
            jumpTo(place, silent);
            s.update();
            EXPECT_NEAR(onset(s.play(s.source, s.listener, impulse(12000))[0], 0, 1e-4f),
                        60 * 139.5, 100);
        }
    }
}

TEST(Hearing, AListenerLeavesTheSoundOfItsOldSceneBehind) {
    OpenAir s;
    // No reads take place during these updates, and the pair still has to be there afterwards.
    for (int i = 0; i < 1000; ++i) s.update();
    EXPECT_GT(s.level(), 0.1);

    qevAudioScene empty;
    qevAudio_CreateScene(s.context, &empty, nullptr);
    qevAudio_SceneAddListener(empty, s.listener);
    // The update is for the empty scene, so the listener finds no source there, and the tone of
    // its former scene must stop as well.
    s.context->update(0.05f, empty);
    EXPECT_EQ(s.level(12000), 0);

    s.update();
    EXPECT_NEAR(s.level(), levelAtTwoMetres, 0.002) << "back again, its old index names nothing";
}

TEST(Hearing, FollowsTheSampleRate) {
    HeardScene s;
    auto* source = s.addSource(twoMetresAhead);
    auto* listener = s.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
    s.update();
    s.play(source, listener, noise(960));

    s.context->setSampleRate(0);
    // No update has seen the new rate yet, but the read already has to be silent, with nothing
    // left of the noise before it.
    EXPECT_THAT(s.play(source, listener, noise(960))[0], Each(0));
    s.update();
    EXPECT_EQ(s.renderState(listener).renderPairs.size(), 0u);

    s.context->setSampleRate(24000);
    s.update();
    // The travel time and the convolution's latency are both half as many frames.
    EXPECT_NEAR(onset(s.play(source, listener, impulse(960))[0], 0, 1e-6f), 139 + 128, 2);
}

// Compares levels at 500 Hz with those of a reference at 48000 Hz, ahead and to the right, ear by
// ear. The late filters are the measured ones with 80 samples more, and must sound as loud as
// those.
TEST(Hearing, IsAsLoudAtHighSampleRatesAndThroughFiltersThatBeginLate) {
    constexpr auto sampled = HRTF::Representation::Sampled;
    constexpr auto time = HRTF::Domain::Time;
    HRTF builtIn, measured, late;
    ASSERT_TRUE(HRTF::readInternalHRTF(defaultHRTFData, sizeof(defaultHRTFData), builtIn));
    ASSERT_TRUE(builtIn.convertFormat(measured, 256, rate, sampled, time, {}, {}, nullptr));
    ASSERT_TRUE(measured.convertSampleRateTimeDomain(late, 256 + 80, rate, 80));

    for (const Vector4& position : {twoMetresAhead, Vector4(2, 0, 0)}) {
        const auto hear = [&](HRTF* hrtf, float sampleRate) {
            HeardScene s;
            s.context->setSampleRate(sampleRate);
            auto* source = s.addSource(position);
            auto* listener = s.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
            // The listener is given a plain pointer. The filters are declared outside the lambda,
            // so they outlive each scene that uses them.
            listener->hrtf = hrtf;
            s.update();
            // The sine is generated as if for the usual rate, so its frequency is scaled: 250 at
            // 96000 frames a second is heard as 500 Hz. The number of frames grows with the rate
            // and keeps the length at 0.2 s.
            const auto hertz = size_t(500 * rate / sampleRate);
            const auto ears = s.play(source, listener, sine(size_t(sampleRate / 5), hertz));
            return std::array{amplitude(ears[0]), amplitude(ears[1])};
        };
        const struct {
            HRTF *hrtf, *reference;
            float sampleRate;
        } cases[] = {{nullptr, nullptr, 96000},
                     {nullptr, nullptr, 192000},
                     {&late, &measured, 48000},
                     {&late, &measured, 192000}};
        for (const auto& c : cases) {
            const auto heard = hear(c.hrtf, c.sampleRate), expected = hear(c.reference, rate);
            for (const size_t ear : {0, 1})
                EXPECT_NEAR(20 * std::log10(heard[ear] / expected[ear]), 0, 0.5)
                    << position[0] << " m to the right, ear " << ear << ", " << c.sampleRate
                    << " Hz";
        }
    }
}

TEST(Hearing, ASourcesOwnReadLeavesTheListenersStreamAlone) {
    const auto hear = [](bool withOwnReads) {
        HeardScene s;
        auto* source = s.addSource(twoMetresAhead);
        auto* listener = s.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
        auto *own = s.addSource({1, 0, 0}), *withoutPair = s.addSource();
        own->flags |= qevAudioSourceFlag_OwnOutput;
        // The assignment replaces all flags, so this source isn't enabled. The line above adds a
        // flag and leaves the others set.
        withoutPair->flags = qevAudioSourceFlag_OwnOutput;
        s.update();

        Samples stream, output(2 * 480);
        for (unsigned block = 1; block < 6; ++block) {
            const Samples sound = noise(480, block), heard = s.play(source, listener, sound)[0];
            stream.insert(stream.end(), heard.begin(), heard.end());
            if (!withOwnReads) continue;
            // Both reads must leave the output silent for this binaural listener, and they take
            // place between two blocks of its own stream, where they could disturb its state.
            for (auto* each : {own, withoutPair})
                qevAudio_SourceReadWriteInterleaved(each, listener, 1, 2, 480, sound.data(),
                                                    output.data());
            EXPECT_THAT(output, Each(0));
        }
        return stream;
    };
    EXPECT_EQ(hear(true), hear(false));
}

TEST(Hearing, ASourceWithItsOwnOutputIsHeardThereAlone) {
    OpenAir s;
    s.source->flags |= qevAudioSourceFlag_OwnOutput;
    s.update();
    EXPECT_EQ(s.level(), 0);

    const Samples sound = sine(2400);
    // The buffer starts at 1 and its fifth channel must end at 0. This read therefore overwrites
    // what it is given, whereas a listener's read adds to it.
    Samples output(5 * sound.size(), 1.0f), omni;
    qevAudio_SourceReadWriteInterleaved(s.source, s.listener, 1, 5, sound.size(), sound.data(),
                                        output.data());
    for (size_t n = 0; n < sound.size(); ++n) {
        omni.push_back(output[5 * n]);
        ASSERT_EQ(output[5 * n + 4], 0) << "beyond the listener's channels";
    }
    EXPECT_NEAR(amplitude(omni), levelAtTwoMetres, 0.002);
}

// Two sources with their own outputs are read in turn, block by block. Each has to follow the
// whole change of level for itself, so neither may use up the glide for the other.
TEST(Hearing, TheListenersLevelGlidesInEachOutput) {
    OpenAir s;
    GeometricAudioSource* sources[] = {s.source, s.addSource(twoMetresAhead)};
    for (auto* source : sources) source->flags |= qevAudioSourceFlag_OwnOutput;
    s.update();
    // At 100 Hz a period has 480 frames. Starting a quarter later, at frame 120, gives one period
    // from peak to peak, which repeats without a seam.
    const Samples wave = sine(600, 100), period(wave.begin() + 120, wave.end()); // from its peak
    Samples outputs[2];
    for (const float level : {40.0f, 20.0f, 40.0f}) {
        s.listener->level = level;
        s.update();
        for (int block = 0; block < 30; ++block) {
            for (const size_t i : {0, 1}) {
                Samples field(4 * period.size());
                qevAudio_SourceReadWriteInterleaved(sources[i], s.listener, 1, 4, period.size(),
                                                    period.data(), field.data());
                for (size_t n = 0; n < field.size(); n += 4) outputs[i].push_back(field[n]);
            }
            // The listener itself is read too, so its own stream keeps pace with the outputs.
            s.play(nullptr, s.listener, period);
        }
        for (const Samples& output : outputs)
            EXPECT_NEAR(amplitude(output), levelAtTwoMetres * std::pow(10, level / 20 - 2), 0.002);
    }
    const double steepest = levelAtTwoMetres * 2 * std::numbers::pi * 100 / rate;
    for (const Samples& output : outputs)
        for (size_t n = 960; n < output.size(); ++n) // after its onset
            ASSERT_LT(std::abs(output[n] - output[n - 1]), 1.1 * steepest) << n;
}

/// The player has turned it down by 40 dB meanwhile.
TEST(Hearing, AnOutputThatWasNotReadForAWhileGoesOnAtTheListenersNewLevel) {
    // An output counts as paused only if both the updates and their time since its last read are
    // enough: 100 updates in 0.1 s are no pause, nor is a single one of 0.5 s. After a read of
    // 48000 frames, which lasts 1 s, 12 updates in 1.2 s are none either. Then the level has to
    // glide.
    const struct {
        const char* name;
        size_t framesBefore; ///< in one read
        int updates;
        float seconds; ///< of each
        bool hasPaused;
    } cases[] = {{"never read", 0, 1, 0.01f, true},
                 {"a pause", 960, 4, 0.1f, true},
                 {"a game that is paused", 960, 4, 0, true},
                 {"many updates between two reads", 960, 100, 0.001f, false},
                 {"few updates", 960, 1, 0.5f, false},
                 {"a long read", 48000, 12, 0.1f, false}};
    for (const auto& [name, framesBefore, updates, seconds, hasPaused] : cases) {
        OpenAir s;
        s.source->flags |= qevAudioSourceFlag_OwnOutput;
        const auto read = [&](size_t frames) {
            const Samples sound = sine(frames);
            Samples field(4 * frames), omni;
            qevAudio_SourceReadWriteInterleaved(s.source, s.listener, 1, 4, frames, sound.data(),
                                                field.data());
            for (size_t n = 0; n < field.size(); n += 4) omni.push_back(field[n]);
            return amplitude(omni);
        };
        s.update();
        if (framesBefore) read(framesBefore);
        s.listener->level = 0;
        for (int i = 0; i < updates; ++i) {
            // Such updates report no time, so real time has to pass for the pause to be noticed.
            if (seconds == 0) std::this_thread::sleep_for(std::chrono::milliseconds(100));
            s.update(seconds);
        }
        // Falling from 40 to 0 dB makes the gain 0.01. After a pause it applies at once, as
        // nothing is left to glide from. Otherwise the read still has over half the old level.
        const double level = read(2400) / levelAtTwoMetres;
        if (hasPaused)
            EXPECT_NEAR(level, 0.01, 0.001) << name;
        else
            EXPECT_GT(level, 0.5) << name << ": it glides";
    }
}

TEST(Hearing, ARoomRingsAsItWasTracedAndOnWhenTheSourceHasGone) {
    HeardScene s(qevAudioContextFlag_BidirectionalPaths);
    s.addMesh(meshes::box({-5, -5, -5}, {5, 5, 5}), meshes::material(s.context, 0.2f, 0.5f, 0));
    auto* source = s.addSource({1, 0, 0});
    auto* listener = s.addListener({-1, 0, 0});
    AudioSceneResultSet results;
    results.setFlags(TransducerPairResult::rt60Flag | TransducerPairResult::levelFlag);
    s.scene->results = &results;
    for (int i = 0; i < 50; ++i) s.update();

    const TransducerPairResult& result = results.readable().pairs[0];
    EXPECT_NEAR(result.rt60Spectrum[1].value, 1.24f, 0.124f);
    EXPECT_NEAR(result.levelSpectrum[1].value, 1.55f, 0.155f);

    const double sounding =
        energy(std::span<const float>(s.play(source, listener, noise(24000))[0]).last(2400));
    // Noise is still written to the source after this, but it must not be heard. What remains is
    // the ringing of the room.
    qevAudio_SceneRemoveSource(s.scene, source);
    double ringing = 0;
    for (unsigned i = 0; i <= 10; ++i) {
        s.update();
        // Each round replaces the value, so the last one counts, which begins 0.5 s after the
        // removal. At 60 dB in 1.24 s the room alone loses about 24 dB by then, and the direct
        // sound is gone too.
        ringing = energy(s.play(source, listener, noise(2400, i + 1))[0]);
    }
    EXPECT_LT(10 * std::log10(ringing / sounding), -25);
    EXPECT_GT(10 * std::log10(ringing / sounding), -50);
    // The results are declared after the scene and so destroyed before it. Clearing the pointer
    // keeps the scene from holding one to a dead object.
    s.scene->results = nullptr;
}

/// Its sum with the reflections changes with their delays, and each update's rays find these anew.
/// Where they cancel the direct sound it wavers more, so this is another place.
TEST(Hearing, ASteadyToneInARoomStaysSteady) {
    HeardScene s;
    s.addMesh(meshes::box({-5.5f, -1.65f, -4}, {5.5f, 1.65f, 4}),
              meshes::material(s.context, 0.2f));
    auto* source = s.addSource({2, 0, -1});
    auto* listener = s.addListener({-1, 0, 1});
    double before = 0, squares = 0;
    for (int tenth = 0; tenth < 50; ++tenth) {
        Samples heard;
        for (int half = 0; half < 2; ++half) {
            s.update();
            const Samples part = s.play(source, listener, sine(2400))[0];
            heard.insert(heard.end(), part.begin(), part.end());
        }
        const double level = 10 * std::log10(energy(heard));
        // The first 2 s are left out while the room fills with sound. The tenths from 20 to 49
        // give 30 differences, hence the division by 30 for the root mean square.
        if (tenth >= 20) squares += (level - before) * (level - before);
        before = level;
    }
    EXPECT_LT(std::sqrt(squares / 30), 0.5) << "dB, from one tenth of a second to the next";
}

// Each round adds a source and removes it again, so without deletion 1000 pairs would pile up. The
// limit also has to hold when the updates report no time.
TEST(Hearing, PairsThatNobodyReadsAreDeleted) {
    for (const float seconds : {0.05f, 0.0f}) { // no time counts as one interval
        OpenAir s;
        for (int i = 0; i < 1000; ++i) {
            auto* source = s.addSource({float(i % 7), 5, 0});
            s.update(seconds);
            ASSERT_LE(s.renderState(s.listener).renderPairs.size(), 23u) << "1 s of updates";
            // The source leaves the scene before it is destroyed, so the scene doesn't refer to it
            // in the next update.
            qevAudio_SceneRemoveSource(s.scene, source);
            qevAudio_DestroySource(source);
        }
    }
}

// Unlike the pairs in the test above, this one has been read and still holds sound on its way.
// Updates that report no time must not age it: after 1000 of them the tail has exactly the energy
// it has after one.
TEST(Hearing, ASoundRingsOnAfterAPause) {
    const auto hearTail = [](int updatesInThePause) {
        OpenAir s;
        s.source->transform.translation = {0, 0, -60}; // 175 ms away
        s.update();
        s.play(s.source, s.listener, noise(1920));
        qevAudio_SceneRemoveSource(s.scene, s.source);
        while (updatesInThePause--) s.update(0);
        return energy(s.play(nullptr, s.listener, Samples(24000))[0]);
    };
    EXPECT_GT(hearTail(1), 0);
    EXPECT_EQ(hearTail(1000), hearTail(1));
}

TEST(Hearing, ReadsAndWritesAllocateNothingWhilePairsComeAndGo) {
    for (const uint32_t layout : {qevAudioChannelLayout_Binaural, qevAudioChannelLayout_Surround51,
                                  qevAudioChannelLayout_SphericalHarmonics}) {
        HeardScene s;
        s.setFlag(qevAudioContextFlag_PartitionedIR, true);
        s.setProperty(qevAudioContextProperty_QualityScale, 0.02f);
        s.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 4);
        s.addMesh(meshes::box({-9, -2, -9}, {9, 2, 9}), meshes::material(s.context, 0.7f, 0.5f, 0));
        auto* listener = s.addListener({}, 0, layout, 6);
        std::vector<GeometricAudioSource*> sources;
        for (int i = 0; i < 10; ++i)
            sources.push_back(s.addSource(Vector4(std::sin(i), 0, std::cos(i)) * float(i / 2 + 1)));
        sources[0]->flags |= qevAudioSourceFlag_OwnOutput;

        const Samples sound = noise(1024);
        Samples output(6 * 1024);
        for (size_t step = 0; step < 40; ++step) {
            // As 3 and 10 have no common factor, each source is switched once in 10 steps, so over
            // 40 steps pairs keep appearing and ending.
            sources[step * 3 % 10]->flags ^= qevAudioSourceFlag_Enabled;
            s.update();

            // Reads alternate between 1024 frames, which is all the buffers hold, and an odd
            // length from 100 to 138, so that blocks don't line up with those of the convolution.
            const size_t frames = step % 2 ? 1024 : 100 + step;
            // Counting begins here, after the update, which may allocate. The reads and writes
            // that follow have to do without.
            const AllocationCount count;
            qevAudio_SourceReadWriteInterleaved(sources[0], listener, 1, 6, frames, sound.data(),
                                                output.data());
            for (auto* source : sources)
                qevAudio_SourceWriteInterleaved(source, 1, frames, sound.data());
            qevAudio_ListenerReadInterleaved(listener, 6, frames, output.data());
            ASSERT_EQ(count.sinceStart(), 0u) << "step " << step;
        }
    }
}

} // namespace
