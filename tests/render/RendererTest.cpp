/*
 * Plays short signals through a scene made by hand, and compares the sound or the state left in
 * the renderer with numbers worked out beforehand. A test sets paths, decays, gains or modes in
 * the scene, hands them over with an update and then plays a block, so a change to the scene needs
 * an update before it can be heard. Blocks join without a gap: a fade begun in one goes on in the
 * next. Where the halves of an update matter, a test calls updateSync, updateAsync and
 * endAsyncUpdate itself, to read sound or change the scene in between.
 */
#include "render/Renderer.h"

#include <gmock/gmock.h>

#include "ir/SceneResult.h"
#include "render/HandMadeScene.h"

using namespace qeva;
using namespace signals;
using math::Vector4;
using Mode = PropagationPair::Mode;

namespace {

const Vector4 ahead(0, 0, -1), toTheRight(1, 0, 0);
// The harmonic of order 0, 1 ÷ √(4π) in all directions. A path of gain 1 puts this much of a
// constant into the first channel, so dividing by it gives back the gain.
constexpr float omniY = 0.2820948f;

Samples silence(float seconds) { return Samples(size_t(seconds * rate)); }
Samples constant(float seconds) { return Samples(size_t(seconds * rate), 1.0f); }

/// Of all paths together, at the end of a constant that lasts so long.
float gainAfter(HandMadeScene& s, float seconds) {
    // The last sample alone is judged, which leaves filters and fades the whole duration to move
    // on. A further call continues where this one stopped.
    return s.play(constant(seconds)).back() / omniY;
}

TEST(Renderer, DelaysPathsFromTheDirectSoundOn) {
    const struct {
        float direct, reflected;
        uint32_t flags;
        // In frames: 0.05 s × 48000 = 2400. A delay of 0.3 s would be 14400, but it is held at 0.2
        // s, which is 9600. Without the flag the direct sound comes at once.
        size_t firstPulse;
    } cases[] = {{0.05f, 0.07f, qevAudioSourceFlag_PropagationDelay, 2400},
                 {0.05f, 0.07f, 0, 0},
                 {0.3f, 0.32f, qevAudioSourceFlag_PropagationDelay, 9600}};
    for (const auto& [direct, reflected, flags, firstPulse] : cases) {
        HandMadeScene s;
        PropagationPair& pair = s.addPair(flags);
        s.setDirect(pair, 1, ahead, direct);
        s.addReflection(pair, 1, 0.25f, toTheRight, reflected);
        s.update();
        s.play(silence(0.02f)); // the reflection fades in

        const Samples heard = s.play(impulse(12000));
        EXPECT_EQ(onset(heard, 0, 0.01f), firstPulse);
        // The reflection keeps its 0.02 s, or 960 frames, behind the direct sound, even where that
        // one's delay is held or left out. The search starts 500 frames late so that it doesn't
        // stop at the first pulse.
        EXPECT_EQ(onset(heard, firstPulse + 500, 0.005f), firstPulse + 960);
        // Paths are given by energy and heard by amplitude: √0.25 = 0.5.
        EXPECT_NEAR(heard[firstPulse + 960] / heard[firstPulse], 0.5f, 0.002f);
    }
}

/// A reported velocity tells that a source is fast. How fast, updates see as well.
TEST(Renderer, FollowsAFastSourceAsFarAsItMoves) {
    // Each source moves, or stands, for one second from a delay of 0.02 s. At a speed of 0.05 it
    // ends at 0.07 s, and the renderer should be there too if it follows exactly.
    const struct {
        const char* what;
        float speed, reported, followed; // seconds of delay per second
    } cases[] = {
        {"exactly", 0.05f, 0.05f, 0.05f},
        {"by a velocity in another unit", 0.05f, 0.18f, 0.05f},
        {"not at all, by one that still holds a jump", 0.0f, 0.8f, 0.0f},
        {"slowly, without one", 0.05f, 0.0f, tuning::maxDelayRate},
    };
    for (const auto& [what, speed, reported, followed] : cases) {
        HandMadeScene s;
        s.scene.setMedium({343, 1.2f, {}});
        PropagationPair& pair = s.addPair();
        for (int update = 0; update <= 20; ++update) { // in a second
            const float delay = 0.02f + speed * 0.05f * float(update);
            s.setDirect(pair, 1, ahead, delay);
            // Distance and delay have to tell of the same movement, here at 343 m per second of
            // delay.
            pair.directIR.minDistance = 343 * delay;
            pair.directIR.dopplerRatio = reported;
            s.update();
            // Time passes for the delay while sound is read. 20 blocks of 0.05 s make up the
            // second; the last update sets the end point and needs no block.
            if (update < 20) s.play(silence(0.05f));
        }
        // Silence was played, so the delay is taken from the render pair itself. The tolerance
        // leaves room for a delay that trails its target a little.
        const float heard = (*s.listener().renderPairs.begin())->preDelay.currentDelay();
        EXPECT_NEAR(heard, 0.02f + followed, 0.012f) << what;
    }
}

/// A constant passes through the lowest band alone, and unchanged.
TEST(Renderer, GivesEachPathItsDirectionAtAllBandCountsAndOrders) {
    // The direct path and the rest have orders of their own. With 0 and 2, channel 0 has both
    // paths, channels 1 to 8 have the reflection alone, and from 9 on there is silence.
    const struct {
        size_t bands, directOrder, reverbOrder;
    } formats[] = {{4, 3, 1}, {8, 0, 2}, {12, 5, 5}};
    // Both have length 1, and they share no axis but z, so that swapped axes or signs show up in
    // some channel.
    const Vector4 direct(0.6f, 0, 0.8f), reflected(0, -0.8f, 0.6f);
    const DirectionHarmonics<5> directY(direct), reflectedY(reflected);

    for (const auto& [bands, directOrder, reverbOrder] : formats) {
        HandMadeScene s(bands, directOrder, reverbOrder,
                        {ChannelLayout::Type::SphericalHarmonics, 36});
        PropagationPair& pair = s.addPair();
        s.setDirect(pair, 4, direct, 0);
        s.addReflection(pair, 1, 9, reflected, 0.01f);
        s.update();
        s.play(constant(0.2f));

        // One frame of 36 channels is enough once the constant has settled, as each channel then
        // holds a gain times a harmonic.
        Samples frame(36);
        s.renderBlock(constant(1).data(), 1, frame.data());
        for (size_t n = 0; n < frame.size(); ++n) {
            // An order n fills the channels from n² to (n + 1)² − 1: channel 8 is still of order
            // 2, channel 9 of order 3.
            const size_t order = size_t(std::sqrt(n));
            // The energies 4 and 9 become the gains 2 and 3.
            const float expected = (order <= directOrder ? 2 * directY.values[n] : 0) +
                                   (order <= reverbOrder ? 3 * reflectedY.values[n] : 0);
            EXPECT_NEAR(frame[n], expected, 0.01f) << bands << " bands, channel " << n;
        }
    }
}

// The gains are 2 for the direct path and 1 for the reflection. Each path fades by itself over
// 0.02 s: after half of that, 2 × 0.5 + 1 = 2 is left.
TEST(Renderer, FadesOutPathsThatAreNoLongerFound) {
    HandMadeScene s;
    PropagationPair& pair = s.addPair();
    s.setDirect(pair, 4, ahead, 0);
    s.addReflection(pair, 1, 1, ahead, 0.01f);
    s.update();
    EXPECT_NEAR(gainAfter(s, 0.2f), 3, 0.01f);

    pair.directIR.reset();
    s.update();
    EXPECT_NEAR(gainAfter(s, 0.01f), 2, 0.02f) << "half way";
    EXPECT_NEAR(gainAfter(s, 0.02f), 1, 0.01f);
    pair.earlyIR.selectedCount = 0;
    s.update();
    // Exactly zero, not merely small: a path that has faded out must add nothing more.
    EXPECT_EQ(gainAfter(s, 0.03f), 0);
}

// Down takes 0.2 s, so half is left after 0.1 s and nothing after 0.21 s. Up takes 0.05 s: on the
// way from 0 to 2 the gain passes 1 after 0.025 s.
TEST(Renderer, LowersTheListenersGainSlowlyAndRaisesItFast) {
    HandMadeScene s;
    s.setDirect(s.addPair(), 1, ahead, 0);
    s.update();
    s.scene.listeners[0].outputGain = 0;
    s.update();
    EXPECT_NEAR(gainAfter(s, 0.1f), 0.5f, 0.01f);
    EXPECT_EQ(gainAfter(s, 0.11f), 0);
    s.scene.listeners[0].outputGain = 2;
    s.update();
    EXPECT_NEAR(gainAfter(s, 0.025f), 1, 0.01f);
}

/// A pair with a result that asks for both spectra.
struct ReportingScene : HandMadeScene {
    // The pair keeps a pointer to a member of this struct, so a ReportingScene has to stay where
    // it was built. Members are initialised in the order of their declaration, after the base
    // class, so the pair exists by the time this body runs.
    ReportingScene() {
        result.flags = TransducerPairResult::rt60Flag | TransducerPairResult::levelFlag;
        pair.results.addNew(&result);
    }
    float rt60() const { return result.rt60Spectrum[1].value; }
    float level() const { return result.levelSpectrum[1].value; }

