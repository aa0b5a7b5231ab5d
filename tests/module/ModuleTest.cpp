/*
 * Plays the plugin's two effects as Unity's mixer would, a spatializer for each source and a
 * reflection effect on the bus, and checks what comes out. Sources take voices from a limited
 * pool, are panned when they find none, and feed the room that the bus plays. Scripts reach the
 * same context through exported functions and variables, so several tests change it behind the
 * effects' backs. The order of calls matters: a limit of voices is set before the sources are
 * made, and whether the bus plays before or after a source decides in which block its sound is
 * heard. Levels are compared as energies or in decibels, mostly after some blocks in which fades
 * settle.
 */
#include <gmock/gmock.h>

#include <array>
#include <cmath>
#include <functional>
#include <numeric>

#include "QEVAudio/hrtf/VolumetricHRTF.h"
#include "math/LargestError.h"
#include "module/GameMixer.h"
#include "platform/AllocationCount.h"
#include "plugin/HalvetSpatializer.h"
#include "plugin/HalvetSpatializerReflection.h"
#include "plugin/ScriptEntryPoints.h"
#include "plugin/XAQ_Global.h"
#include "render/Signals.h"

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace Room = HalvetSpatializerReflection;
using namespace HalvetSpatializer;

namespace {

// Starts at the channel and steps by the number of channels: channel 1 of 2 takes samples 1, 3, 5
// and so on. With the defaults it takes every sample, which for a stereo block is both ears
// together.
double energy(const std::vector<float>& samples, int channel = 0, int channels = 1) {
    double sum = 0;
    for (size_t i = channel; i < samples.size(); i += channels) sum += samples[i] * samples[i];
    return sum;
}

class ModuleTest : public testing::Test {
protected:
    static constexpr int kFrames = 64;

    // Tests change these two variables of the module, so they get their values back here, in case
    // the library stays loaded for the next test. The module is a member and outlives this body.
    ~ModuleTest() override {
        FROM(module, XAQ_DeleteSpatializerContext)();
        FROM(module, voiceLimit) = 512;
        FROM(module, globalScale) = 1.0f;
    }

    int voicesInUse() const { return FROM(module, XAQ_CurrentUsedSpatializerInstanceCount)(); }
    qevAudioContext_* context() const { return FROM(module, GetGlobalAudioContext)(); }

    /// Of a steady noise in a box without early reflections, in decibels.
    double reverberation(std::array<float, 3> box, const std::function<void(Source&)>& prepare) {
        // The bus plays before the source in each block, so it hears the source one block late and
        // its first block has no sound of it. The sum includes the time in which the reverberation
        // builds up, which is the same for all calls, so only differences between results mean
        // something.
        Bus bus(module, kFrames);
        bus.set(Room::Parameter_EarlyReflections, 0);
        bus.set(Room::Parameter_Reverb, 1);
        // Relies on the parameters of the three sides following each other in the order x, y, z.
        for (int axis = 0; axis < 3; ++axis) bus.set(Room::Parameter_RoomX + axis, box[axis]);
        Source source(module, kFrames);
        // Runs before the first block, so the source starts with its place and parameters and
        // doesn't glide to them.
        prepare(source);
        const std::vector<float> noise = signals::noise(kFrames);
        double room = 0;
        for (int block = 0; block < 100; ++block) {
            room += energy(bus.play(std::vector<float>(2 * kFrames), 2));
            source.play(noise);
        }
        return 10 * std::log10(room);
    }

