/*
 * Listens to sources through HeardScene with convolution turned on, and compares the sound with
 * the reported responses, with the sound of parametric paths, or with the level before a change.
 * ConvolvedScene switches convolution on and attaches a result from which the responses are read.
 * A test places its objects, updates the scene so that responses are built, and then plays a
 * signal block by block. Playing moves fades and tails on, so the order and length of the plays
 * matter as much as those of the updates.
 */
#include <gmock/gmock.h>

#include "engine/AudioSceneResultSet.h"
#include "engine/HeardScene.h"
#include "math/LargestError.h"

using namespace qeva;
using namespace signals;

namespace {

/// Its pairs are convolved, and its result has their responses.
struct ConvolvedScene : HeardScene {
    // HeardScene clears this flag in its configuration, so it has to be set again here.
    ConvolvedScene() {
        setFlag(qevAudioContextFlag_PartitionedIR, true);
        qevAudio_CreateSceneResult(&result);
        qevAudio_SceneResultSetFlags(result, TransducerPairResult::pressureIRFlag);
        qevAudio_SceneSetResult(scene, result);
    }
    // The scene belongs to the base class and outlives this body, so it has to let go of the
    // result before that is destroyed.
    ~ConvolvedScene() {
        qevAudio_SceneSetResult(scene, nullptr);
        qevAudio_DestroySceneResult(result);
    }

    // Refers into the result instead of copying from it, so it has to be called again after an
    // update.
    const AudioBuffer& response(size_t pair = 0) {
        return result->readable().pairs[pair].pressureIR;
    }
    Samples responseChannel(size_t channel, size_t pair = 0) {
        const AudioBuffer& ir = response(pair);
        return {ir.channel(channel), ir.channel(channel) + ir.frames()};
    }

    qevAudioSceneResult result = nullptr;
};

} // namespace

// An impulse brings out the response of the pair, 256 frames late and scaled by a gain. The gain
// is estimated from the energies of channel 0 and then used for the other channels too, so a wrong
// balance between channels would show as an error.
TEST(HearingByConvolution, PlaysTheResponseThatTheResultReports) {
    for (const bool isBinaural : {false, true}) {
        for (const float threads : {1.0f, 4.0f}) {
            SCOPED_TRACE(testing::Message() << isBinaural << " " << threads);
            ConvolvedScene s;
            s.setProperty(qevAudioContextProperty_ThreadCount, threads);
            s.setProperty(qevAudioContextProperty_QualityScale, 0.1f);
            s.addMesh(meshes::box({-3, -2, -4}, {3, 2, 4}),
                      meshes::material(s.context, 0.6f, 0.5f));
            auto* source = s.addSource({1, 0, -1}, 0.3f);
            // Without travel time, the 256 frames of the convolution are the whole offset between
            // the sound and the response.
            source->flags &= ~qevAudioSourceFlag_PropagationDelay;
            auto* listener = isBinaural ? s.addListener({}, 0.1f, qevAudioChannelLayout_Binaural, 2)
                                        : s.addListener({}, 0.1f);
            s.update();
            ASSERT_EQ(s.response().channels(), isBinaural ? 2u : 4u);
            ASSERT_GT(s.response().frames(), 2400u);

            // The convolution is 256 frames late. The source's gain is the same in all channels.
            const auto heard = s.play(source, listener, impulse(256 + s.response().frames()));
            const double gain = std::sqrt(energy(heard[0]) / energy(s.responseChannel(0)));
            // Collected over all channels, so that a nearly silent channel isn't judged against
            // its own small peak.
            LargestError error, peak;
            for (size_t c = 0; c < heard.size(); ++c) {
                const Samples ir = s.responseChannel(c);
                for (size_t n = 0; n < ir.size(); ++n) {
                    error.add(heard[c][256 + n] - gain * ir[n]);
                    peak.add(gain * ir[n]);
                }
            }
            EXPECT_LT(error.value() / peak.value(), 1e-4);
        }
    }
}

