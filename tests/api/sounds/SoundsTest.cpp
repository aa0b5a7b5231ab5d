/*
 * Plays sounds through a context, as an application would, and judges the samples that reach the
 * ears. A test places its sounds, renders them block by block and often mixes in the reverb that
 * they share. Rendering overwrites `left` and `right` while the mix-in adds to them, so whoever
 * wants the reverb alone must clear an ear in between. Where a lag or a gain has to be exact, a
 * click goes through a `PlainWorld`; elsewhere energies or levels of noise and hums are compared.
 */
#include <cmath>
#include <complex>
#include <functional>
#include <future>
#include <numbers>
#include <numeric>

#include "PlainWorld.h"
#include "api/sounds/SoundContext.h"
#include "math/LargestError.h"
#include "platform/AllocationCount.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

// The seed is fixed, so two calls of one length return the same samples. Tests rely on this when
// they compare worlds or feed the same block again and again.
std::vector<float> noise(int count) {
    QXS_RNGContext random;
    qevAudioShared_RandSeed(&random, 1);
    std::vector<float> samples(count);
    for (float& sample : samples) sample = qevAudioShared_Randf(&random) - 0.5f;
    return samples;
}

// A sum, not a mean, so only stretches of the same length compare. A single NaN among the samples
// makes the sum NaN, by which a test can tell a spoilt block.
float energy(const std::vector<float>& samples) {
    return std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0f);
}

/// A box around the listener whose walls reflect all bands alike.
void setRoom(SoundWorld& world, float width, float height, float depth, float reflectance) {
    const std::vector<float> bands(24, reflectance);
    ASSERT_EQ(qevAudio_SetAdvancedBoxRoomParametersUnity(world.context, true, bands.data(), width,
                                                         height, depth, 0, 0, 0),
              qevAudioSuccess);
}

/// The shared reverb alone, at the left ear, of a block of sound 0.
const std::vector<float>& sharedReverbOf(SoundWorld& world, const std::vector<float>& input) {
    // The render feeds the reverb but also writes the direct sound, which is wiped from the left
    // ear before the mix-in adds to it. The right ear isn't cleared and holds both. The result
    // refers to `world.left`, so the next call overwrites it; take its energy or a copy first.
    world.render(0, input.data());
    std::ranges::fill(world.left, 0.0f);
    world.mixIn();
    return world.left;
}

TEST(Sounds, KeepTheirRangesWhenTheUnitChanges) {
    SoundWorld world;
    qevAudio_SetAudioSourceRange(world.context, 0, 1, 10);
    qevAudio_SetAudioSourceRadius(world.context, 0, 2);
    // Three times, because a scale applied to the stored ranges would shrink them with every call:
    // 10 would end as 0.00001.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(qevAudio_SetUnitScale(world.context, 0.01f), 0);
    float rangeMin, rangeMax, radius;
    qevAudio_GetAudioSourceRange(world.context, 0, &rangeMin, &rangeMax);
    qevAudio_GetAudioSourceRadius(world.context, 0, &radius);
    EXPECT_THAT((std::vector{rangeMin, rangeMax, radius}), ElementsAre(1, 10, 2));

    qevAudio_SetAudioSourceRange(world.context, 0, 100, 1000); // centimetres
    qevAudio_GetAudioSourceRange(world.context, 0, &rangeMin, &rangeMax);
    // The setter takes units and the getter returns metres: 1000 × 0.01 = 10. As 0.01 has no exact
    // float, the product may be off by a rounding.
    EXPECT_THAT((std::vector{rangeMin, rangeMax}),
                ElementsAre(FloatNear(1, 1e-6f), FloatNear(10, 1e-5f)));
}

TEST(Sounds, AreHeardFromWhereTheyAreAsTheListenerSeesThem) {
    SoundWorld world(512);
    const std::vector<float> input = noise(512);
    const auto leftOverRight = [&](float x, float y, float z) {
        qevAudio_SetAudioSourcePos(world.context, 0, x, y, z);
        // Each block overwrites the ears, so the last of the four is judged, when the fade from
        // the place before is over.
        for (int block = 0; block < 4; ++block) world.render(0, input.data());
        return 10 * std::log10(energy(world.left) / energy(world.right));
    };
    EXPECT_GT(leftOverRight(-2, 0, 0), 6);
    EXPECT_LT(leftOverRight(2, 0, 0), -6);
    EXPECT_NEAR(leftOverRight(0, 0, -2), 0, 1.5f);
    // Who looks to the right hears on the left what was ahead.
    qevAudio_SetListenerVectors(world.context, 0, 0, 0, 1, 0, 0, 0, 1, 0);
    EXPECT_GT(leftOverRight(0, 0, -2), 6);
}

TEST(Sounds, OfTalkersAreLoudestWhereTheyFace) {
    const std::vector<float> input = noise(1024);
    const auto heard = [&](float facingZ, int32_t feature) {
        SoundWorld world;
        world.enable(feature);
        setRoom(world, 8, 3, 8, 0.3f);
        qevAudio_SetAudioSourceFlags(world.context, 0, qevAudioSoundFlag_Directivity);
        // The talker stands 1 m ahead of the listener, at z = −1, so with a `facingZ` of 1 it
        // looks at the listener and with −1 away.
        qevAudio_SetAudioSourceVectors(world.context, 0, 0, 0, -1, 0, 0, facingZ, 0, 1, 0);
        for (int block = 0; block < 4; ++block) sharedReverbOf(world, input);
        // Must be read before the next render, which replaces the reverb in `left` by the direct
        // sound.
        const float room = energy(world.left);
        world.render(0, input.data());
        return std::pair(energy(world.left), room);
    };
    const auto [front, sentFromFront] = heard(1, qevAudioEnable_LateReverberation);
    const auto [behind, sentFromBehind] = heard(-1, qevAudioEnable_LateReverberation);
    EXPECT_GT(front, 10 * behind); // above 3 kHz a talker is more than 16 dB weaker behind
    EXPECT_GT(sentFromFront, 2 * sentFromBehind);
}