    const Module module;
    const std::vector<float> sound = std::vector<float>(kFrames, 0.5f);
    // Counts 1, 2, 3 … 128, so the left channel has the odd numbers and the right one the even. No
    // two samples are equal, and a swapped channel or a shifted frame shows.
    const std::vector<float> music = [] {
        std::vector<float> stereo(2 * kFrames);
        std::iota(stereo.begin(), stereo.end(), 1.0f);
        return stereo;
    }();
};

TEST_F(ModuleTest, DescribesItsEffects) {
    auto& getDefinitions = FROM(module, UnityGetAudioEffectDefinitions);
    UnityAudioEffectDefinition **effects, **again;
    ASSERT_EQ(getDefinitions(&effects), 2);
    ASSERT_EQ(getDefinitions(&again), 2);
    // The host may ask twice and has to get the same records.
    EXPECT_EQ(effects[0], again[0]);
    EXPECT_STREQ(effects[0]->name, "HalvetSpatializer");
    EXPECT_EQ(effects[0]->flags, 6u);
    EXPECT_EQ(effects[0]->parameterCount, 11u);
    EXPECT_STREQ(effects[1]->name, "HalvetSpatializerReflection");
    EXPECT_EQ(effects[1]->flags, 0u);
    EXPECT_EQ(effects[1]->parameterCount, 17u);

    Source source(module, kFrames);
    Bus bus(module, kFrames);
    // Each row ties an index to a name in the host's table and to the value that a new effect
    // returns for it. If parameters are reordered, the rows no longer fit.
    const struct {
        const UnityAudioEffectDefinition& definition;
        Effect& effect;
        int index;
        const char* name;
        float value;
    } parameters[] = {
        {*effects[0], source, 0, "Gain", 0},       {*effects[0], source, 2, "Near", 0.25f},
        {*effects[0], source, 3, "Far", 250},      {*effects[0], source, 6, "AmbiStat", -1},
        {*effects[0], source, 9, "RevSend", 0},    {*effects[0], source, 10, "DirectivityEn", 0},
        {*effects[1], bus, 0, "GScale", 1},        {*effects[1], bus, 1, "E.Rflt On", 1},
        {*effects[1], bus, 5, "Room Z", 55},       {*effects[1], bus, 11, "Front", 0.5f},
        {*effects[1], bus, 16, "Voice Limit", 64},
    };
    for (const auto& [definition, effect, index, name, value] : parameters) {
        EXPECT_STREQ(fieldAt<const HostParameterDefinition*>(104, definition)[index].name, name);
        EXPECT_EQ(effect.get(index), value) << name;
    }
    // The spatializer has 11 parameters, 0 to 10, so these are the nearest indices outside. The
    // getter also gets null pointers here, so it has to refuse the index before it writes.
    for (const int index : {-1, 11}) {
        EXPECT_EQ(effects[0]->setFloatParameter(&source.state, index, 1.0f), 1);
        EXPECT_EQ(effects[0]->getFloatParameter(&source.state, index, nullptr, nullptr), 1);
    }
}

TEST_F(ModuleTest, HasItsHRTFSettingsAsVariablesToo) {
    using QevHQ::HRTF_ModeSHMangitudeEnabled, QevHQ::HRTF_SphericalHarmonicOrder;
    // Both values differ between the two calls below, so a variable that merely starts with the
    // right value can't pass.
    const auto set = [&](int enabled, int order) {
        FROM(module, qevAudio_SetHRTFModeSphericalHarmonicsEnabled)(enabled);
        FROM(module, qevAudio_SetHRTFSphericalHarmonicsOrder)(order);
        EXPECT_EQ(FROM(module, HRTF_ModeSHMangitudeEnabled), enabled);
        EXPECT_EQ(FROM(module, HRTF_SphericalHarmonicOrder), order);
    };
    set(0, 3);
    set(1, 8);
}

/// The listener at (1, 2, 3) faces +x.
constexpr float kListenerFacingX[16] = {0, 0, 1, 0, 0, 1, 0, 0, -1, 0, 0, 0, 3, -2, -1, 1};

TEST_F(ModuleTest, PlacesListenerAndSourceLikeTheHost) {
    Source source(module, kFrames);
    source.place(1, 2, 8);
    for (const float size : {1.0f, 2.0f}) { // of the game's object that listens
        // The matrix leads from the world to the listener, so an object of twice the size has it
        // halved, translation included. The last element stays as it is. For (1, 2, 3) the
        // unscaled x is -3 + 3 = 0, y is 2 - 2 = 0 and z is 1 - 1 = 0. Both sizes have to give the
        // same place and unit vectors.
        std::transform(kListenerFacingX, kListenerFacingX + 15,
                       source.spatializer.placement.listenerMatrix,
                       [&](float element) { return element / size; });
        source.play(sound);

        float position[3], forward[3], up[3];
        FROM(module, qevAudio_GetListenerVectors)
        (context(), position, position + 1, position + 2, forward, forward + 1, forward + 2, up,
         up + 1, up + 2);
        EXPECT_THAT(position, Pointwise(FloatNear(1e-5f), {1, 2, -3}));
        EXPECT_THAT(forward, Pointwise(FloatNear(1e-6f), {1, 0, 0}));
        EXPECT_THAT(up, Pointwise(FloatNear(1e-6f), {0, 1, 0}));
        FROM(module, qevAudio_GetAudioSourcePos)
        (context(), 0, position, position + 1, position + 2);
        // The engine's z points the other way, so the host's 8 becomes -8.
        EXPECT_THAT(position, ElementsAre(1, 2, -8));
    }
}

TEST_F(ModuleTest, PansSourcesThatFindNoVoice) {
    // Set before the sources are made. The first one to play takes the only voice.
    FROM(module, voiceLimit) = 1;
    Source first(module, kFrames), second(module, kFrames);
    first.play(sound);
    second.set(Parameter_Gain, 6); // of a voice
    EXPECT_EQ(second.attenuation(0.25f), 0.25f);
    std::copy_n(kListenerFacingX, 16, second.spatializer.placement.listenerMatrix);
    // By the listener's matrix x is -8 + 3 = -5 and z is 1 - 1 = 0, so the source is exactly to
    // the left and the right ear gets nothing.
    second.place(1, 2, 8); // on the left
    const auto block = second.play(sound);
    EXPECT_EQ(voicesInUse(), 1);
    // The gain rises in even steps over the 64 frames: the first sample has 1/64 of the level, and
    // the last left one, at index 126, all of it.
    EXPECT_FLOAT_EQ(block[0], 0.25f / kFrames); // it fades in
    EXPECT_FLOAT_EQ(block[2 * kFrames - 2], 0.25f);
    EXPECT_EQ(block[2 * kFrames - 1], 0.0f);
    // Now x is -3 + 3 = 0 and z is 8 - 1 = 7, so both ears get the same, and so does the mean that
    // a mono output plays.
    second.place(8, 2, 3); // ahead
    EXPECT_FLOAT_EQ(second.play(sound)[2 * kFrames - 1], 0.25f);
    EXPECT_FLOAT_EQ(second.play(sound, 1, 1)[0], 0.25f);
    // A place that isn't a number must not get into the gains, which would spoil the output.
    second.place(NAN, 0, 0);
    EXPECT_FLOAT_EQ(second.play(sound)[0], 0.25f);
}

/// On average around the head, that is. White noise comes out 0.7 dB below.
TEST_F(ModuleTest, PansSourcesAsLoudAsVoicesAre) {
    FROM(module, voiceLimit) = 1;
    Source rendered(module, kFrames), panned(module, kFrames);
    double ofVoice = 0, ofPan = 0;
    // 24 directions on a circle of 2 m. One direction alone wouldn't do, since a voice's level
    // changes with the angle and that of the pan differently.
    for (int degrees = 0; degrees < 360; degrees += 15) {
        const float angle = float(degrees) * std::numbers::pi_v<float> / 180;
        for (Source* const source : {&rendered, &panned})
            source->place(2 * std::sin(angle), 0, 2 * std::cos(angle));
        for (int block = 0; block < 20; ++block) {
            const auto noise = signals::noise(kFrames, block);
            // The rendered source plays first and so gets the single voice. That leaves none for
            // the other.
            const double voice = energy(rendered.play(noise)), pan = energy(panned.play(noise));
            if (block < 10) continue; // both glide to their place
            ofVoice += voice;
            ofPan += pan;
        }
    }
    EXPECT_EQ(voicesInUse(), 1);
    EXPECT_NEAR(10 * std::log10(ofPan / ofVoice), 0, 1);
}

TEST_F(ModuleTest, PansSourcesWhoseVoiceIsGone) {
    Source first(module, kFrames), second(module, kFrames);
    first.play(sound);
    second.play(sound);
    // The length changes and changes back, so at the next block it fits the host's again, but the
    // voices of the old context no longer exist.
    for (const int length : {2 * kFrames, kFrames})
        FROM(module, XAQ_InitSpatializerContext)(48000, length, 0, 100, 1, 6);
    // This block may still fade from the voice to the pan, so the next one is measured.
    second.play(sound);
    EXPECT_FLOAT_EQ(second.play(sound)[0], 0.25f);

    second.set(Parameter_UseInverseSquare, 1); // but the engine doesn't hear it, so the host fades
    EXPECT_EQ(second.attenuation(0.25f), 0.25f);
}

TEST_F(ModuleTest, HearsASourceWhereItIs) {
    Source source(module, kFrames);
    source.place(-2, 0, 0);
    const auto block = source.play(sound);
    // Channel 0 is the left ear. The source is 2 m to the left, so that ear has to get more than
    // twice the energy of the other.
    EXPECT_GT(energy(block, 0, 2), 2 * energy(block, 1, 2));
    EXPECT_EQ(source.get(Parameter_VoicesInUse), 1.0f);
}

TEST_F(ModuleTest, HearsTheMeanOfAClipsChannels) {
    Source stereo(module, kFrames), mono(module, kFrames);
    std::vector<float> mean(kFrames);
    // The first frame is (1, 2), so its mean is 1.5. The outputs are compared exactly, so the
    // mixing down may not differ even in rounding.
    for (int i = 0; i < kFrames; ++i) mean[i] = (music[2 * i] + music[2 * i + 1]) / 2;
    EXPECT_EQ(stereo.play(music, 2), mono.play(mean));
}

/// Whether it has a voice or not.
TEST_F(ModuleTest, FadesBetweenAClipAsItIsAndItsPlace) {
    // The placed source plays first and keeps the voice, so the panned one goes through the same
    // steps without any.
    FROM(module, voiceLimit) = 1;
    Source placed(module, kFrames), panned(module, kFrames);
    for (Source* const source : {&placed, &panned}) {
        const auto playOn = [&] {
            for (int block = 0; block < 5; ++block)
                source->play(music, 2); // until nothing else rings
            return source->play(music, 2);
        };
        // With the same block over and over, the settled output repeats too. Its first sample is
        // therefore what the next block would begin with if nothing changed.
        const float first = playOn()[0];
        source->spatializer.placement.spatialBlend = 0;
        EXPECT_FLOAT_EQ(source->play(music, 2)[0], first); // it fades over
        // Once the fade is over, the clip has to come through bit by bit, without any gain or
        // filter.
        EXPECT_EQ(playOn(), music);
    }
}

/// Unity fades a source less, the lower its spatial blend is. The room undoes just that, so that it
/// gets the source's share of the clip from any distance.
TEST_F(ModuleTest, HasLessRoomWithALowerSpatialBlend) {
    constexpr float metres = 15;
    // Either the early reflections or the late reverberation is on, never both, so each is checked
    // for itself.
    const auto roomAt = [&](float blend, bool late) {
        Bus bus(module, kFrames);
        bus.set(Room::Parameter_EarlyReflections, !late);
        bus.set(Room::Parameter_Reverb, late);
        Source source(module, kFrames);
        source.place(0, 0, metres);
        source.spatializer.placement.spatialBlend = blend;
        // The host's fade is set to the engine's own curve at this distance, with 0.25 and 250 as
        // range, the values that Near and Far have at first.
        source.hostAttenuation = FROM(
            module, qevAudioShared_CalculateInverseSquaredAttenuationRS3D)(metres, 0, 0.25f, 250);
        double room = 0;
        for (int block = 0; block < 200; ++block) {
            room += energy(bus.play(std::vector<float>(2 * kFrames), 2));
            // The first block is all ones and the others are silent, so the 200 blocks of the bus
            // gather the response to one short pulse.
            source.play(std::vector<float>(kFrames, block ? 0 : 1));
        }
        return room;
    };
    for (const bool late : {false, true}) {
        const double whole = roomAt(1, late);
        // Half the blend is half the amplitude, and so a quarter of the energy.
        EXPECT_NEAR(roomAt(0.5f, late) / whole, 0.25, 0.001) << late;
        EXPECT_EQ(roomAt(0, late), 0) << late;
    }
}

/// With a linear rolloff, Unity fades far sources much less than the engine's own curve does. The
/// corners are 38 m away; what is farther away fades on.
TEST_F(ModuleTest, HearsNoRoomLouderFromAfarWhateverTheRolloff) {
    // The host's rolloff is given as a plain factor. When the engine fades instead, that factor
    // stays at 1 and the distance alone counts.
    const auto roomFrom = [&](float metres, float rolloff, bool engineFades = false) {
        return reverberation({35, 40, 55}, [&](Source& source) {
            source.set(Parameter_UseInverseSquare, engineFades);
            source.place(0, 0, metres);
            source.hostAttenuation = rolloff;
        });
    };
    const double near = roomFrom(1, 1);
    // 30 m is nearer than the corners, so the rolloff of 0.94 must not be heard. Beyond them the
    // level follows the rolloff itself: 20 · log₁₀(0.86) is -1.3 dB, and 20 · log₁₀(0.48) is -6.4
    // dB.
    const struct {
        float metres, rolloff, decibels;
    } cases[] = {{30, 0.94f, 0}, {70, 0.86f, -1.3f}, {100, 0.8f, -1.9f}, {260, 0.48f, -6.4f}};
    for (const auto& [metres, rolloff, decibels] : cases)
        EXPECT_NEAR(roomFrom(metres, rolloff), near + decibels, 0.1) << metres << " m, linear";
    // A logarithmic rolloff is close to the engine's own.
    EXPECT_NEAR(roomFrom(100, 0.01f) - near, roomFrom(100, 1, true) - roomFrom(1, 1, true), 0.2);
}

/// The listener is 3.5 m away from the living room's corners. In there a sound is as loud from
/// everywhere.
TEST_F(ModuleTest, HearsLittleOfTheWorldInALivingRoom) {
    const auto roomFrom = [&](float metres, float minDistance) {
        return reverberation({5, 2.7f, 4}, [&](Source& source) {
            source.place(0, 0, metres);
            // Full level up to the Min Distance, and then in inverse proportion. From 20 m to 100
            // m this falls from 0.05 to 0.01, or from 0.5 to 0.1 with a Min Distance of 10. Both
            // are a fifth, so the same 14 dB are expected.
            source.hostAttenuation = minDistance / std::max(minDistance, metres);
        });
    };
    for (const float minDistance : {1, 10}) {
        EXPECT_NEAR(roomFrom(3, minDistance), roomFrom(2, minDistance), 1) << minDistance;
        // As much as Unity fades it, that is 20 dB · log₁₀(100 ÷ 20).
        EXPECT_NEAR(roomFrom(100, minDistance), roomFrom(20, minDistance) - 14, 0.1) << minDistance;
    }
}

/// Unity fades from the centre, whatever the radius.
TEST_F(ModuleTest, HearsAsMuchRoomOfVolumetricSources) {
    // With a radius of 5 m, the listener is inside the source, on its surface and well outside.
    for (const float metres : {3, 5, 20}) {
        const auto roomOf = [&](float radius) {
            return reverberation({35, 40, 55}, [&](Source& source) {
                source.set(Parameter_Radius, radius);
                source.place(0, 0, metres);
                source.hostAttenuation = 1 / metres;
            });
        };
        EXPECT_NEAR(roomOf(5), roomOf(0), 0.1) << metres;
    }
}

TEST_F(ModuleTest, KeepsBadNumbersOfAClipFromTheMixer) {
    std::vector<float> broken = sound;
    // One bad sample silences the whole block. The good block after it has to be heard again, so
    // nothing of the bad one may stay in filters or delays.
    broken[10] = NAN;
    // A blend of 0 passes the clip on as it is and 1 places it, so both ways through the effect
    // are covered.
    for (const float blend : {0.0f, 1.0f}) {
        Source source(module, kFrames);
        source.spatializer.placement.spatialBlend = blend;
        source.play(sound);
        EXPECT_THAT(source.play(broken), Each(0.0f)) << blend;
        EXPECT_GT(energy(source.play(sound)), 0) << blend;
    }
}

TEST_F(ModuleTest, WritesEveryChannelOfTheOutput) {
    // Three sources with the same place and sound, each in its first block, so that their outputs
    // differ only by the number of channels.
    Source stereo(module, kFrames), surround(module, kFrames), mono(module, kFrames);
    for (Source* source : {&stereo, &surround, &mono}) source->place(-2, 0, 0);
    const auto ears = stereo.play(sound);
    const auto six = surround.play(sound, 1, 6);
    const auto one = mono.play(sound, 1, 1);
    for (int i = 0; i < kFrames; ++i) {
        const float left = ears[2 * i], right = ears[2 * i + 1];
        // Six channels get the two ears first and zeros in the others, so nothing is left over
        // from an old buffer. A mono output gets the mean of both ears.
        ASSERT_THAT(std::vector(&six[6 * i], &six[6 * i] + 6),
                    ElementsAre(left, right, 0, 0, 0, 0));
        ASSERT_FLOAT_EQ(one[i], (left + right) / 2);
    }
}

TEST_F(ModuleTest, KeepsSourcesSilentThatTheHostDoesNotPlay) {
    Source source(module, kFrames);
    // A copy of the state as the host gives it while it plays. Each case below spoils one field,
    // and the lambda puts the copy back, so the cases don't add up.
    const auto played = source.state;
    const auto expectSilence = [&](const char* why) {
        EXPECT_THAT(source.play(sound), Each(0.0f)) << why;
        EXPECT_EQ(voicesInUse(), 0) << why;
        source.state = played;
    };
    source.state.flags = HostStateFlag_Paused;
    expectSilence("paused");
    source.state.flags = HostStateFlag_Muted;
    expectSilence("muted");
    source.state.size = 72;
    expectSilence("short record");
    source.state.hostInterfaceVersion = 0x010200;
    expectSilence("old host");
    source.state.spatializerData = nullptr;
    expectSilence("no place");
}

TEST_F(ModuleTest, LetsReleasedSourcesRingOutOnTheBus) {
    Bus bus(module, kFrames);
    auto source = std::make_unique<Source>(module, kFrames);
    source->play(sound);
    // Releasing the effect doesn't free its voice at once, since the room still has to play what
    // the voice has sent.
    source.reset();
    EXPECT_EQ(voicesInUse(), 1);
    EXPECT_GT(energy(bus.play(std::vector<float>(2 * kFrames), 2)), 0);
    // The voice is held for three blocks of the bus: it is still counted after the first and the
    // second, and free after the third.
    EXPECT_EQ(voicesInUse(), 1);
    bus.play(std::vector<float>(2 * kFrames), 2);
    EXPECT_EQ(voicesInUse(), 1);
    bus.play(std::vector<float>(2 * kFrames), 2);
    EXPECT_EQ(voicesInUse(), 0);

    source = std::make_unique<Source>(module, kFrames);
    // Without reflections nothing can ring out, so the voice is free as soon as the source is
    // released.
    source->set(Parameter_DisableReflections, 1);
    source->play(sound);
    source.reset();
    EXPECT_EQ(voicesInUse(), 0);
}

TEST_F(ModuleTest, EndsTailsWithTheLastBus) {
    auto bus = std::make_unique<Bus>(module, kFrames);
    auto source = std::make_unique<Source>(module, kFrames);
    source->play(sound);
    source.reset();
    // The source goes first and leaves a voice that rings out. With no bus left to play it, the
    // voice has to be freed here, or it would be held for good.
    bus.reset();
    EXPECT_EQ(voicesInUse(), 0);
}

/// A level that is left takes its mixer with it, and the next one brings it back. Reflections that
/// nobody has played are forgotten meanwhile, but a script's stream plays the room without a bus.
TEST_F(ModuleTest, ForgetsTheRoomWithItsLastPlayer) {
    for (const bool hasStream : {false, true}) {
        auto bus = std::make_unique<Bus>(module, kFrames);
        for (const int side : {Room::Parameter_RoomX, Room::Parameter_RoomY, Room::Parameter_RoomZ})
            bus->set(side, 5);
        Source source(module, kFrames);
        XAQSpatializerInstance* voice = nullptr;
        if (hasStream) FROM(module, DYX_CreateFreeFieldStream)(48000, kFrames, &voice);
        // The source plays before the bus, so the room is well filled when the bus goes.
        for (int block = 0; block < 20; ++block) {
            source.play(sound);
            bus->play(music, 2);
        }
        bus.reset();

        const std::vector<float> silence(2 * kFrames);
        std::vector<float> stereo(2 * kFrames);
        for (int block = 0; block < 3; ++block) { // it is loaded later than the bus was unloaded
            source.play(sound);
            // The stream itself is fed silence, so whatever it returns is the room that the source
            // excites.
            if (hasStream) FROM(module, DYX_ProcessFreeFieldStreamInterleaved)
            (voice, silence.data(), stereo.data(), 0, 0, -1);
        }
        EXPECT_EQ(energy(stereo) > 0, hasStream);
        // The new bus gets silence too. It may play something at once only if the stream has kept
        // the room running meanwhile.
        EXPECT_EQ(energy(Bus(module, kFrames).play(silence, 2)) > 0, hasStream);
        if (hasStream) FROM(module, DYX_DestroyFreeFieldStream)(voice);
    }
}

/// The sound is steady, so whatever isn't faded jumps from one frame to the next.
TEST_F(ModuleTest, FadesOutWhatASnapshotSwitchesOffInTheRoom) {
    // In turn: the early reflections alone are switched off, both parts are, and only the late one
    // is while the early ones play on.
    const struct { bool late, keepsEarly; } cases[] = {{false, false}, {true, false}, {true, true}};
    for (const auto& [late, keepsEarly] : cases) {
        SCOPED_TRACE(testing::Message() << late << ", " << keepsEarly);
        Bus bus(module, kFrames);
        bus.set(Room::Parameter_Reverb, late);
        Source source(module, kFrames);
        const std::vector<float> silence(2 * kFrames);
        float last = 0;
        // The largest difference between neighbouring samples of the left channel. The last sample
        // is kept from block to block and from call to call, so a jump at the border of two blocks
        // counts as well.
        const auto largestStep = [&](int blocks) {
            LargestError step;
            for (int block = 0; block < blocks; ++block) {
                source.play(sound);
                const auto& room = bus.play(silence, 2);
                for (size_t i = 0; i < room.size(); i += 2)
                    step.add(room[i] - std::exchange(last, room[i]));
            }
            return step.value();
        };
        // Only lets the room become steady, so its result isn't used. From here on, steps come
        // from the switch.
        largestStep(1000);
        const float level = std::abs(last);
        bus.set(Room::Parameter_EarlyReflections, keepsEarly);
        bus.set(Room::Parameter_Reverb, 0);
        // A hard cut would be one step as high as the level. Spread over the 192 frames of three
        // blocks, each step is far smaller, and at the end a room that is switched off has to be
        // at exactly zero.
        EXPECT_LT(largestStep(3), level / 16);
        EXPECT_EQ(last != 0, keepsEarly);
    }
}

TEST_F(ModuleTest, TellsTheHostHowLoudSourcesAre) {
    Source source(module, kFrames);
    source.set(Parameter_Gain, 6);
    for (const char* when : {"before the first block", "after it"}) {
        source.set(Parameter_UseInverseSquare, 0);
        // 6 dB are a factor of 1.9953, and a quarter of that is 0.4988. When the engine fades, the
        // host's 0.25 is dropped and the gain alone remains.
        EXPECT_NEAR(source.attenuation(0.25f), 0.4988f, 1e-4f) << when;
        source.set(Parameter_UseInverseSquare, 1);
        EXPECT_NEAR(source.attenuation(0.25f), 1.9953f, 1e-4f) << when;
        source.play(sound);
    }
}

/// With a range of 100 m, the engine's gain at x metres beyond Near is 1 ÷ √(1 + 16x²). All sources
/// play on the same voice, and from the same direction, so only rounding is left.
TEST_F(ModuleTest, FadesSourcesWithDistanceWhenItIsToldTo) {
    const auto heard = [&](bool inverseSquare, float metres) {
        Source source(module, kFrames);
        source.set(Parameter_UseInverseSquare, inverseSquare);
        source.set(Parameter_Near, 2);
        source.set(Parameter_Far, 102);
        source.place(0, 0, metres);
        // The root of the energy is proportional to the amplitude, so a quotient of two results is
        // a gain.
        return std::sqrt(energy(source.play(sound)));
    };
    // Near is 2, so 3 m is x = 1 with 1 ÷ √17, and 12 m is x = 10 with 1 ÷ √1601. At 1.5 m the
    // source is nearer than Near and keeps its level. 103 m is beyond Far, and since the tolerance
    // shrinks with the gain, that has to be exact silence.
    const struct {
        bool inverseSquare;
        float metres;
        double gain;
    } cases[] = {
        {true, 1.5f, 1},
        {true, 3, 1 / std::sqrt(17)},
        {true, 12, 1 / std::sqrt(1601)},
        {true, 103, 0},
        {false, 103, 1}, // the host fades it
    };
    const double full = heard(false, 2);
    for (const auto& [inverseSquare, metres, gain] : cases)
        EXPECT_NEAR(heard(inverseSquare, metres) / full, gain, 1e-5 * gain) << metres << " m";
}

TEST_F(ModuleTest, KeepsRangesInMetresWhenTheScaleChanges) {
    Bus bus(module, kFrames);
    Source idle(module, kFrames), other(module, kFrames);
    idle.set(Parameter_Near, 1);
    idle.set(Parameter_Far, 10);
    idle.play(sound);
    // The idle source plays no block after this, so its range has to be kept right without its
    // help. The other source's blocks carry the new scale to the engine.
    bus.set(Room::Parameter_GlobalScale, 2);
    for (int i = 0; i < 5; ++i) other.play(sound);
    float nearest = 0, farthest = 0, scale = 0;
    FROM(module, qevAudio_GetAudioSourceRange)(context(), 0, &nearest, &farthest);
    EXPECT_EQ(nearest, 1.0f);
    EXPECT_EQ(farthest, 10.0f);
    FROM(module, qevAudio_GetUnitScale)(context(), &scale);
    EXPECT_EQ(scale, 2.0f);

    // Near is held to Far: 20 becomes 10, and both ends of the range are equal.
    idle.set(Parameter_Near, 20); // beyond Far, which still ends the sound
    idle.play(sound);
    FROM(module, qevAudio_GetAudioSourceRange)(context(), 0, &nearest, &farthest);
    EXPECT_EQ(nearest, 10.0f);
    EXPECT_EQ(farthest, 10.0f);
}

TEST_F(ModuleTest, DecodesAmbisonicsOfFourChannels) {
    Source source(module, kFrames);
    source.playField();
    const auto status = [&] { return int(source.get(Parameter_AmbisonicStatus)); };
    EXPECT_EQ(status(), AmbisonicStatus_None);
    // Two channels are no field, yet the clip isn't dropped. It is heard and the status tells why
    // it isn't decoded.
    EXPECT_GT(energy(source.play(std::vector<float>(2 * kFrames, 0.5f), 2)), 0);
    EXPECT_EQ(status(), AmbisonicStatus_NotFourChannels);
    const std::vector<float> field(4 * kFrames, 0.5f);
    EXPECT_GT(energy(source.play(field, 4)), 0);
    EXPECT_EQ(status(), AmbisonicStatus_Decoding);

    // The ninth field has no decoder. Its first channel is a plain source.
    std::vector<std::unique_ptr<Source>> sources;
    // The source above still has its decoder, so these eight make nine, and the last of them goes
    // without.
    for (int i = 0; i < 8; ++i) {
        sources.push_back(std::make_unique<Source>(module, kFrames));
        sources.back()->playField();
        EXPECT_GT(energy(sources.back()->play(field, 4)), 0);
    }
    EXPECT_EQ(int(sources.back()->get(Parameter_AmbisonicStatus)), AmbisonicStatus_Failed);
}

TEST_F(ModuleTest, GoesSilentWhileAScriptWantsAnotherBlockLength) {
    Bus bus(module, kFrames);
    Source source(module, kFrames);
    source.play(sound);
    // One length shorter and one longer than the host's 64 frames. In both cases the source has to
    // be silent and the bus has to pass its input on untouched.
    for (const int length : {32, 4096}) {
        FROM(module, XAQ_InitSpatializerContext)(48000, length, 0, 10000, 4, 6);
        EXPECT_THAT(source.play(sound), Each(0.0f));
        EXPECT_EQ(bus.play(music, 2), music);
    }
    Source next(module, kFrames); // brings the host's length back
    // The old source gets a voice again without being made anew, so together with the next one
    // there are two.
    EXPECT_GT(energy(source.play(sound)), 0);
    EXPECT_GT(energy(next.play(sound)), 0);
    EXPECT_EQ(voicesInUse(), 2);
}

TEST_F(ModuleTest, FollowsAHostThatAnnouncedAnotherBlockLength) {
    // The effect is made for 1024 frames but then gets blocks of 64, and has to go by what it
    // gets.
    Source source(module, 1024);
    EXPECT_GT(energy(source.play(sound)), 0);
}

TEST_F(ModuleTest, KeepsItsLimitOfVoicesWhenTheHostAnnouncedAnotherBlockLength) {
    FROM(module, voiceLimit) = 128;
    Source(module, 2 * kFrames).play(sound);
    // Indices start at 0, so 127 is the last of 128 voices. It has to be there after the context
    // has been fitted to the real block length.
    EXPECT_TRUE(FROM(module, XAQ_IndexToSpatializerInstance)(127));
}

TEST_F(ModuleTest, PlaysOnWhenAScriptsStreamEnds) {
    // A failed ASSERT in here leaves the lambda and not the test.
    const auto streamOnce = [&] {
        XAQSpatializerInstance* voice = nullptr;
        FROM(module, DYX_CreateFreeFieldStream)(48000, kFrames, &voice);
        ASSERT_TRUE(voice);
        FROM(module, DYX_DestroyFreeFieldStream)(voice);
    };
    Source source(module, kFrames);
    streamOnce(); // before the source has a voice
    EXPECT_GT(energy(source.play(sound)), 0);
    streamOnce();
    EXPECT_GT(energy(source.play(sound)), 0);
}

TEST_F(ModuleTest, PassesTheBusOnWithoutSources) {
    // Starts before the bus is made, so what its creation writes is caught as well.
    testing::internal::CaptureStdout();
    Bus bus(module, kFrames);
    EXPECT_EQ(bus.play(music, 2), music);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "") << "no refusals in the log";
    const auto quad = bus.play(music, 2, 4);
    // Samples 4 to 7 are the second of the four-channel frames: 3 and 4 from the clip, then zeros.
    EXPECT_THAT(std::vector(&quad[4], &quad[8]), ElementsAre(3, 4, 0, 0));
    // The second frame is (3, 4), and a single channel gets its left sample, not the mean of 3.5
    // that a source would give.
    EXPECT_EQ(bus.play(music, 2, 1)[1], 3.0f);
}