    PropagationPair& pair = addPair();
    TransducerPairResult result{nullptr, nullptr};
};

// A bin of the histogram lasts 1024 frames, so 0.8 s are 37.5 bins, over which the energy falls by
// 60 dB, or 10^−6. The level is the root of the sum over all bins, a geometric series that starts
// at 1.
TEST(Renderer, RingsAsLongAsTheHistogramAndFromItsSide) {
    ReportingScene s;
    s.setDecay(s.pair, 0.8f, 1, toTheRight);
    s.update();
    EXPECT_NEAR(s.rt60(), 0.8f, 0.001f);
    EXPECT_NEAR(s.level(), 1.801f, 0.001f); // the root of 1 ÷ (1 − 10^(−6 ÷ 37.5))
    EXPECT_EQ(s.result.rt60Spectrum.size(), 4u);
    EXPECT_EQ(s.result.levelSpectrum[3].frequency, s.scene.bands[3].centre);

    // Order 1 has four channels, interleaved. The burst lasts 0.1 s, and the silence appended to
    // it leaves room for the tail.
    Samples burst = noise(4800), field(4 * 48000), omni;
    burst.resize(48000);
    s.renderBlock(burst.data(), burst.size(), field.data());
    double fromTheRight = 0, fromAbove = 0;
    for (size_t n = 0; n < burst.size(); ++n) {
        omni.push_back(field[4 * n]);
        // Sound from +x is negative in channel 3 against channel 0, hence the minus: the sum grows
        // when both channels carry the same sound from that side. Channel 1 does the same for y,
        // where nothing should stand out.
        fromTheRight -= field[4 * n] * field[4 * n + 3];
        fromAbove -= field[4 * n] * field[4 * n + 1];
    }
    const auto decibels = [&](size_t first) {
        // Over 0.2 s, long enough to even out the noise.
        return 10 * std::log10(energy(std::span(omni).subspan(first, 9600)));
    };
    // Half of the 0.8 s should cost half of the 60 dB. Both windows lie after the burst's end at
    // frame 4800, so they hold nothing but the tail.
    EXPECT_NEAR(decibels(12000) - decibels(12000 + 19200), 30, 3) << "in 0.4 s";
    EXPECT_GT(fromTheRight, 0.3 * energy(omni));
    EXPECT_LT(std::abs(fromAbove), 0.1 * energy(omni));
}

TEST(Renderer, LimitsAndSmoothsReverberationTimes) {
    ReportingScene s;
    // Two bins of equal energy have no slope, which would mean an endless tail. The time is held
    // at 10 s.
    s.addDiffuse(s.pair, 3, 1, ahead);
    s.addDiffuse(s.pair, 10, 1, ahead);
    s.update();
    EXPECT_EQ(s.rt60(), 10) << "it doesn't fall";

    s.setDecay(s.pair, 2, 1, ahead);
    // The new time counts for a quarter: 0.75 × 10 + 0.25 × 2 = 8.
    s.pair.binnedIR.weight = 0.25f;
    s.update();
    EXPECT_NEAR(s.rt60(), 8, 0.01f);

    s.pair.mode = Mode::partitioned;
    s.update();
    s.pair.mode = Mode::binned;
    s.update();
    // Although the weight is still 0.25, the new time is taken as it is. Mixed with the 8 s from
    // before it would be 6.5.
    EXPECT_NEAR(s.rt60(), 2, 0.01f) << "what it had before convolution is too old";
}

TEST(Renderer, CountsWeakUnplayedReflectionsAsReverberation) {
    ReportingScene s;
    // Four bins of 2.5 make 10. One reflection of the five below adds its energy of 1, hence the
    // root of 11.
    for (const size_t bin : {0, 1, 2, 3}) s.addDiffuse(s.pair, bin, 2.5f, ahead);
    s.addReflection(s.pair, 1, 1.5f, ahead, 0.01f);        // is played
    s.addReflection(s.pair, 2, 2, ahead, 0.01f, false);    // a fifth of the histogram: an echo
    s.addReflection(s.pair, 3, 1, ahead, 0.01f, false);    // counts
    s.addReflection(s.pair, 4, 0.5f, ahead, 0.09f, false); // after the last bin
    // A delay far beyond what an integer can hold. It has to be sorted out before it is turned
    // into the index of a bin.
    s.addReflection(s.pair, 5, 0.25f, ahead, 1e30f, false);
    s.update();
    EXPECT_NEAR(s.level(), std::sqrt(11.0f), 1e-5f);
}

/// Nothing builds responses here, so convolution is silent and the fades are heard by themselves.
TEST(Renderer, CrossFadesBetweenModes) {
    HandMadeScene s;
    PropagationPair& pair = s.addPair();
    s.setDirect(pair, 1, ahead, 0);
    // For a pair that has been heard, a change of mode fades over 1 s, unlike the 0.05 s in which
    // a new pair goes over to its first response.
    const auto switchTo = [&](Mode mode) {
        pair.mode = mode;
        s.update();
    };

    pair.mode = Mode::partitioned;
    s.updateSync();
    EXPECT_NEAR(gainAfter(s, 0.05f), 1, 0.01f) << "a new pair's direct path stands in,";
    s.renderer.updateAsync(s.scene);
    EXPECT_NEAR(gainAfter(s, 0.05f), 1, 0.01f) << "also while its first response is built";
    // The short fade starts here: half is left after 0.025 s, and exactly nothing once 0.05 s have
    // passed.
    s.renderer.endAsyncUpdate();
    EXPECT_NEAR(gainAfter(s, 0.025f), 0.5f, 0.01f);
    EXPECT_EQ(gainAfter(s, 0.026f), 0);

    switchTo(Mode::binned);
    EXPECT_NEAR(gainAfter(s, 1), 1, 0.01f);
    switchTo(Mode::partitioned);
    EXPECT_NEAR(gainAfter(s, 0.5f), 0.5f, 0.01f);
    // Turned round at 0.5, the fade takes a full second for the remaining half: 0.75 after 0.5 s,
    // and 1 after 1 s.
    switchTo(Mode::binned);
    EXPECT_NEAR(gainAfter(s, 0.001f), 0.5f, 0.01f) << "it turns round with its sound kept";
    EXPECT_NEAR(gainAfter(s, 0.5f), 0.75f, 0.01f);
    EXPECT_NEAR(gainAfter(s, 0.5f), 1, 0.01f);
}

/// Its gain makes up for the distance, which the paths know at once.
TEST(Renderer, KeepsTheLevelOfASourceThatJumpsAwayAsItGoesOverToConvolution) {
    HandMadeScene s;
    PropagationPair& pair = s.addPair();
    s.setDirect(pair, 1, ahead, 0);
    s.scene.sources[0].attenuationMode = qevAudioSourceAttenuation_None;
    pair.directIR.minDistance = 3;
    s.update();
    pair.directIR.minDistance = 50;
    s.updateSync();
    pair.mode = Mode::partitioned;
    s.renderer.updateAsync(s.scene);
    s.updateSync(false); // while the response is built
    // A tenth of the fade of 1 s is over, and the gain for 50 m is 50. Had the paths kept the gain
    // for 3 m, 2.7 would be heard.
    EXPECT_NEAR(gainAfter(s, 0.1f), 0.9f * 50, 0.1f);
}

/// A shot beside a faint hum, both as loud from anywhere. The response is still that of 3 m.
TEST(Renderer, KeepsTheLevelOfASourceThatStartsAfterAJumpAway) {
    HandMadeScene s;
    PropagationPair& pair = s.addPair();
    s.setDirect(pair, 1, ahead, 0);
    pair.mode = Mode::partitioned;
    // Added for its source, which joins the first cluster later on. The listener is given the
    // first pair alone.
    s.addPair();
    for (auto& source : s.scene.sources) source.attenuationMode = qevAudioSourceAttenuation_None;
    s.scene.sources[0].soundPower = 1e-6f;
    s.scene.listeners[0].pairCount = 1;
    Cluster& cluster = s.scene.clusters[0];
    const auto standAt = [&](float metres) {
        s.scene.listeners[0].localCenter = {0, 0, metres};
        pair.directIR.minDistance = metres;
    };
    standAt(3);
    s.update();
    s.play(constant(0.1f));

    standAt(50);
    cluster.hasJumped = true;
    s.updateSync(false);
    // The flag is down again when the second source starts, so the renderer must remember from the
    // update before that the response is older than the jump.
    cluster.hasJumped = false;
    cluster.memberCount = 2;
    s.updateSync(false);
    // √10 is about 3.2, which suits a response of 3 m. A gain of about 50, right for the new
    // distance, would make the shot far too loud with the old response.
    EXPECT_NEAR(s.listener().findRenderPair(pair)->sources[1].gain.current(), std::sqrt(10.0f),
                0.01f);
}

// As long as nothing of a new pair has been heard, there is nothing to fade from: convolution
// takes over at once. After a read, the direct path needs its 0.05 s, half of which is left after
// 0.025 s.
TEST(Renderer, TakesANewPairToConvolutionAtOnceUnlessAReadHasComeFirst) {
    for (const bool isReadDuringTheBuild : {false, true}) {
        HandMadeScene s;
        PropagationPair& pair = s.addPair();
        s.setDirect(pair, 1, ahead, 0);
        pair.mode = Mode::partitioned;
        s.updateSync();
        s.renderer.updateAsync(s.scene);
        if (isReadDuringTheBuild) {
            EXPECT_NEAR(gainAfter(s, 0.05f), 1, 0.01f);
        }
        s.renderer.endAsyncUpdate();
        EXPECT_NEAR(gainAfter(s, 0.025f), isReadDuringTheBuild ? 0.5f : 0, 0.01f);
    }
}

/// As one does that ranks last among those that can be convolved.
TEST(Renderer, KeepsTheSoundOfAPairThatWaversBetweenModes) {
    HandMadeScene s;
    PropagationPair& pair = s.addPair(0);
    s.setDirect(pair, 1, ahead, 0);
    s.addReflection(pair, 1, 1, ahead, 0.1f);
    pair.mode = Mode::partitioned;
    s.update();
    pair.mode = Mode::binned;
    s.update();
    // Longer than the reflection's 0.1 s, so that both paths sound and add up to 2.
    s.play(constant(1));

    for (int turn = 0; turn < 4; ++turn) {
        pair.mode = turn % 2 ? Mode::binned : Mode::partitioned;
        s.update();
        // 0.05 s of a fade of 1 s cost about a twentieth, from 2 to 1.9. If the pair lost its
        // stored sound at a turn, the reflection would be missing for 0.1 s and the sum would drop
        // towards 1.
        for (const float sample : s.play(constant(0.05f))) ASSERT_GT(sample / omniY, 1.75f) << turn;
    }
}

TEST(Renderer, PlaysNoOldSoundWhenAPairReturnsFromConvolution) {
    HandMadeScene s;
    PropagationPair& pair = s.addPair(0);
    s.setDirect(pair, 1, ahead, 0);
    s.addReflection(pair, 1, 1, ahead, 0.15f);
    s.setDecay(pair, 2, 1, ahead);
    s.update();
    pair.mode = Mode::partitioned;
    s.update();
    // 50000 frames are just over the 1 s of the fade, so the paths have gone silent while noise
    // was still coming in.
    EXPECT_GT(energy(s.play(noise(50000))), 0);

    pair.mode = Mode::binned;
    s.update();
    // The reflection's 0.15 s and the tail of 2 s would both still hold noise if they weren't
    // emptied. Even a trace of it fails the test.
    EXPECT_EQ(energy(s.play(silence(0.5f))), 0);
}

/// Most talkers of a crowd are silent, and cost little. What follows a rest sounds as the first
/// did, though all gains have changed twice meanwhile.
TEST(Renderer, RestsPairsThatHaveRungOut) {
    HandMadeScene s;
    PropagationPair& pair = s.addPair();
    Samples word = noise(4800);
    word.resize(24000);
    const auto playAt = [&](float energyOfAll) {
        // Three times the reverberation time of 0.5 s, enough for the tail to fall by some 180 dB.
        s.play(silence(1.5f));
        s.setDirect(pair, energyOfAll, ahead, 0.01f);
        s.setDecay(pair, 0.5f, energyOfAll, ahead);
        s.update();
        // Exactly zero, so the pair adds nothing while it rests, not just very little.
        EXPECT_EQ(energy(s.play(silence(0.1f))), 0);
        return s.play(word);
    };
    const Samples first = playAt(1);
    playAt(4);
    const Samples again = playAt(1);
    // The energy went from 1 to 4 and back. Gains that glided from the old values after the rest,
    // instead of starting at the new ones, would change the beginning of the word.
    for (size_t n = 0; n < word.size(); ++n) ASSERT_NEAR(again[n], first[n], 1e-5f) << n;
}

/// A camera cuts from a hall to a small room, and back.
TEST(Renderer, RestsNoPairThatStillRings) {
    HandMadeScene s;
    PropagationPair& pair = s.addPair();
    const auto moveTo = [&](float rt60) {
        s.setDecay(pair, rt60, 1, ahead);
        s.update();
    };
    moveTo(8);
    s.play(noise(4800));
    s.play(silence(1));
    const double ringing = energy(s.play(silence(0.1f)));
    moveTo(0.1f);
    // At 0.1 s this second is enough for any tail to die. If the pair were put to rest with its
    // sound still stored, the return to 8 s would let it ring on.
    s.play(silence(1));
    moveTo(8);
    EXPECT_LT(energy(s.play(silence(0.1f))), 1e-6 * ringing);
}

/// The listener's level may raise by 100 dB what the context has scaled down.
TEST(Renderer, RestsNoPairThatIsStillHeard) {
    HandMadeScene s;
    s.setDirect(s.addPair(), 1, ahead, 0);
    // A power of 1e-20 is an amplitude of 1e-10, and the listener's gain lifts it to 1e-5. Judged
    // by the source alone, the pair would seem silent.
    s.scene.sources[0].soundPower = 1e-20f;
    s.scene.listeners[0].outputGain = 1e5f;
    s.update();
    EXPECT_NEAR(gainAfter(s, 1.5f), 1e-5f, 1e-7f);
}

TEST(Renderer, FadesAPairsOnlySourceOutInAStraightLine) {
    HandMadeScene s;
    s.setDirect(s.addPair(), 1, ahead, 0);
    s.setDecay(s.pairs[0], 1, 1e-12f, ahead); // a tail, too faint to be heard
    s.update();
    s.play(constant(0.2f));

    s.scene.listeners[0].pairCount = 0;
    s.update();
    // The source fades over 0.05 s, or 2400 frames, so a straight line loses 100 ÷ 2400 in each
    // step of 100 frames.
    const Samples heard = s.play(constant(0.1f));
    // The crossover's lowest band is some 3 ms late.
    for (size_t n = 1000; n + 100 <= 2400; n += 100)
        EXPECT_NEAR((heard[n] - heard[n + 100]) / omniY, 100.0f / 2400, 0.002f) << n;
    EXPECT_NEAR(heard.back(), 0, 1e-4f);
    EXPECT_EQ(s.renderer.findSource(0)->pairCount, 0u);

    // With the 0.1 s played above, 1.15 s of the 1.2 s are over. The 0.1 s further down goes past
    // the end.
    s.play(silence(1.05f));
    s.update();
    EXPECT_EQ(s.listener().renderPairs.size(), 1u) << "1 s of tail, and 0.2 s to fade";
    s.play(silence(0.1f));
    s.updateSync(false);
    EXPECT_EQ(s.listener().renderPairs.size(), 1u) << "a background half may still use it";
    s.update();
    EXPECT_EQ(s.listener().renderPairs.size(), 0u);
}

TEST(Renderer, KeepsAStalePairForAsLongAsItsTailIsRead) {
    HandMadeScene s;
    s.setDecay(s.addPair(), 3, 1, ahead);
    s.update();
    s.scene.listeners[0].pairCount = 0;
    // 40 updates, but 2 s of sound, which is less than the tail's 3 s. What counts is the sound
    // that was read, not the number of updates.
    for (int i = 0; i < 40; ++i) {
        s.update();
        s.play(silence(0.05f));
    }
    EXPECT_EQ(s.listener().renderPairs.size(), 1u);
}

/// As for a listener that comes back to a scene.
TEST(Renderer, GivesAPairANewRenderPairWhenItsOwnHasRungOutOrIsGone) {
    HandMadeScene s;
    s.setDirect(s.addPair(), 1, ahead, 0);
    s.setDirect(s.addPair(), 4, ahead, 0);
    const auto list = [&](uint32_t first, uint32_t count) {
        s.scene.listeners[0].firstPair = first;
        s.scene.listeners[0].pairCount = count;
        s.update();
    };
    list(0, 1);
    list(0, 0);
    s.play(constant(0.1f)); // half of its fade
    list(0, 1);
    EXPECT_NEAR(gainAfter(s, 0.2f), 1, 0.01f);

    list(0, 0);
    s.play(constant(0.3f));
    list(1, 1);
    // The second pair has been given the place that the first one left, and the first still holds
    // the old index. It must notice that the place now belongs to another, or one of the gains 1
    // and 2 would be missing from the 3 below.
    ASSERT_EQ(s.pairs[0].renderIndex, s.pairs[1].renderIndex);
    list(0, 2);
    EXPECT_NEAR(gainAfter(s, 0.2f), 3, 0.01f);
}

/// That of the scene which the listener has left, while its new scene has full updates.
TEST(Renderer, DeletesNoPairWhileABackgroundHalfRuns) {
    HandMadeScene s;
    s.addPair().mode = Mode::partitioned;
    s.updateSync();
    s.renderer.updateAsync(s.scene);

    s.scene.listeners[0].pairCount = 0;
    for (int i = 0; i < 30; ++i) s.updateSync();
    // Another reason to start afresh, and it too has to wait until the background half has ended.
    s.scene.sampleRate /= 2;
    s.updateSync();
    EXPECT_EQ(s.listener().renderPairs.size(), 1u);

    s.renderer.endAsyncUpdate();
    s.updateSync();
    EXPECT_EQ(s.listener().renderPairs.size(), 0u);
}

TEST(Renderer, EndsMaskedTailsWhenManyRingOut) {
    const struct {
        int faintPairs;
        float theirEnergy; ///< beside one pair of 1
        // 15 faint pairs and the loud one make 16, which all ring on; with one more, the faint
        // ones end. At 1e-2, 20 dB below the loud pair, they are not masked, while 40 dB are
        // enough.
        int stillRinging;
        float preDelay = 0;
    } cases[] = {{15, 1e-4f, 16}, {16, 1e-4f, 1}, {16, 1e-2f, 17}, {16, 1e-4f, 1, 0.1f}};
    for (const auto& each : cases) {
        HandMadeScene s(4, 1, 1);
        s.setDecay(s.addPair(), 3, 1, ahead);
        for (int i = 0; i < each.faintPairs; ++i)
            s.setDecay(s.addPair(), 3, each.theirEnergy, ahead);
        for (PropagationPair& pair : s.pairs) pair.directIR.minDelay = each.preDelay;
        s.update();
        s.play(noise(4800));

        s.scene.listeners[0].pairCount = 0;
        s.updateSync();
        // 0.75 s, a quarter of the reverberation time, so a pair that has finished by now was
        // ended early.
        s.play(Samples(36000));
        int ringing = 0;
        for (const auto& pair : s.listener().renderPairs) ringing += !pair->isFinished();
        EXPECT_EQ(ringing, each.stillRinging) << each.faintPairs << " at " << each.theirEnergy;
    }
}

TEST(Renderer, HearsASourceOnceWhileItMovesToAnotherPair) {
    HandMadeScene s;
    for (int i = 0; i < 2; ++i) s.setDirect(s.addPair(), 1, ahead, 0);
    // Silent, so that all that is heard comes from the first source, through either pair.
    s.scene.sources[1].soundPower = 0;
    s.update();
    s.play(constant(0.2f));

    // The first pair's source joins the second's.
    s.scene.listeners[0].firstPair = 1;
    s.scene.listeners[0].pairCount = 1;
    s.scene.clusters[1].firstMember = 0;
    s.scene.clusters[1].memberCount = 2;
    // Lets the old pair ring on after the listener has dropped it, so both pairs carry the source
    // for a while.
    s.listener().findRenderPair(s.pairs[0])->tailTime = 1;
    s.update();
    // One pair has to fall exactly as the other rises. If the new one started at full gain, the
    // sum would come near 2; if the old one stopped first, there would be a gap.
    for (const float sample : s.play(constant(0.5f))) ASSERT_NEAR(sample / omniY, 1, 0.01f);
}

} // namespace