/// Behind a talker, 3 kHz lie 16.49 dB below those in front, by the octave levels of the talker.
TEST(Sounds, OfTalkersAreAsDullBehindThemAtEveryRate) {
    for (const uint32_t rate : {16000, 44100, 48000}) {
        PlainWorld world;
        const qevAudioSpatializerContextConfiguration configuration{16, 1, rate, 256};
        ASSERT_EQ(qevAudio_InitializeContext(world.context, &configuration), qevAudioSuccess);
        qevAudio_SetAudioSourceFlags(world.context, 0, qevAudioSoundFlag_Directivity);
        const auto levelAt3kHz = [&](float facingZ) {
            qevAudio_ResetAudioSource(world.context, 0);
            qevAudio_SetAudioSourceVectors(world.context, 0, 0, 0, -5, 0, 0, facingZ, 0, 1, 0);
            world.click();
            // One bin of a Fourier transform, at 3 kHz: the phase turns once in rate ÷ 3000
            // samples, which is 16 at 48 kHz and 14.7 at 44.1 kHz. What the place and the ears do
            // to the click is the same for both facings and cancels in the difference of the
            // levels.
            std::complex<double> sum = 0;
            for (int i = 0; i < world.blockLength; ++i)
                sum += double(world.left[i]) *
                       std::polar(1.0, -2 * std::numbers::pi * 3000 / rate * i);
            return 20 * std::log10(std::abs(sum));
        };
        EXPECT_NEAR(levelAt3kHz(-1) - levelAt3kHz(1), -16.49, 0.1) << rate;
    }
}

/// The HRTF has two directions: below, a click at tap 0, and above, one at tap 1 with a measured
/// delay of 2 samples more. At an elevation of 45° they weigh ¼ and ¾.
TEST(Sounds, AreInterpolatedByTheMethodOfTheirContext) {
    constexpr float exact = PlainWorld::rounding;
    // From −90° to 90°, an elevation of 45° lies 135 ÷ 180 = ¾ of the way up. Bilinear weighs the
    // clicks where they are, at taps 0 and 1; measured delays move the upper one on by 2, to tap
    // 3. The nearest direction is the upper one alone. In the last case the two bins are off by
    // (0.31 + 0.17) ÷ 128 = 0.00375 together, just within the tolerance.
    const struct {
        int32_t method;
        std::vector<float> taps;
        float tolerance;
    } cases[] = {
        {qevAudioInterpolationMethod_Nearest, {0, 1, 0, 0}, exact},
        {qevAudioInterpolationMethod_MeasuredDelays, {0.25f, 0, 0, 0.75f}, exact},
        {qevAudioInterpolationMethod_Bilinear, {0.25f, 0.75f, 0, 0}, exact},
        // A delay of ¾ of a sample: sinc(tap − ¾). The bins at 0 Hz and at half the rate have no
        // phase; they are off by 0.31 and 0.17, and each is one of 128.
        {qevAudioInterpolationMethod_MagnitudePhase, {0.3f, 0.9f, -0.18f, 0.1f}, 0.004f},
    };
    for (const auto& [method, taps, tolerance] : cases) {
        PlainWorld world;
        static constexpr int32_t poles[] = {1, 1};
        world.set.ringCount = 2;
        world.set.azimuthCounts = poles;
        for (const int row : {2, 3}) {
            std::swap(world.hrirs[row * 128], world.hrirs[row * 128 + 1]);
            world.delays[row] += 2;
        }
        world.useHRTF();

        EXPECT_EQ(qevAudio_SetHRTFInterpolationMethod(world.context, method), qevAudioSuccess);
        qevAudio_SetAudioSourcePos(world.context, 3, 0, 5, -5);
        world.click(3);
        // At 140 samples to the metre, 0.078 m × π ÷ 2 make about 17 samples. The pointer to
        // sample 21 is the end, so four taps are taken. The headroom is divided out below, so that
        // they compare with the plain weights.
        std::vector<float> heard(&world.left[17], &world.left[21]); // after π/2 radii of the head
        for (float& tap : heard) tap /= PlainWorld::headroom;
        EXPECT_THAT(heard, Pointwise(FloatNear(tolerance), taps)) << "method " << method;
    }
}

/// A period counts in whole blocks, here of 512 samples, and is at least one.
TEST(Sounds, AreHeardAtTheirNewPlaceAfterTheUpdatePeriod) {
    // A block lasts 512 ÷ 48000 s = 10.67 ms. So 0.05 s hold 4.69 blocks, rounded down to 4, and 1
    // s holds 93.75, rounded down to 93.
    for (const auto& [seconds, blocks] : {std::pair(0.0f, 1), {0.05f, 4}, {1.0f, 93}}) {
        PlainWorld world(512);
        EXPECT_EQ(qevAudio_SetSourceUpdatePeriod(world.context, seconds), qevAudioSuccess);
        qevAudio_SetAudioSourcePos(world.context, 0, -5, 0, 0);
        world.click();
        qevAudio_SetAudioSourcePos(world.context, 0, 5, 0, 0);
        int waited = 0;
        // The lag is read before each click, at first from the block played before the move, so
        // `waited` is the number of blocks rendered until the new place is heard. The limit of 100
        // lies above the longest wait of 93 and ends the loop if it never is.
        for (; waited < 100 && world.leftLag() != PlainWorld::lagFromTheRight; ++waited)
            world.click(0, 256); // after the cross-fade
        EXPECT_EQ(waited, blocks) << seconds << " s";
    }
}

TEST(Sounds, StartAtTheirOwnPlaceAfterAPause) {
    // A voice has paused after one block of silent input of its own, or when it isn't rendered for
    // 50 blocks, whether another sound's renders or mix-ins alone mark the time. The first click
    // afterwards has to come from the right already, with no fade from the left.
    const struct {
        const char* name;
        int silentBlocks, blocksOfAnother, emptyBlocks;
    } pauses[] = {{"silence", 1, 0, 0}, {"another plays", 0, 50, 0}, {"nothing plays", 0, 0, 50}};
    for (const auto& [name, silentBlocks, blocksOfAnother, emptyBlocks] : pauses) {
        PlainWorld world;
        world.enable(qevAudioEnable_EarlyReflections);
        qevAudio_SetAudioSourcePos(world.context, 0, -5, 0, 0);
        world.click();
        const std::vector<float> silence(world.blockLength);
        for (int i = 0; i < silentBlocks; ++i) world.render(0, silence.data());
        for (int i = 0; i < blocksOfAnother; ++i) world.click(1);
        for (int i = 0; i < emptyBlocks; ++i) world.mixIn();
        qevAudio_SetAudioSourcePos(world.context, 0, 5, 0, 0);
        world.click();
        EXPECT_EQ(world.leftLag(), PlainWorld::lagFromTheRight) << name;
    }
}