/// A box of 6 × 4 × 10 m around the origin.
void castIntoBox(qevAudioVector3f_ from, qevAudioVector3f_ direction, qevAudioVector3f_* point,
                 qevAudioVector3f_* normal, float* bands, void*) {
    const float half[] = {3, 2, 5}, o[] = {from.x, from.y, from.z};
    const float d[] = {direction.x, direction.y, direction.z};
    float ways[3], n[3] = {};
    // The way along each axis to the wall that the ray heads for. It holds for rays that start
    // inside. A direction of 0 on an axis gives infinity, so that wall is never the nearest. From
    // the centre along (0.6, 0, 0.8) the ways are 5, infinity and 6.25, so the ray hits x = 3 at
    // (3, 0, 4).
    for (int i = 0; i < 3; ++i) ways[i] = (std::copysign(half[i], d[i]) - o[i]) / d[i];
    const auto axis = std::min_element(ways, ways + 3) - ways;
    const float way = ways[axis];
    // Points against the ray, and so back into the box.
    n[axis] = -std::copysign(1.0f, d[axis]);
    *point = {o[0] + way * d[0], o[1] + way * d[1], o[2] + way * d[2]};
    *normal = {n[0], n[1], n[2]};
    std::fill_n(bands, 4, 0.5f);
}