TEST(HearingByConvolution, IsAsLoudAsPathsAndFadesOverToThem) {
    ConvolvedScene s;
    auto* source = s.addSource({0, 0, -2});
    auto* listener = s.addListener();
    // Measuring plays the given number of frames, so it also moves a running cross-fade on.
    const auto level = [&](size_t frames) {
        return amplitude(s.play(source, listener, sine(frames))[0]);
    };
    s.update();
    // 1.02 ÷ √(1 + 2²) in harmonic 0, which is 1 ÷ √4π.
    EXPECT_NEAR(level(4800), 0.128, 0.00128);

    s.setFlag(qevAudioContextFlag_PartitionedIR, false);
    s.update(); // the only one of the cross-fade
    EXPECT_EQ(s.response().frames(), 0u);
    // Held by reference, so that the checks below see the same pair before and after its fade.
    const RenderPair& pair = **s.renderState(listener).renderPairs.begin();
    // Half of the convolution and half of the paths. At this edge between two bands the crossover
    // turns the phase by half a period, and the convolution has to follow.
    const Samples fading = s.play(source, listener, sine(24000, 774))[0];
    EXPECT_NEAR(amplitude(fading), 0.128, 0.004);
    // The fade outlasts the first 24000 frames but must have ended after 28800 more, which is 1.1
    // s in total at 48 kHz, without a further update.
    EXPECT_TRUE(pair.isConvolved());
    EXPECT_NEAR(level(28800), 0.128, 0.00128);
    EXPECT_FALSE(pair.isConvolved());
}

/// The game attenuates the source, so it is as loud at 50 m as at 3 m.
TEST(HearingByConvolution, NeverBurstsOutAfterAJumpNorDoPaths) {
    constexpr uint32_t delay = qevAudioSourceFlag_PropagationDelay;
    for (const auto& [isConvolved, clearedFlag] :
         {std::pair(true, 0u), {false, 0u}, {true, delay}, {false, delay}}) {
        SCOPED_TRACE(testing::Message() << isConvolved << " " << clearedFlag);
        ConvolvedScene s;
        s.setFlag(qevAudioContextFlag_PartitionedIR, isConvolved);
        auto* source = s.addSource({0, 0, -3});
        source->attenuationMode = qevAudioSourceAttenuation_None;
        source->flags &= ~clearedFlag;
        auto* listener = s.addListener();
        // The energy in each 10 ms.
        const auto hear = [&](int blocks) {
            std::vector<double> energies;
            while (blocks--) energies.push_back(energy(s.play(source, listener, sine(480))[0]));
            return energies;
        };
        s.update();
        // The last of twenty blocks, when the beginning of the sound has passed, is the measure
        // for what follows. Twice its energy is 3 dB more, four times is 6 dB.
        const double usual = hear(20).back();
        for (const float metres : {50, 3}) {
            // The sound is checked three times after the jump: with a light refresh alone, when
            // the background half has delivered paths from the old place, and after a full update
            // at the new one.
            source->transform.translation = {0, 0, -metres};
            s.refreshLightly(0.016f); // the last update is still running
            // Paths without a delay swell by 5 dB before the new gain meets the new path.
            EXPECT_THAT(hear(5), testing::Each(testing::Lt(4 * usual))) << metres;
            s.endBackgroundHalf(); // it has traced the last place
            EXPECT_THAT(hear(20), testing::Each(testing::Lt(2 * usual))) << metres;
            s.update(); // the only one
            const auto after = hear(20);
            EXPECT_THAT(after, testing::Each(testing::Lt(2 * usual))) << metres;
            EXPECT_NEAR(after.back(), usual, 0.05 * usual) << metres;
        }
        // A look from elsewhere between two full updates leaves nothing behind.
        for (const float metres : {50, 3}) {
            // Goes to 50 m and back with light refreshes alone, playing nothing in between.
            source->transform.translation = {0, 0, -metres};
            s.refreshLightly(0.016f);
        }
        for (const float metres : {3, 5}) {
            source->transform.translation = {0, 0, -metres};
            // With no attenuation by distance, 3 m and 5 m must both give the usual level to
            // within 5 %. A gain left over from the 50 m would stand out.
            s.update();
            EXPECT_NEAR(hear(20).back(), usual, 0.05 * usual) << metres;
        }
    }
}