TEST(Sounds, StartWithoutWhatWasCutOffFarAway) {
    SoundWorld world;
    qevAudio_SetAudioSourceAttenuationMode(world.context, 0, qevAudioSoundAttenuation_Distance, 1);
    const std::vector<float> input = noise(1024), silence(1024);
    // At 100 m the engine makes the sound faint. Whatever of it was left in the voice would be
    // loud with the gain for 1 m, so after 50 blocks without it not a sample may remain.
    qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -100);
    world.render(0, input.data());
    for (int i = 0; i < 50; ++i) world.render(1, input.data());
    qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -1);
    world.render(0, silence.data());
    EXPECT_THAT(world.left, Each(0.0f));
}

/// The next sound has a noise floor.
TEST(Sounds, StartWithoutWhatWasCutOffAtTheSamePlace) {
    SoundWorld world;
    qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -1);
    world.render(0, noise(1024).data());
    for (int i = 0; i < 50; ++i) world.render(1, noise(1024).data());
    // The new input is a constant 0.001, so the voice gets no silent block in which to forget. The
    // limit is twice the input; a remainder of the noise, which is hundreds of times as strong,
    // would exceed it.
    world.render(0, std::vector<float>(1024, 1e-3f).data());
    EXPECT_THAT(world.left, Each(FloatNear(0, 2e-3f)));
}

/// While another sound plays for a second, it seems to pause.
TEST(Sounds, GoOnWhereTheyWereHoweverUnevenlyTheyAreRendered) {
    // Both worlds get the same hum, but in `uneven` sound 1 plays 200 blocks after each block of
    // it: 200 × 256 ÷ 48000 = 1.07 s. A period of the hum is 960 samples, or 3.75 blocks, so a
    // voice that started anew would break the wave.
    SoundWorld steady(256), uneven(256);
    std::vector<float> hum(64 * 256);
    for (size_t i = 0; i < hum.size(); ++i)
        hum[i] = std::sin(2 * std::numbers::pi_v<float> * 50 / SoundWorld::rate * float(i));
    for (size_t i = 0; i < hum.size(); i += 256) {
        for (SoundWorld* world : {&steady, &uneven}) world->render(0, &hum[i]);
        // Compared before sound 1 is rendered, which overwrites the ears of `uneven`.
        EXPECT_EQ(uneven.left, steady.left) << i;
        for (int block = 0; block < 200; ++block) uneven.render(1, hum.data());
    }
}

/// As a host does whose blocks are longer. While it renders the others, no sound pauses.
TEST(Sounds, GoOnWhenSeveralBlocksOfEachAreRenderedInARow) {
    const std::vector<float> input = noise(16 * 256);
    // With 20 sounds, 19 × 16 = 304 blocks of the others, or 1.6 s, lie between two turns of sound
    // 0. It also moves by 1 m each turn: a voice taken for paused would start at the new place,
    // where one that goes on fades over to it, and the samples would differ.
    const auto hear = [&](int sounds) {
        SoundWorld world(256, sounds);
        qevAudio_SetSourceUpdatePeriod(world.context, 0);
        std::vector<float> heard;
        for (int turn = 0; turn < 4; ++turn) {
            for (int sound = 0; sound < sounds; ++sound) {
                qevAudio_SetAudioSourcePos(world.context, sound, float(turn), 0, -1);
                for (int block = 0; block < 16; ++block) {
                    world.render(sound, &input[block * 256]);
                    if (sound == 0) heard.insert(heard.end(), world.left.begin(), world.left.end());
                }
            }
        }
        return heard;
    };
    EXPECT_EQ(hear(1), hear(20));
}

/// The far ear's gain falls evenly from 1 at the border to 0 at the head, whose radius is 0.078 m.
/// The sound is at 0.5 m.
TEST(Sounds, AreShadowedByTheHeadWithinTheirNearField) {
    // Beyond the border nothing is shadowed, as with a border of 0.1. With 0.6 the far ear gets
    // (0.5 − 0.078) ÷ (0.6 − 0.078) = 0.81, and with 2.0 it gets 0.22. The sound is on the right,
    // so the left ear is the far one.
    for (const auto& [border, farEar] :
         {std::pair(0.1f, 1.0), {0.6f, 0.422 / 0.522}, {2.0f, 0.422 / 1.922}}) {
        PlainWorld world;
        EXPECT_EQ(qevAudio_SetNearFieldDistance(world.context, 1, border), qevAudioSuccess);
        qevAudio_SetAudioSourcePos(world.context, 1, 0.5f, 0, 0);
        world.click(1);
        EXPECT_NEAR(PlainWorld::gainOf(world.left), farEar, PlainWorld::rounding) << border;
        EXPECT_NEAR(PlainWorld::gainOf(world.right), 1, PlainWorld::rounding) << border;
    }
}

/// A cut of the camera. The host fades the input with the distance, in a ramp over the block.
TEST(Sounds, DoNotBurstOutWhenTheyJumpAway) {
    SoundWorld world;
    world.enable(qevAudioEnable_EarlyReflections);
    world.enable(qevAudioEnable_LateReverberation);
    const std::vector<float> source = noise(80 * 1024);
    const float* next = source.data();
    const auto gainAt = [](float metres) {
        return qevAudioShared_CalculateInverseSquaredAttenuationRS3D(metres, 0, 0.25f, 250);
    };
    float gain = gainAt(2);
    const auto peakAt = [&](float metres) {
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -metres);
        LargestError peak;
        for (int block = 0; block < 40; ++block) {
            std::vector<float> input(1024);
            // The ramp starts at the gain of the block before, so only the first block after a
            // jump slides from one gain to the other; in the rest, both ends are equal.
            for (int i = 0; i < 1024; ++i)
                input[i] = *next++ * std::lerp(gain, gainAt(metres), float(i) / 1024);
            gain = gainAt(metres);
            world.render(0, input.data());
            world.mixIn();
            for (const float sample : world.left) peak.add(sample);
        }
        return peak.value();
    };
    // The order matters: the second call jumps away from where the first one left the sound, and
    // goes on in the same noise. The two use up its 80 blocks.
    const double before = peakAt(2), after = peakAt(300);
    EXPECT_LT(after, before);
}