TEST_F(ModuleTest, KeepsTheRayCallbackThatAScriptGaveBeforeAnySource) {
    Bus bus(module, kFrames);
    // There is a bus but no source yet. The callback has to be remembered until the engine wants
    // to cast rays.
    FROM(module, DYX_Unity_AssignRaycastCallback)(castIntoBox, nullptr);

    Source source(module, kFrames);
    ASSERT_EQ(FROM(module, XAQ_SetReflectionModel)(qevAudioReflectionModel_DynamicBox), 0);
    source.play(sound);
    Source(module, 2 * kFrames).play(music); // also when the host changes its blocks
    // Blocks move the room by the clock. These eight seconds pass at once.
    for (int i = 0; i < 160; ++i)
        FROM(module, qevAudio_UpdateRoomModelInternalNonRealtime)(context(), 0.05f);
    float size[3], reflectances[6];
    qevAudioVector3f_ centre;
    ASSERT_EQ(FROM(module, XAQ_GetRoomDimensions)(size, reflectances, &centre), 0);
    // Twice the half sizes in the callback. Only rays through it can tell the engine these
    // numbers, so they show that it is still in use.
    EXPECT_THAT(size, Pointwise(FloatNear(0.1f), {6, 4, 10}));
}

TEST_F(ModuleTest, HearsTalkersBestFromTheFront) {
    const auto heardWhenFacing = [&](float z) {
        Source talker(module, kFrames); // at z = 2
        talker.set(Parameter_DirectivityEnabled, 1);
        // Elements 0 and 10 are the x and z of the diagonal. With both at -1 the source is turned
        // half around its upright axis, and not mirrored. At 1 it faces +z, away from the
        // listener, so the turned one is the louder.
        talker.spatializer.placement.sourceMatrix[0] =
            talker.spatializer.placement.sourceMatrix[10] = z;
        // Three blocks let the filters settle before the fourth is measured. The sound is
        // constant, so its energy lies in the lowest octave.
        for (int i = 0; i < 3; ++i) talker.play(sound);
        return energy(talker.play(sound));
    };
    // A talker's lowest octave is 3.6 dB weaker behind.
    EXPECT_NEAR(10 * std::log10(heardWhenFacing(-1) / heardWhenFacing(1)), 3.6, 0.2);
}