TEST(HearingByConvolution, RingsOutWhenTheSourceHasGoneAndPlaysNoOldSoundOnItsReturn) {
    ConvolvedScene s;
    s.setProperty(qevAudioContextProperty_QualityScale, 0.1f);
    s.addMesh(meshes::box({-5, -5, -5}, {5, 5, 5}), meshes::material(s.context, 0.1f, 0.5f));
    auto* source = s.addSource({1, 0, -1}, 0.3f);
    source->flags &= ~qevAudioSourceFlag_PropagationDelay;
    auto* listener = s.addListener({}, 0.1f);
    const auto convolve = [&](bool on) {
        s.setFlag(qevAudioContextFlag_PartitionedIR, on);
        s.update();
    };
    const auto hear = [&](const Samples& sound) { return s.play(source, listener, sound)[0]; };

    // The convolution stands still with noise in it, and the network has time to fall silent.
    convolve(true);
    // The flag goes off before the noise starts, so the noise enters the convolution during its
    // cross-fade to the paths.
    convolve(false);
    const double sounding = energy(hear(noise(48000)));
    hear(Samples(4 * 48000));
    convolve(true);
    hear(Samples(1024)); // output that was already complete, while the gain is below 5 %
    // A billionth of the energy is 90 dB down, so even a faint rest of the old noise would be
    // noticed.
    EXPECT_LT(energy(hear(Samples(48000))), 1e-9 * sounding);

    // The last tenth of a second comes long after a fade-out would have ended.
    ASSERT_GT(s.response().frames(), 24000u);
    const Samples whole = hear(impulse(24000));
    // Lets the first impulse run through the whole response, or its tail would add to that of the
    // second.
    hear(Samples(s.response().frames()));
    hear(impulse(480));
    // The source leaves the scene but still exists, so hear can go on writing silence to it.
    qevAudio_SceneRemoveSource(s.scene, source);
    s.update();
    // The 480 frames with the source and these 23520 without it make 24000. The last 4800 frames
    // of both recordings therefore lie equally far behind their impulse and can be compared.
    const Samples orphaned = hear(Samples(24000 - 480));
    EXPECT_NEAR(energy(std::span(orphaned).last(4800)) / energy(std::span(whole).last(4800)), 1,
                0.01);
}

TEST(HearingByConvolution, RecoversFromAListenersGainWhoseSquareOverflows) {
    ConvolvedScene s;
    s.setProperty(qevAudioContextProperty_QualityScale, 0.02f);
    s.setFlag(qevAudioContextFlag_LimitPartitionedIR, false);
    s.addMesh(meshes::box({-5, -5, -5}, {5, 5, 5}), meshes::material(s.context, 0.5f, 0.5f, 0));
    s.addSource({0, 0, -2});
    auto* listener = s.addListener();
    qevAudio_ListenerSetPropertyf(listener, qevAudioListenerProperty_MaxIRLength, 0.3f);
    s.update();
    const double before = energy(s.responseChannel(0));

    // The square of 1e30 is 1e60, far above the largest float of about 3.4e38. An infinite energy
    // would never leave an average that takes in its old value.
    qevAudio_ListenerSetPropertyf(listener, qevAudioListenerProperty_Gain, 1e30f);
    s.update();
    qevAudio_ListenerSetPropertyf(listener, qevAudioListenerProperty_Gain, 1);
    // Fifteen times 27 dB are 405 dB, more than the 385 dB between an energy of 1 and the largest
    // float.
    for (int i = 0; i < 15; ++i) s.update(2); // old energy falls by 27 dB in each
    EXPECT_NEAR(10 * std::log10(energy(s.responseChannel(0)) / before), 0, 3);
}

TEST(HearingByConvolution, OfAShapeStaysFiniteWhenTheSquareOfItsGainOverflows) {
    // The square of 1e19 is 1e38, so close to the largest float of 3.4e38 that a further factor of
    // 4 overflows. The square of FLT_MAX overflows by itself.
    for (const float gain : {1e19f, FLT_MAX}) {
        ConvolvedScene s;
        s.setProperty(qevAudioContextProperty_QualityScale, 0.02f);
        s.addMesh(meshes::box({-5, -5, -5}, {5, 5, 5}), meshes::material(s.context, 0.5f, 0.5f, 0));
        auto* source = s.addSource({0, 0, -2});
        qevAudio_SourceSetGeometry(source, meshes::sphere(s.context, {}, 0.5f));
        qevAudio_SourceSetPropertyf(source, qevAudioSourceProperty_Gain, gain);
        auto* listener = s.addListener();
        s.update();
        const double heard = energy(s.play(source, listener, noise(4800))[0]);
        // Asks for more than silence, so that a sound dropped because of its gain doesn't pass as
        // finite.
        EXPECT_TRUE(std::isfinite(heard) && heard > 0) << gain << ": " << heard;
    }
}