/// With blocks of 256 a voice is refreshed in every third. Its send undoes the host's attenuation,
/// and is 140 times as high for the far place.
TEST(Sounds, DoNotBurstOutWhenTheyComeNearBetweenTwoRefreshes) {
    // After silence the sound would start anew.
    const std::vector<float> input = noise(256), hush(256, 1e-9f);
    for (const bool pauses : {false, true}) {
        const auto reverbAfter = [&](float metres) {
            SoundWorld world(256, 1);
            world.enable(qevAudioEnable_LateReverberation);
            qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -metres);
            // If the first block has a refresh, so has the thirteenth, and the jump falls into the
            // gap after it. When the sound pauses, blocks 6 to 12 get no input.
            for (int block = 0; block < 13; ++block) {
                world.render(0, pauses && block > 5 ? nullptr : hush.data());
                world.mixIn();
            }
            qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -1);
            world.render(0, input.data());
            std::ranges::fill(world.left, 0.0f);
            for (int block = 0; block < 20; ++block) world.mixIn();
            return std::inner_product(world.left.begin(), world.left.end(), world.left.begin(),
                                      0.0);
        };
        // A send left over from 200 m would make the reverb 140 times as strong, and its energy
        // 140² = 19600 times.
        EXPECT_NEAR(reverbAfter(200) / reverbAfter(1), 1, 1e-3) << "pauses: " << pauses;
    }
}

TEST(Sounds, RingOutWithoutInput) {
    SoundWorld world(64);
    const std::vector<float> input = noise(64);
    EXPECT_EQ(world.render(0, nullptr), qevAudioStatus_Silent); // has never sounded
    // With 64 samples to a block the tail lasts two blocks. The second of them reports both flags,
    // as the last with sound in it. After that, silent alone means that nothing rings any more,
    // but the ears are still written, with zeros.
    EXPECT_EQ(world.render(0, input.data()), qevAudioStatus_Rendered);
    EXPECT_EQ(world.render(0, nullptr), qevAudioStatus_Rendered);
    EXPECT_EQ(world.render(0, nullptr), qevAudioStatus_Rendered | qevAudioStatus_Silent);
    EXPECT_EQ(world.render(0, nullptr), qevAudioStatus_Silent);
    EXPECT_THAT(world.left, Each(0));
}

TEST(Sounds, LeaveLateReverberationForAsLongAsItRings) {
    SoundWorld world;
    world.enable(qevAudioEnable_LateReverberation);
    const std::vector<float> input = noise(1024);
    world.render(0, input.data());
    std::vector<uint32_t> status;
    // The room rings for 0.4 s: 9 partitions of 2048 samples, after a delay of one more.
    for (int block = 0; block < 22; ++block) status.push_back(world.mixIn());
    // (1 + 9) × 2048 samples are 20 blocks of 1024. The 21st ends the tail and has both flags, and
    // the 22nd is idle.
    std::vector<uint32_t> expected(20, qevAudioStatus_Rendered);
    expected.push_back(qevAudioStatus_Rendered | qevAudioStatus_Silent);
    expected.push_back(qevAudioStatus_Silent);
    EXPECT_EQ(status, expected);

    uint64_t calls;
    double microseconds;
    qevAudio_GetPerformanceCounter(world.context, qevAudioPerformanceCounter_SharedReverb, &calls,
                                   &microseconds);
    EXPECT_EQ(calls, status.size() - 1) << "the idle one isn't counted";
}

/// What rings when a door is passed keeps the level of the room in which it began.
TEST(Sounds, DoNotBurstOutWhenTheirRoomChanges) {
    struct Box {
        float width, height, depth, reflectance;
    };
    constexpr Box yard{40, 150, 40, 0.2f}, house{5, 2.7f, 4, 0.8f}, hall{25, 10, 40, 0.9f};
    const std::pair<Box, Box> doors[] = {{yard, house}, {hall, house}, {house, yard}};
    for (const bool network : {false, true}) {
        for (const auto& [before, after] : doors) {
            SoundWorld world;
            world.enable(qevAudioEnable_LateReverberation);
            qevAudio_Enable(world.context, qevAudioEnable_GenericReverberation, network);
            qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
            /// The loudest tenth of a second of so many.
            const auto loudest = [&, input = noise(1024)](int tenths) {
                float peak = 0;
                for (int i = 0; i < tenths; ++i) {
                    float sum = 0;
                    for (int block = 0; block < 5; ++block)
                        sum += energy(sharedReverbOf(world, input));
                    peak = std::max(peak, sum);
                }
                return peak;
            };
            const auto enter = [&](const Box& box) {
                setRoom(world, box.width, box.height, box.depth, box.reflectance);
            };
            enter(before);
            loudest(30);
            const float steady = loudest(2);
            enter(after);
            // Starts with the first block after the change, and so holds what still rings from the
            // old room. The `loudest(2)` further down runs after these 3 s and gives the steady
            // level of the new one. The door may exceed the louder of both rooms by 5.5 dB, 3.5
            // times the energy.
            const float atTheDoor = loudest(30);
            // Through the convolution's longer response, which takes a second to fade out, the new
            // room is up to 5 dB louder.
            EXPECT_LT(10 * std::log10(atTheDoor / std::max(steady, loudest(2))), 5.5f)
                << before.width << " to " << after.width << " m, network: " << network;
        }
    }
}