TEST_F(ModuleTest, HasReflectionsWhileAnyBusPlaysTheRoom) {
    auto first = std::make_unique<Bus>(module, kFrames);
    const Bus second(module, kFrames);
    // The reflections must not be switched off with the first bus as long as the second exists.
    first.reset();
    EXPECT_TRUE(FROM(module, reflectionSystemEnabled));
}

/// As while the next scene loads. The second bus takes over when the first is gone, or is bypassed.
TEST_F(ModuleTest, PlaysTheRoomOnOneBusAtATime) {
    for (const bool isReleased : {false, true}) {
        auto first = std::make_unique<Bus>(module, kFrames);
        first->set(Room::Parameter_Reverb, 1);
        Source source(module, kFrames);
        const std::vector<float> silence(2 * kFrames);
        const auto plays = [&](Bus& bus) { return energy(bus.play(silence, 2)) > 0; };
        // Gives the reverberation time to build up, so that it is heard in every block that
        // follows.
        for (int block = 0; block < 100; ++block) {
            source.play(sound);
            first->play(silence, 2);
        }
        Bus second(module, kFrames);
        second.set(Room::Parameter_Reverb, 1);
        // Both buses play in each frame, the first one first, and it keeps the room while it does.
        for (int block = 0; block < 5; ++block) {
            source.play(sound);
            EXPECT_TRUE(plays(*first)) << block;
            EXPECT_FALSE(plays(second)) << block;
        }
        if (isReleased) first.reset();
        // The first bus is gone or is left out of one frame, and the second has to take over in
        // that same frame. From the next on, a first bus that still exists plays after it and has
        // to stay silent.
        for (int block = 0; block < 5; ++block) {
            source.play(sound);
            EXPECT_TRUE(plays(second)) << block;
            if (first && block > 0) { // it is back too late
                EXPECT_FALSE(plays(*first)) << block;
            }
        }
    }
}