TEST(HearingByConvolution, FollowsTheHeadAndFallsSilentBehindAWall) {
    for (const float radius : {0.0f, 0.3f}) { // interpolated, and in harmonics
        SCOPED_TRACE(radius);
        ConvolvedScene s;
        auto* source = s.addSource({2, 0, 0}, radius);
        auto* listener = s.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
        const auto listen = [&] {
            s.update();
            // These first 100 ms take up the fade from the previous state, and their sound is
            // discarded. The next 100 ms are measured.
            s.play(source, listener, noise(4800));
            const auto ears = s.play(source, listener, noise(4800));
            return std::pair(energy(ears[0]), energy(ears[1]));
        };
        const auto [left, right] = listen();
        EXPECT_GT(right, 10 * left);

        // Half a turn about the y axis, so that the source on the right comes to the left ear. The
        // scale of 3 in the basis must not change the level, which is why the left ear is compared
        // with what the right one heard before.
        listener->transform.basis = {{-3, 0, 0}, {0, 3, 0}, {0, 0, -3}};
        const auto [turnedLeft, turnedRight] = listen();
        EXPECT_GT(turnedLeft, 10 * turnedRight);
        EXPECT_NEAR(turnedLeft / right, 1, 0.2);

        s.setFlag(qevAudioContextFlag_IndirectPaths, false);
        // The wall at x = 1 stands between the listener at 0 and the source at 2. With indirect
        // paths off, no way around it is left.
        s.addMesh(meshes::quad({1, -9, -9}, {1, 9, -9}, {1, 9, 9}, {1, -9, 9}),
                  meshes::material(s.context, 1, 0, 0));
        EXPECT_LT(listen().first, 1e-9 * right);
    }
}

TEST(HearingByConvolution, FadesInASoundThatWasHiddenFromItsStart) {
    ConvolvedScene s;
    s.setFlag(qevAudioContextFlag_IndirectPaths, false);
    auto* source = s.addSource({2, 0, 0});
    auto* listener = s.addListener();
    const qevAudioObject door =
        s.addMesh(meshes::quad({1, -9, -9}, {1, 9, -9}, {1, 9, 9}, {1, -9, 9}),
                  meshes::material(s.context, 1, 0, 0));
    s.update();
    // Playing while the door is shut sets the pair going in silence, so that the sound has to rise
    // from zero once the door has gone.
    EXPECT_EQ(energy(s.play(source, listener, sine(4800))[0]), 0);

    qevAudio_SceneRemoveObject(s.scene, door);
    s.update();
    const Samples heard = s.play(source, listener, sine(4800))[0];
    // A straight line over 20 ms passes 10 % and 90 % some 770 frames apart.
    const auto level = float(amplitude(heard));
    // 20 ms are 960 frames, and the 80 % between the two thresholds take 768 of them. The
    // difference of two onsets doesn't depend on when the fade begins.
    EXPECT_NEAR(onset(heard, 0, 0.9f * level) - onset(heard, 0, 0.1f * level), 770, 150);
}

TEST(HearingByConvolution, ReportsResponsesOnlyWhereTheyAreBuiltAndWanted) {
    ConvolvedScene s;
    s.addSource({0, 0, -2});
    s.addListener();
    s.addListener({}, 0, qevAudioChannelLayout_Stereo, 2);
    s.update();
    EXPECT_EQ(s.response(0).frames(), 1024u);
    // Pair 1 belongs to the stereo listener, which gets no response although the flags of the
    // result ask for one.
    EXPECT_EQ(s.response(1).frames(), 0u);

    // Replaces the flags, so pressure responses are no longer asked for while convolution stays
    // on.
    qevAudio_SceneResultSetFlags(s.result, qevAudioSceneResultFlag_IntensityIR);
    s.update();
    s.update(); // the half that had a response
    EXPECT_EQ(s.response(0).frames(), 0u);
}