/// A word that ends at the door. It may not come back from a hole either.
TEST(Sounds, RingOnWhenALargerRoomIsEntered) {
    for (const bool network : {false, true}) {
        SCOPED_TRACE(testing::Message() << "network: " << network);
        SoundWorld world;
        world.enable(qevAudioEnable_LateReverberation);
        qevAudio_Enable(world.context, qevAudioEnable_GenericReverberation, network);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
        setRoom(world, 4, 2.5f, 5, 0.7f);
        for (int block = 0; block < 20; ++block) sharedReverbOf(world, noise(1024));
        setRoom(world, 25, 10, 40, 0.9f);

        int blocks = 0;
        std::vector<float> levels; // of 0.15 s each
        float sum = 0;
        // The limit of 1000 blocks, 21 s, ends the loop for a room that never falls silent. Seven
        // blocks make one level: 7 × 1024 ÷ 48000 = 0.149 s.
        while (blocks < 1000) {
            std::ranges::fill(world.left, 0.0f);
            if (world.mixIn() & qevAudioStatus_Silent) break;
            sum += energy(world.left);
            if (++blocks % 7 == 0) levels.push_back(10 * std::log10(std::exchange(sum, 0)));
        }
        EXPECT_LT(blocks, 1000);
        // More than 46 blocks, so about a second. It has to be an ASSERT, since `levels[2]` below
        // needs at least 21 blocks.
        ASSERT_GT(blocks, SoundWorld::rate / 1024);
        // A stretch of zeros has a level of minus infinity, and no level after it can pass, so a
        // hole fails the test however softly the sound returns.
        for (size_t i = 1; i < levels.size(); ++i) EXPECT_LT(levels[i], levels[i - 1] + 1) << i;
        if (network) continue; // in which the small room has taken the word already
        EXPECT_GT(levels[2], levels[0] - 30);
    }
}

/// As from a pool: the voice has played silence elsewhere, until now or until a moment ago.
TEST(Sounds, StartAtTheirOwnLevelInTheRoom) {
    // The shot is over after 200 samples, 4 ms. A level that glided from the last place to the new
    // one would miss much of it, and the sum of 21 blocks would show that. Two calls with the same
    // final distance are compared, one of which has been there all along.
    const auto shotAfter = [](float lastMetres, float metres, uint32_t attenuation,
                              int pausedBlocks) {
        SoundWorld world;
        world.enable(qevAudioEnable_LateReverberation);
        qevAudio_SetAudioSourceAttenuationMode(world.context, 0, attenuation, 1);
        std::vector<float> shot = noise(1024);
        std::fill(shot.begin() + 200, shot.end(), 0.0f);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -lastMetres);
        for (int block = 0; block < 5; ++block) sharedReverbOf(world, std::vector<float>(1024));
        for (int block = 0; block < pausedBlocks; ++block) world.mixIn();
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -metres);
        float sum = energy(sharedReverbOf(world, shot));
        for (int block = 0; block < 20; ++block)
            sum += energy(sharedReverbOf(world, std::vector<float>(1024)));
        return sum;
    };
    constexpr uint32_t byEngine = qevAudioSoundAttenuation_Distance;
    EXPECT_NEAR(shotAfter(1, 30, byEngine, 0) / shotAfter(30, 30, byEngine, 0), 1, 0.01);
    EXPECT_NEAR(shotAfter(100, 3, byEngine, 0) / shotAfter(3, 3, byEngine, 0), 1, 0.01);
    // The send undoes the host's attenuation, and is much higher for the far place.
    constexpr uint32_t byHost = qevAudioSoundAttenuation_None;
    EXPECT_NEAR(shotAfter(1, 30, byHost, 5) / shotAfter(30, 30, byHost, 5), 1, 0.01);
}

/// Its level may not change in steps.
TEST(Sounds, LeaveNoHissOfAHumInARoomThatChanges) {
    SoundWorld world(512);
    world.enable(qevAudioEnable_LateReverberation);
    qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
    std::vector<float> hum(512), heard;
    for (int block = 0; block < 300; ++block) {
        // The remainder keeps the argument small, so that a float still resolves the phase. As 100
        // periods fit exactly into a second, the wave goes on smoothly where the count wraps.
        for (int i = 0; i < 512; ++i)
            hum[i] = std::sin(2 * std::numbers::pi_v<float> * 100 / world.rate *
                              float((block * 512 + i) % world.rate));
        // The room stands still until block 100, grows until block 200 and then stands still
        // again. Halfway, at block 150, it is 31.5 m wide and has a reflectance of 0.6.
        const float way = std::clamp(float(block - 100) / 100, 0.0f, 1.0f); // bath to yard
        setRoom(world, 3 + 57 * way, 2.5f + 17.5f * way, 2 + 58 * way, 0.9f - 0.6f * way);
        const auto& reverb = sharedReverbOf(world, hum);
        if (block >= 90) heard.insert(heard.end(), reverb.begin(), reverb.end());
    }
    // Each difference takes 38 dB off the hum, but nothing off what lies above 8 kHz.
    std::vector<float> hiss = heard;
    // The difference of neighbours scales a frequency by 2 sin(π f ÷ rate): 0.0131 at 100 Hz, 1 at
    // 8 kHz. Three of them take 113 dB off the hum, far more than the 67 asked for, so a higher
    // ratio comes from steps in the level.
    for (int difference = 0; difference < 3; ++difference) {
        std::adjacent_difference(hiss.begin(), hiss.end(), hiss.begin());
        hiss.erase(hiss.begin()); // has none before it
    }
    EXPECT_LT(10 * std::log10(energy(hiss) / energy(heard)), -67);
}

/// Another sound plays on all the while, so that the reverberation never rests.
TEST(Sounds, DoNotComeBackWhenALargerRoomIsEntered) {
    const std::vector<float> ambience(1024, 1e-9f);
    for (const bool network : {false, true}) {
        for (const int blocksBefore : {10, 19, 28}) {
            SoundWorld world;
            world.enable(qevAudioEnable_LateReverberation);
            qevAudio_Enable(world.context, qevAudioEnable_GenericReverberation, network);
            qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
            setRoom(world, 5, 2.7f, 4, 0.8f);
            for (int block = 0; block < 50; ++block) sharedReverbOf(world, noise(1024));
            const auto loudest = [&](int blocks) {
                float most = 0;
                while (blocks--) most = std::max(most, energy(sharedReverbOf(world, ambience)));
                return most;
            };
            // Lets the reverb decay, so that the five blocks just before the door set the measure.
            // The larger room, with its longer decay, may not bring back the louder past.
            loudest(blocksBefore - 5);
            const float atTheDoor = loudest(5);
            setRoom(world, 30, 25, 80, 0.95f);
            EXPECT_LT(loudest(100), 1.5f * atTheDoor + 1e-6f) // or -90 dB
                << blocksBefore << " blocks later, network: " << network;
        }
    }
}