TEST_F(ModuleTest, CreatesNoSourceWithoutVoices) {
    FROM(module, voiceLimit) = 0;
    Source source(module, kFrames);
    EXPECT_FALSE(source.works());
    // Index 126 is the last left sample, where the fade-in is complete.
    EXPECT_FLOAT_EQ(source.play(sound)[2 * kFrames - 2], 0.25f); // it is panned
}

TEST_F(ModuleTest, AllocatesNothingInABlock) {
    Bus bus(module, kFrames);
    Source source(module, kFrames), field(module, kFrames);
    field.playField();
    const std::vector<float> four(4 * kFrames, 0.5f);
    const auto playAll = [&] {
        source.play(sound);
        field.play(four, 4);
        bus.play(music, 2);
    };
    // The first blocks may still allocate, as when sources get their voices. The input buffers are
    // made beforehand, so that they don't count.
    for (int i = 0; i < 3; ++i) playAll();
    // Counts from here on, over a source, a decoded field and the bus together.
    const AllocationCount count;
    for (int i = 0; i < 20; ++i) playAll();
    EXPECT_EQ(count.sinceStart(), 0u);
}

TEST(Module, CanBeLoadedAgainAndAgain) {
    constexpr int frames = 64;
    for (int round = 0; round < 50; ++round) {
        // Loaded anew in each round. The bus and the source are declared after it, so they are
        // released while it is still there.
        const Module module;
        Bus bus(module, frames);
        Source source(module, frames);
        ASSERT_TRUE(source.works());
        ASSERT_GT(energy(source.play(std::vector<float>(frames, 0.5f))), 0) << round;
        bus.play(std::vector<float>(2 * frames), 2);
        // In every second round the context is deleted while the bus and the source still exist,
        // and in the others it is left to the unloading. Both ways have to let the next round
        // start.
        if (round % 2) FROM(module, XAQ_DeleteSpatializerContext)();
    }
}

} // namespace