/// As when its size follows the player's place.
TEST(Sounds, FallSilentInARoomThatNeverStaysTheSame) {
    for (const bool network : {false, true}) {
        SoundWorld world;
        world.enable(qevAudioEnable_LateReverberation);
        qevAudio_Enable(world.context, qevAudioEnable_GenericReverberation, network);
        sharedReverbOf(world, noise(1024));
        int blocks = 0;
        do {
            // The height alternates between 4 and 3, so the room differs from one turn to the
            // next. `blocks` counts up only while something rings, and the limit of 200 ends the
            // loop if it never stops.
            setRoom(world, 8, blocks % 2 ? 3 : 4, 5, 0.8f);
        } while (!(world.mixIn() & qevAudioStatus_Silent) && ++blocks < 200);
        EXPECT_LT(blocks, 100) << "network: " << network;
    }
}

TEST(Sounds, LeaveNoReverberationInARoomThatAbsorbsEverything) {
    for (const bool network : {false, true}) {
        SoundWorld world;
        world.enable(qevAudioEnable_LateReverberation);
        qevAudio_Enable(world.context, qevAudioEnable_GenericReverberation, network);
        setRoom(world, 4, 3, 5, 0);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
        float sum = 0;
        for (int block = 0; block < 8; ++block) sum += energy(sharedReverbOf(world, noise(1024)));
        EXPECT_EQ(sum, 0) << "network: " << network;
    }
}

/// Late reverberation serves every room, so it may have no echoes of its own.
TEST(Sounds, LeaveLateReverberationWithoutSlaps) {
    constexpr int window = 256;
    SoundWorld world(window);
    world.enable(qevAudioEnable_LateReverberation);
    setRoom(world, 4, 2.5f, 5, 0.7f);
    qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
    std::vector<float> input(window), levels;
    for (int block = 0; block < 60; ++block) {
        input[0] = block == 0;
        levels.push_back(10 * std::log10(energy(sharedReverbOf(world, input))));
    }
    const size_t loudest = std::ranges::max_element(levels) - levels.begin();
    // Looks at the 18 windows of 5.3 ms after the loudest, 96 ms in all. A rise of 5 dB from one
    // to the next is taken for an echo. `at` throws if the loudest comes so late that fewer than
    // 18 follow.
    for (size_t i = loudest + 1; i <= loudest + SoundWorld::rate / 10 / window; ++i) {
        EXPECT_LT(levels.at(i) - levels[i - 1], 5) << i;
    }
}

/// A single bad sample must not stay in a filter or a loop.
TEST(Sounds, SurviveInputThatIsNoNumber) {
    SoundWorld world;
    for (const int32_t feature : {qevAudioEnable_EarlyReflections, qevAudioEnable_LateReverberation,
                                  qevAudioEnable_GenericReverberation})
        world.enable(feature);
    std::vector<float> input = noise(1024);
    input[7] = NAN;
    world.render(0, input.data());
    world.mixIn();
    // From here on the input is clean, so only what the filters and loops have kept can spoil the
    // output.
    input[7] = 0;
    for (int block = 0; block < 8; ++block) {
        world.render(0, input.data());
        world.mixIn();
    }
    // Finite alone isn't enough: a context that had fallen silent for good would pass.
    EXPECT_TRUE(std::isfinite(energy(world.left)) && energy(world.left) > 0);
}

TEST(Sounds, ReverberateAgainAfterTheNetworkHasOverflowed) {
    const std::vector<float> input = noise(1024);
    // Two ways to overflow: a sample of 1e38, close to the largest float of 3.4e38, in an ordinary
    // room, and an ordinary sample in a room of next to no size. With a reflectance of 1 the walls
    // take nothing away.
    for (const auto& [sample, metres] : {std::pair(1e38f, 4.0f), {1.0f, 1e-12f}}) {
        SoundWorld world;
        world.enable(qevAudioEnable_LateReverberation);
        world.enable(qevAudioEnable_GenericReverberation);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -100); // its reverb send is loud
        setRoom(world, metres, metres, metres, 1);
        std::vector<float> bad = input;
        bad[7] = sample;
        sharedReverbOf(world, bad);
        setRoom(world, 4, 4, 4, 0.7f);
        for (int block = 0; block < 20; ++block) sharedReverbOf(world, input);
        const float heard = energy(world.left);
        EXPECT_TRUE(std::isfinite(heard) && heard > 0) << sample << " in " << metres << " m";
    }
}

/// A sound that the room doesn't hear may play on while another one begins.
TEST(Sounds, AreHeardByTheRoomFromTheirFirstBlock) {
    const std::vector<float> input = noise(1024);
    const auto reverberation = [&](bool withMusic) {
        SoundWorld world;
        world.enable(qevAudioEnable_LateReverberation);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
        qevAudio_SetAudioSourceFlags(world.context, 1, qevAudioSoundFlag_NoReflections);
        float sum = 0;
        for (int block = 0; block < 6; ++block) {
            world.render(0, block == 2 ? input.data() : nullptr);
            if (withMusic) world.render(1, input.data());
            std::fill(world.left.begin(), world.left.end(), 0.0f);
            world.mixIn();
            sum += energy(world.left);
        }
        return sum;
    };
    EXPECT_GT(reverberation(false), 0);
    // Equal to the bit: the music may neither add to the reverb nor shift the moment at which
    // sound 0 enters it. The check before rules out that both are merely silent.
    EXPECT_EQ(reverberation(true), reverberation(false));
}

/// When sounds are rendered again before anybody has asked for the shared reverb, its reflections
/// may not pile up.
TEST(Sounds, DropTheSharedReverbOfAFrameThatNobodyTook) {
    const std::vector<float> input = noise(1024);
    const auto reflectionsAfter = [&](int frames) {
        SoundWorld world;
        world.enable(qevAudioEnable_EarlyReflections);
        // Its seed is the clock's second, which may not be the same for both contexts.
        qevAudio_Enable(world.context, qevAudioEnable_ReflectionJitter, 0);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -1);
        for (int frame = 0; frame < frames; ++frame) world.render(0, input.data());
        std::fill(world.left.begin(), world.left.end(), 0.0f);
        world.mixIn();
        return energy(world.left);
    };
    // No mix-in came between the frames. The same block piled up nine times instead of three would
    // have three times the amplitude, so nine times the energy.
    EXPECT_NEAR(reflectionsAfter(9) / reflectionsAfter(3), 1, 0.1f);
}

/// Also when their tails are rendered beside them, or before the next sound of their number.
TEST(Sounds, AreHeardByTheRoomWhileOthersEnd) {
    const std::vector<float> input = noise(1024), silence(1024);
    using Inputs = std::vector<const float*>;
    const auto reverbBeside = [&](const Inputs& inputs) {
        SoundWorld world;
        world.enable(qevAudioEnable_LateReverberation);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -1);
        world.render(1, silence.data());
        world.mixIn();
        world.render(0, input.data());
        for (const float* other : inputs) world.render(1, other);
        std::ranges::fill(world.left, 0.0f);
        for (int block = 0; block < 20; ++block) world.mixIn();
        return energy(world.left);
    };
    const float alone = reverbBeside({});
    EXPECT_GT(alone, 0);
    // Silence and then the tail, or the tail and then a new, silent sound with the same number, in
    // the frame in which sound 0 plays. Neither may change what sound 0 sent.
    for (const Inputs& inputs : {Inputs{silence.data(), nullptr}, {nullptr, silence.data()}})
        EXPECT_FLOAT_EQ(reverbBeside(inputs), alone);
}

/// Short blocks end before the filters of the ears do.
TEST(Sounds, LetAmbisonicFieldsRingOutWhateverTheBlockLength) {
    const auto energyOfClick = [](int blockLength) {
        SoundWorld world(blockLength);
        world.enable(qevAudioEnable_EarlyReflections);
        std::vector<float> field(4 * blockLength);
        // The last sample of the first channel. A filter's response to it falls almost entirely
        // into later blocks, which get no field, so ears that stopped with their input would lose
        // it. Eight blocks leave 512 samples even at a length of 64.
        field[blockLength - 1] = 1;
        float sum = 0;
        for (int block = 0; block < 8; ++block) {
            std::fill(world.left.begin(), world.left.end(), 0.0f);
            world.mixIn(block == 0 ? field.data() : nullptr);
            sum += energy(world.left);
        }
        return sum;
    };
    EXPECT_NEAR(energyOfClick(64) / energyOfClick(1024), 1, 1e-4f);
}

/// What rang when something else took a reverberation's place is over when it is back.
TEST(Sounds, DoNotRingOnFromLongAgo) {
    const auto enable = [](int32_t feature, int32_t value) {
        return [=](qevAudioContext_* context) { qevAudio_Enable(context, feature, value); };
    };
    const auto setModel = [](int32_t model) {
        return [=](qevAudioContext_* context) { qevAudio_SetReflectionModel(context, model); };
    };
    const auto nothing = [](qevAudioContext_*) {};
    struct Case {
        const char* what;
        std::function<void(qevAudioContext_*)> prepare, leave, comeBack;
    };
    const int32_t late = qevAudioEnable_LateReverberation;
    const int32_t network = qevAudioEnable_GenericReverberation;
    for (const Case& c : {
             Case{"late reverberation", nothing, enable(late, 0), enable(late, 1)},
             Case{"convolution", nothing, enable(network, 1), enable(network, 0)},
             Case{"network", enable(network, 1), enable(network, 0), enable(network, 1)},
             Case{"box", nothing, setModel(qevAudioReflectionModel_Propagation),
                  setModel(qevAudioReflectionModel_StaticBox)},
         }) {
        SoundWorld world;
        world.enable(qevAudioEnable_EarlyReflections);
        world.enable(late);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
        c.prepare(world.context);
        const auto play = [&](const std::vector<float>& input, int blocks) {
            float sum = 0;
            for (int block = 0; block < blocks; ++block) {
                qevAudio_SpatializeMonoSourceLR(world.context, 0, nullptr, world.left.data(),
                                                world.right.data(), input.data());
                std::fill(world.left.begin(), world.left.end(), 0.0f);
                world.mixIn();
                sum += energy(world.left);
            }
            return sum;
        };
        const std::vector<float> silence(1024);
        EXPECT_GT(play(noise(1024), 10), 0) << c.what;
        c.leave(world.context);
        // While the reverberation is out of use, 40 blocks of silence pass, 0.85 s. What it held
        // when it was left must be dropped, not merely held back, or the ten blocks after its
        // return would play it.
        play(silence, 40);
        c.comeBack(world.context);
        EXPECT_EQ(play(silence, 10), 0) << c.what;
    }
}

/// While all its features are off, no mix-in plays out the reverberation that had begun.
TEST(Sounds, DoNotRingOnFromBeforeTheRoomWasOff) {
    for (const int32_t feature :
         {qevAudioEnable_EarlyReflections, qevAudioEnable_LateReverberation}) {
        SoundWorld world;
        world.enable(qevAudioEnable_EarlyReflections);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
        EXPECT_GT(energy(sharedReverbOf(world, noise(1024))), 0);
        // Now neither feature is on, and the next line turns on the same one or the other. No
        // block is rendered or mixed in between, so the old reverberation has to go without a
        // mix-in's help.
        qevAudio_Enable(world.context, qevAudioEnable_EarlyReflections, false);
        world.enable(feature);
        EXPECT_EQ(energy(sharedReverbOf(world, std::vector<float>(1024))), 0) << feature;
        world.enable(qevAudioEnable_EarlyReflections);
        EXPECT_GT(energy(sharedReverbOf(world, noise(1024))), 0) << feature;
    }
}

TEST(Sounds, ArriveDirectlyWhenThereIsNothingToTrace) {
    SoundWorld world;
    world.enable(qevAudioEnable_EarlyReflections);
    qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
    qevAudio_SetReflectionModel(world.context, qevAudioReflectionModel_Propagation);
    // The direct sound goes into a buffer of its own. `world.left` is never rendered into and
    // keeps its initial zeros, so the zeros at the end show that the mix-in added nothing, though
    // it reports a rendered block.
    std::vector<float> stereo(2 * 1024);
    EXPECT_EQ(qevAudio_SpatializeMonoSourceInterleaved(world.context, 0, nullptr, stereo.data(),
                                                       noise(1024).data()),
              qevAudioSuccess);
    EXPECT_GT(energy(stereo), 0);
    EXPECT_EQ(world.mixIn(), qevAudioStatus_Rendered);
    EXPECT_THAT(world.left, Each(0));
}

TEST(Sounds, AllocateNothingInABlock) {
    SoundWorld world(512);
    for (const int32_t feature :
         {qevAudioEnable_EarlyReflections, qevAudioEnable_LateReverberation})
        world.enable(feature);
    const std::vector<float> input = noise(512), field(4 * 512, 0.1f);
    for (const bool network : {false, true}) {
        qevAudio_Enable(world.context, qevAudioEnable_GenericReverberation, network);
        const AllocationCount count;
        for (int block = 0; block < 100; ++block) {
            // The sound passes the listener from 50 m on the left to 49 m on the right, while
            // sound 1 gets input in every tenth block and rings out in between. So moves, starts,
            // tails and a field of the application are covered.
            qevAudio_SetAudioSourcePos(world.context, 0, float(block) - 50, 0, -1);
            world.render(0, input.data());
            world.render(1, block % 10 ? nullptr : input.data());
            world.mixIn(field.data());
        }
        EXPECT_EQ(count.sinceStart(), 0u) << "network: " << network;
    }
}

/// Whoever allocates may take milliseconds, so the audio thread can't wait for it.
TEST(Sounds, PlayOnWhileAnotherThreadAllocates) {
    SoundWorld world, other;
    qevAudioAmbisonicStream* stream = nullptr;
    const struct {
        const char* what;
        std::function<qevAudioResult()> step;
    } cases[] = {
        {"for a stream of their context",
         [&] { return qevAudio_CreateAmbisonicStream(world.context, 0, 64, 1, 8, &stream); }},
        {"for the HRTF of another context",
         [&] { return qevAudio_SetHRTFDataSetIndex(other.context, 0); }},
    };
    const std::vector<float> input = noise(1024);
    for (const auto& [what, step] : cases) {
        // Must outlive the callback, since the future of `std::async` waits in its destructor. If
        // the step held a lock that the render needs, a future inside the callback would wait for
        // the render, and the render for the step, forever. Here the wait ends after 10 s, the
        // step returns and the test fails instead.
        std::future<void> block;
        bool played = false;
        const CallBeforeNew audioThread([&] {
            block = std::async(std::launch::async, [&] { world.render(0, input.data()); });
            played = block.wait_for(std::chrono::seconds(10)) == std::future_status::ready;
        });
        EXPECT_EQ(step(), qevAudioSuccess) << what;
        EXPECT_TRUE(played) << what;
    }
    qevAudio_DestroyAmbisonicStream(stream);
}

TEST(Sounds, StartAnewWhenTheContextIsInitialisedAgain) {
    SoundWorld world;
    qevAudio_SetAudioSourceRange(world.context, 0, 1, 2);
    // One sound instead of four, so number 1 no longer exists, and number 0 has lost its range of
    // 1 to 2.
    const qevAudioSpatializerContextConfiguration smaller{16, 1, 44100, 256};
    ASSERT_EQ(qevAudio_InitializeContext(world.context, &smaller), qevAudioSuccess);
    float rangeMin, rangeMax;
    EXPECT_EQ(qevAudio_GetAudioSourceRange(world.context, 1, &rangeMin, &rangeMax),
              qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_GetAudioSourceRange(world.context, 0, &rangeMin, &rangeMax), 0);
    EXPECT_EQ(rangeMax, 250);
}

/// The leak checker sees whether all that was built is released.
TEST(Sounds, HaveNoContextWhereverMemoryRunsOut) {
    const qevAudioSpatializerContextConfiguration configuration{16, 2, 48000, 64};
    // With each turn one more allocation succeeds before memory runs out, so creation fails at a
    // later point each time, until it has enough and the loop ends.
    for (size_t blocks = 0;; ++blocks) {
        qevAudioContext_* context = nullptr;
        qevAudioResult result;
        testing::internal::CaptureStdout();
        {
            // Ends with this scope, because taking the log below allocates a string itself.
            const MemoryShortage shortage(blocks);
            result = qevAudio_CreateContext(&context, &configuration, 0);
        }
        const std::string log = testing::internal::GetCapturedStdout();
        if (result) {
            ASSERT_EQ(result, qevAudioError_AllocationFailed) << blocks;
            ASSERT_THAT(log, testing::HasSubstr(": Error: out of memory!\n")) << blocks;
        }
        // A failure may come with a context or without. If there is one, the caller has to destroy
        // it, even though the result is an error.
        if (!context) continue;
        // A failed initialisation leaves no sounds behind.
        qevAudioSource source;
        EXPECT_EQ(qevAudio_SceneGetSource(context->traced.scene, 0, &source) == 0, result == 0);
        qevAudio_DestroyContext(context);
        if (result) continue;
        EXPECT_GT(blocks, 0u);
        break;
    }
}

TEST(Sounds, HaveATracedListenerWithAShapeAndIndirectPaths) {
    SoundWorld world;
    uint32_t flags = 0;
    qevAudio_ListenerGetFlags(world.context->traced.listener, &flags);
    EXPECT_EQ(flags, 91u);
}

/// A mode that nobody knows may not repeat the last block.
TEST(Sounds, WriteNothingOfAnAmbisonicStreamInAnUnknownMode) {
    SoundWorld world(64);
    qevAudioAmbisonicStream* stream;
    ASSERT_EQ(qevAudio_CreateAmbisonicStream(world.context, SoundWorld::rate, 64, 1, 1, &stream),
              qevAudioSuccess);
    const std::vector<float> field = noise(4 * 64);
    std::vector<float> stereo(2 * 64);
    const auto process = [&] {
        // A 9 marks a sample that nobody has written. The first run shows that a known mode
        // overwrites the marks, and gives the stream a last block to repeat. In the unknown mode
        // the call still succeeds, but the marks have to stay.
        std::fill(stereo.begin(), stereo.end(), 9.0f);
        EXPECT_EQ(qevAudio_ProcessAmbisonicStreamInterleaved(world.context, stream, field.data(),
                                                             stereo.data(), 64),
                  qevAudioSuccess);
    };
    process();
    EXPECT_NE(stereo.back(), 9.0f);
    qevAudio_SetAmbisonicRenderMode(stream, 5);
    process();
    EXPECT_THAT(stereo, Each(9.0f));
    qevAudio_DestroyAmbisonicStream(stream);
}

} // namespace
