/*
 * Checks how the mixer's layer sets up its context, lends voices and lets released voices ring
 * out. A voice is taken, given a place and settings, rendered block by block, and then either
 * freed or handed to the drain list, from which new sounds may take it back. The context is global
 * and can be rebuilt with another length, rate or number of voices while voices are held. Many
 * tests therefore change it in mid-use and check that addresses, holders and settings survive, or
 * that a failure leaves everything as it was.
 */
#include <functional>

#include "LayerTest.h"
#include "QEVAudio/hrtf/HRTFDataSetFile.h"
#include "QEVAudio/hrtf/UnitHRTFDataSet.h"
#include "api/sounds/SoundContext.h"
#include "platform/AllocationCount.h"
#include "platform/TemporaryFile.h"
#include "plugin/EffectBlock.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Voice = XAQSpatializerInstance;

// The three fixtures add nothing to their base; they only sort the tests by subject.
class MixerContexts : public LayerTest {};
class Voices : public LayerTest {};
class Tails : public LayerTest {};

TEST_F(MixerContexts, RefusalsLeaveTheContextAtWork) {
    ASSERT_EQ(initialise(), 0);
    void* const working = GetGlobalAudioContext();
    // Each row breaks one rule: a length below 32, a voice count outside 1 to 1024, or a sample
    // rate that isn't supported. The printed line is compared as a substring, so a row may leave
    // out its end.
    const struct {
        int voices, length, sampleRate;
        qevAudioResult result;
        const char* line;
    } refused[] = {
        {4, 31, rate, 2001, "XAQ_InitSpatializerContext ERROR: buffer size less then 32:  31\n"},
        {0, 32, rate, 2001,
         "XAQ_InitSpatializerContext ERROR: invalid voice limit:  0, expected range (1 -1024)\n"},
        {1025, 32, rate, 2001,
         "XAQ_InitSpatializerContext ERROR: invalid voice limit:  1025, expected range (1 -1024)"},
        {4, 64, 96000, 2000, "ERROR Could not initialize spatializer context\n"},
    };
    // Taken before the refusals, so that rendering with it after each one proves that the old
    // context and its voices still work.
    Voice* const voice = XAQ_GetAvailableSpatializerInstance();
    for (const auto& [voices, length, sampleRate, result, line] : refused) {
        testing::internal::CaptureStdout();
        EXPECT_EQ(initialise(voices, length, sampleRate), result);
        EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr(line));
        EXPECT_EQ(GetGlobalAudioContext(), working);
        EXPECT_EQ(XAQ_Spatialize(voice, nullptr, input.data(), left.data(), right.data(), 1, 1), 0);
    }
}

TEST_F(MixerContexts, FailedInitialisationsAreTriedAgain) {
    EXPECT_EQ(initialise(4, frames, 8000), qevAudioError_Unknown);
    EXPECT_FALSE(GetGlobalAudioContext());
    // A failed attempt must not be remembered as the present settings, or this repetition would be
    // taken for a context that already fits and would report success.
    EXPECT_EQ(initialise(4, frames, 8000), qevAudioError_Unknown);
    EXPECT_EQ(initialise(), 0);
    EXPECT_EQ(XAQ_ResetSpatializerInstance(XAQ_GetAvailableSpatializerInstance()), 0);
}

/// The effect of the room may ask for a context before there are sounds.
TEST_F(MixerContexts, AreInitialisedWhereTheyAre) {
    testing::internal::CaptureStdout();
    void* context = nullptr;
    // Creates a context without initialising it. The room can be described already, but calls that
    // need the shared reverberation must return an error until there is a length and a rate.
    EXPECT_EQ(qevAudio_GetPluginContext(&context, 6), 0);
    ASSERT_TRUE(context);
    enableRoom(true);
    EXPECT_EQ(XAQ_SetSharedReverbWetLeveldB(0), qevAudioError_NotInitialized);
    EXPECT_EQ(XAQ_MixInSharedReverb(left.data(), right.data(), nullptr),
              qevAudioError_NotInitialized);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), ""); // it asks in every block

    ASSERT_EQ(initialise(), 0);
    // Whoever asked early keeps this pointer, so the context has to be initialised in place. The
    // room set before then must still be there as well.
    EXPECT_EQ(GetGlobalAudioContext(), context);
    qevAudioBoxRoomParameters room;
    int32_t enabled;
    EXPECT_EQ(qevAudio_GetSimpleBoxRoomParameters(GetGlobalAudioContext(), &room), 0);
    EXPECT_EQ(qevAudio_IsEnabled(GetGlobalAudioContext(), 2, &enabled), 0);
    EXPECT_THAT((std::vector{room.width, room.height, room.depth}), ElementsAre(4, 3, 5));
    EXPECT_TRUE(enabled);
}

TEST_F(MixerContexts, WithGeometryStartAnewWhereTheyAreOrPlayOn) {
    ASSERT_EQ(initialise(), 0);
    qevAudioContext_* const context = GetGlobalAudioContext();
    qevAudioAudioGeometry* geometry;
    ASSERT_EQ(qevAudio_CreateAudioGeometry(context, &geometry), 0);
    Voice* const voice = XAQ_GetAvailableSpatializerInstance();
    XAQAmbisonicInstance* const slot = takeSlot(1);
    // Written directly as a mark: the attempts that fail must leave it, and the one that succeeds
    // must clear it.
    s_xaq_globals.falloff = {1, 2};

    testing::internal::CaptureStdout();
    EXPECT_EQ(initialise(4, 128, 96000), qevAudioError_Unknown);
    // These values are valid, so only the shortage of memory can make this initialisation fail.
    const qevAudioSpatializerContextConfiguration other{16, 2, 44100, 128};
    for (const size_t blocks : {0, 5, 20}) {
        const MemoryShortage shortage(blocks);
        // Stops at the first attempt that doesn't fail for want of memory. Had it succeeded, the
        // context would have blocks of 128 samples, which the check of the block length below
        // would notice.
        if (s_xaq_globals.initialise(other, {0, 1}, 0) != qevAudioError_AllocationFailed) break;
    }
    testing::internal::GetCapturedStdout();
    EXPECT_EQ(context->shared.blockLength, frames);
    EXPECT_EQ(XAQ_Spatialize(voice, nullptr, input.data(), left.data(), right.data(), 1, 1), 0);
    EXPECT_TRUE(s_xaq_globals.falloff);

    // This one succeeds and changes voices, length and rate, yet the context stays at its address,
    // where the geometry was created.
    ASSERT_EQ(initialise(2, 32, 44100), 0);
    EXPECT_EQ(GetGlobalAudioContext(), context);
    EXPECT_FALSE(s_xaq_globals.falloff);
    const std::vector<float> field(4 * 32, 0.5f);
    // The slot and the voice date from the longer blocks and go on working with 32 samples, so
    // their holders needn't take new ones.
    EXPECT_EQ(XAQ_SpatializeAmbisonicInterleaved(slot, field.data(), stereo.data()), 0);
    EXPECT_EQ(XAQ_Spatialize(voice, nullptr, input.data(), left.data(), right.data(), 1, 1), 0);
}

/// A player may plug in headphones while the game runs.
TEST_F(MixerContexts, KeepWhatScriptsHaveSetWhenBlocksChange) {
    const UnitHRTFDataSet unit;
    const std::function<void()> settings[] = {
        [] { XAQ_SetHeadSize(0.15f); },
        [&] {
            int index = 0;
            EXPECT_EQ(qevAudio_RegisterHRTFDataSet(GetGlobalAudioContext(), &unit.set, &index), 0);
            EXPECT_EQ(XAQ_SetHRTFDataSetIndex(index), 0);
        },
    };
    // Builds a context with blocks of 2 * frames, rebuilds it with frames and plays one block from
    // a new voice. A setting made before the change must sound exactly like the same setting made
    // after it. Deleting the context at the end keeps a setting out of the next run.
    const auto heard = [&](const std::function<void()>& before,
                           const std::function<void()>& after) {
        EXPECT_EQ(initialise(4, 2 * frames), 0);
        before();
        EXPECT_EQ(initialise(), 0);
        after();
        Voice* const voice = XAQ_GetAvailableSpatializerInstance();
        XAQ_SetSoundPositionXYZ(voice, 0.3f, 0, -0.2f); // so near that the size of the head counts
        XAQ_SpatializeInterleaved(voice, nullptr, input.data(), stereo.data(), 1, 1);
        XAQ_FreeSpatializerInstance(voice);
        XAQ_DeleteSpatializerContext();
        return stereo;
    };
    const auto nothing = [] {};
    for (const auto& set : settings) {
        const auto changed = heard(nothing, set);
        // Makes sure that the setting can be heard at all. Otherwise the comparison below would
        // hold even if the setting had been lost.
        EXPECT_NE(changed, heard(nothing, nothing));
        EXPECT_EQ(changed, heard(set, nothing));
    }
}

/// Voices whose holders have set nothing sound as in a new context, also after one who had.
TEST_F(MixerContexts, KeepTheSettingsOfHeldVoicesWhenBlocksChange) {
    // One entry for each setting that a voice must carry over. A new setting of voices belongs
    // here too, or its loss in a rebuild would go unnoticed.
    const std::function<void(Voice*)> settings[] = {
        [](Voice* voice) {
            XAQ_SetAttenuationInverseSquare(voice);
            XAQ_SetAttenuationRange(voice, 0.1f, 3);
        },
        [](Voice* voice) { XAQ_SetAttenuationFixed(voice, 0.5f); },
        [](Voice* voice) { XAQ_SetSourceRadius(voice, 0.5f); },
        [](Voice* voice) { XAQ_SetNearFieldDistance(voice, 0); },
        [](Voice* voice) { XAQ_SetAudioReverbSendLeveldB(voice, -20); },
        [](Voice* voice) {
            XAQ_SetDisableReflectionsOnSound(voice, true);
            XAQ_SetAudioSourceFlags(voice);
        },
        [](Voice* voice) { XAQ_SetSourceDirectivityEnabled(voice, true); },
    };
    const auto nothing = [](Voice*) {};
    // Like the function in the test above, but for settings of one voice. The voice is either held
    // through the change or freed before it and taken again, in which case its settings must be
    // gone.
    const auto heard = [&](const std::function<void(Voice*)>& before,
                           const std::function<void(Voice*)>& after, bool isHeld) {
        EXPECT_EQ(initialise(4, 2 * frames), 0);
        XAQ_SetUnitScale(0.5f);
        enableRoom(true, true);
        // Jitter shifts the reflections, and the runs are compared for exact equality.
        qevAudio_Enable(GetGlobalAudioContext(), qevAudioEnable_ReflectionJitter, 0);
        Voice* voice = XAQ_GetAvailableSpatializerInstance();
        before(voice);
        if (!isHeld) XAQ_FreeSpatializerInstance(voice);
        EXPECT_EQ(initialise(), 0);
        if (!isHeld) voice = XAQ_GetAvailableSpatializerInstance();
        after(voice);
        voice->frames = frames;
        XAQ_SetSoundVectors(voice, 1, 0, -1, 0, 0, -1, 0, 1, 0);
        std::vector<float> sound;
        for (int block = 0; block < 50; ++block) { // until the room answers
            XAQ_SpatializeInterleaved(voice, nullptr, input.data(), stereo.data(), 1, 1);
            // The send level acts only on the shared reverberation, so that has to be mixed in for
            // the setting to be heard.
            XAQ_MixInSharedReverbInterleaved(stereo.data(), nullptr);
            sound.insert(sound.end(), stereo.begin(), stereo.end());
        }
        XAQ_FreeSpatializerInstance(voice);
        XAQ_DeleteSpatializerContext();
        return sound;
    };
    const auto untouched = heard(nothing, nothing, true);
    for (const auto& set : settings) {
        SCOPED_TRACE(testing::Message() << "setting " << &set - settings);
        const auto kept = heard(set, nothing, true);
        // Three comparisons for each setting: it can be heard, it sounds the same whether made
        // before or after the change, and it vanishes when the voice was freed in between.
        EXPECT_NE(kept, untouched);
        EXPECT_EQ(kept, heard(nothing, set, true));
        EXPECT_EQ(heard(set, nothing, false), untouched);
    }
}

/// The mixer's limit may be lower than that of a script whose stream came first.
TEST_F(MixerContexts, KeepTheSettingsOfVoicesThatHaveNoSoundForAWhile) {
    ASSERT_EQ(initialise(), 0);
    Voice* voices[4];
    for (Voice*& voice : voices) voice = XAQ_GetAvailableSpatializerInstance();
    XAQ_SetAudioReverbSendLeveldB(voices[3], -20);
    // With two voices the context has no sound at index 3, so the setting of the fourth voice has
    // to be kept elsewhere until the next call brings that sound back.
    ASSERT_EQ(initialise(2, 2 * frames), 0);
    ASSERT_EQ(initialise(), 0);
    float send = 0;
    EXPECT_EQ(qevAudio_GetAudioReverbSendLevel(GetGlobalAudioContext(), 3, &send), 0);
    // −20 dB is a factor of 10^(−20 ÷ 20) = 0.1.
    EXPECT_FLOAT_EQ(send, 0.1f);
}

/// An application may initialise the mixer's context with fewer sounds than it has voices.
TEST_F(MixerContexts, TakeNoSettingsFromSoundsThatAreGone) {
    ASSERT_EQ(initialise(), 0);
    for (int i = 0; i < 4; ++i) ASSERT_TRUE(XAQ_GetAvailableSpatializerInstance());
    const qevAudioSpatializerContextConfiguration single{16, 1, rate, frames};
    // Goes past the layer straight to the engine. The layer still counts four voices as held while
    // the context has a single sound.
    ASSERT_EQ(qevAudio_InitializeContext(GetGlobalAudioContext(), &single), 0);
    // The rebuild collects the settings of held voices, but indices 1 to 3 can't be read now. Such
    // a voice must start with the defaults, here a maximum of 10000, and not with whatever was in
    // memory.
    ASSERT_EQ(initialise(4, 2 * frames), 0);
    float rangeMin, rangeMax;
    EXPECT_EQ(qevAudio_GetAudioSourceRange(GetGlobalAudioContext(), 3, &rangeMin, &rangeMax), 0);
    EXPECT_EQ(rangeMax, 10000);
}

TEST_F(MixerContexts, LoadHRTFsFromFiles) {
    ASSERT_EQ(initialise(), 0);
    const TemporaryFile file;
    // Writes the built-in set to a file, so the test needs no data of its own.
    ASSERT_EQ(QevHQ::writeHRTFDataSet(file.path(), QevHQ::builtInHRTFDataSet(48000), rate), 0);
    int index = 0;
    EXPECT_EQ(XAQ_LoadHRTFDataSet(file.path(), &index), 0);
    EXPECT_EQ(XAQ_SetHRTFDataSetIndex(index), 0);
    const HRTFDataSet& hrtf = GetGlobalAudioContext()->shared.dataSets.dataSet();
    // The loaded set has the same contents as the built-in one, so only the address tells which of
    // them is in use.
    EXPECT_NE(hrtf.hrirs, QevHQ::builtInHRTFDataSet(48000).hrirs);
    static const void* keptForGood; // or the leak checker would complain of the file's image
    keptForGood = hrtf.hrirs;
    EXPECT_TRUE(keptForGood);

    // A file that doesn't exist and a path that is a directory, which on some systems can be
    // opened but not read.
    for (const std::string& unreadable : {std::string("no such file"), testing::TempDir()})
        EXPECT_EQ(XAQ_LoadHRTFDataSet(unreadable.c_str(), &index), qevAudioError_Unknown);
}

TEST_F(Voices, AreLentUntilNoneIsLeft) {
    ASSERT_EQ(initialise(3), 0);
    EXPECT_EQ(initialise(4), 0); // the same rate and length: there are still three voices
    Voice* voices[3];
    for (Voice*& voice : voices) voice = XAQ_GetAvailableSpatializerInstance();
    EXPECT_EQ(XAQ_SpatializerInstanceToIndex(voices[2]), 2);
    EXPECT_EQ(XAQ_IndexToSpatializerInstance(2), voices[2]);
    EXPECT_FALSE(XAQ_IndexToSpatializerInstance(3));
    EXPECT_FALSE(XAQ_GetAvailableSpatializerInstance());

    EXPECT_EQ(XAQ_FreeSpatializerInstance(voices[1]), 0);
    // Freeing a voice twice is no error but must not lower the count twice: of three voices, two
    // are still in use.
    EXPECT_EQ(XAQ_FreeSpatializerInstance(voices[1]), 0); // counts once
    EXPECT_EQ(XAQ_CurrentUsedSpatializerInstanceCount(), 2);
    EXPECT_EQ(XAQ_GetAvailableSpatializerInstance(), voices[1]);

    // A voice is known by its address in the layer's own array, so one from elsewhere is refused,
    // as is a null pointer.
    Voice stranger{};
    EXPECT_EQ(XAQ_SpatializerInstanceToIndex(&stranger), -1);
    EXPECT_EQ(XAQ_FreeSpatializerInstance(&stranger), qevAudioError_InvalidParam);
    EXPECT_EQ(XAQ_FreeSpatializerInstance(nullptr), qevAudioError_InvalidParam);
}

/// Otherwise two effects would play on one voice.
TEST_F(Voices, StayWithTheirHoldersWhenTheContextIsRebuilt) {
    ASSERT_EQ(initialise(4), 0);
    // Reflections are needed here, because without them a voice handed to the drain list would be
    // free at once and there would be no tail to end.
    enableRoom(true);
    Voice* held[4];
    for (Voice*& voice : held) voice = XAQ_GetAvailableSpatializerInstance();
    XAQ_AddSpatializerInstanceToDrainTail(held[1]);
    ASSERT_EQ(initialise(2, 2 * frames), 0);

    // Of the four, the rebuild has ended only the tail, so three are held. The freed voice has
    // index 1, which is below the new limit of 2, and can be lent again.
    EXPECT_EQ(XAQ_CurrentUsedSpatializerInstanceCount(), 3);
    EXPECT_EQ(XAQ_GetAvailableSpatializerInstance(), held[1]); // its tail has ended
    // Indices 2 and 3 are still held but lie beyond the limit, so nothing is left to lend.
    EXPECT_FALSE(XAQ_GetAvailableSpatializerInstance());
    // The last two have no sound any more, but can be given back.
    EXPECT_EQ(XAQ_ResetSpatializerInstance(held[3]), qevAudioError_InvalidParam);
    EXPECT_EQ(XAQ_FreeSpatializerInstance(held[3]), 0);
    // A voice without a sound has nothing to ring out, so it is free at once. With both of the
    // last two given back, two remain in use.
    EXPECT_EQ(XAQ_AddSpatializerInstanceToDrainTail(held[2]), 0);
    EXPECT_EQ(XAQ_CurrentUsedSpatializerInstanceCount(), 2);
}

TEST_F(Voices, AreReportedWhenNobodyRendersThem) {
    ASSERT_EQ(initialise(), 0);
    // The callback captures nothing, so it can reach the list only if that is static. It is
    // emptied before each search.
    static std::vector<Voice*> reported;
    const auto search = [] {
        reported.clear();
        XAQ_DetectUnusedSpatializerInstances([](Voice* voice) {
            reported.push_back(voice);
            return 0;
        });
        return reported;
    };
    Voice* const playing = XAQ_GetAvailableSpatializerInstance();
    Voice* const idle = XAQ_GetAvailableSpatializerInstance();
    XAQ_Spatialize(playing, nullptr, input.data(), left.data(), right.data(), 1, 1);
    EXPECT_THAT(search(), ElementsAre(idle));
    // A search covers the time since the one before. The first voice was rendered before the first
    // search but not since, so now it is reported too.
    EXPECT_THAT(search(), ElementsAre(playing, idle));
}

TEST_F(Voices, RampTheirGain) {
    ASSERT_EQ(initialise(), 0);
    Voice* const voice = XAQ_GetAvailableSpatializerInstance();
    // The reset gives both renderings the same start, so they differ only in gain. Note that the
    // layer's function takes the target gain before the starting gain.
    const auto render = [&](float startGain, float targetGain) {
        XAQ_ResetSpatializerInstance(voice);
        XAQ_SetSoundPositionXYZ(voice, 1, 0, -1);
        unsigned status;
        EXPECT_EQ(XAQ_SpatializeInterleaved(voice, &status, input.data(), stereo.data(), targetGain,
                                            startGain),
                  0);
        EXPECT_EQ(status, qevAudioStatus_Rendered);
        return stereo;
    };
    const std::vector<float> plain = render(1, 1), ramped = render(0, 1);
    for (int i = 0; i < 2 * frames; ++i)
        EXPECT_FLOAT_EQ(ramped[i], plain[i] * float(i / 2) / frames) << i;
    // Two silent blocks would pass the comparison as well.
    EXPECT_GT(std::abs(plain.back()), 0.0f);
}

TEST_F(Voices, AreSilentWhenTheyAreRefused) {
    ASSERT_EQ(initialise(), 0);
    Voice* const voice = XAQ_GetAvailableSpatializerInstance();
    XAQ_FreeSpatializerInstance(voice);
    // The two functions differ when they refuse a voice: the one with separate channels leaves the
    // status alone, while the interleaved one writes 1. Both clear their output, so an effect that
    // ignores the error doesn't play old samples.
    unsigned status = 7;
    EXPECT_EQ(XAQ_Spatialize(voice, &status, input.data(), left.data(), right.data(), 1, 1),
              qevAudioError_InvalidParam);
    EXPECT_EQ(status, 7u);
    EXPECT_THAT(left, Each(0));
    EXPECT_THAT(right, Each(0));
    EXPECT_EQ(XAQ_SpatializeInterleaved(voice, &status, input.data(), stereo.data(), 1, 1),
              qevAudioError_InvalidParam);
    EXPECT_EQ(status, 1u);
    EXPECT_THAT(stereo, Each(0));
}

/// A script may give the context another length while the mixer's effects keep theirs.
TEST_F(Voices, FillBlocksOfAnotherLengthWithSilence) {
    ASSERT_EQ(initialise(4, 4 * frames), 0);
    Voice* const voice = XAQ_GetAvailableSpatializerInstance();
    XAQAmbisonicInstance* const slot = takeSlot(1);
    const EffectBlock block(frames);
    // The room is added to sound that is already in the buffers, so a refusal must leave that
    // sound as it is. The two calls below fill their output themselves and have to clear it
    // instead.
    EXPECT_EQ(block.addRoom(left.data(), right.data()), qevAudioError_InvalidParam);
    EXPECT_THAT(left, Each(9));
    EXPECT_EQ(block.spatialize(voice, input.data(), left.data(), right.data()),
              qevAudioError_InvalidParam);
    EXPECT_THAT(left, Each(0));
    EXPECT_THAT(right, Each(0));
    EXPECT_EQ(block.decode(slot, input.data(), stereo.data()), qevAudioError_InvalidParam);
    EXPECT_THAT(stereo, Each(0));
}

TEST_F(Voices, TakeDistancesInMetres) {
    ASSERT_EQ(initialise(), 0);
    Voice* const voice = XAQ_GetAvailableSpatializerInstance();
    // A scale other than 1 would show in the getters if distances were converted on the way, for
    // instance 20 read back as 10 or 40.
    XAQ_SetUnitScale(0.5f);
    EXPECT_EQ(XAQ_SetAttenuationRange(voice, 2, 20), 0);
    EXPECT_EQ(XAQ_SetSourceRadius(voice, 3), 0);
    qevAudioContext_* const context = GetGlobalAudioContext();
    float rangeMin, rangeMax, radius;
    qevAudio_GetAudioSourceRange(context, 0, &rangeMin, &rangeMax);
    qevAudio_GetAudioSourceRadius(context, 0, &radius);
    EXPECT_THAT((std::vector{rangeMin, rangeMax, radius}), ElementsAre(2, 20, 3));
}

TEST_F(Voices, RememberTheRangeForAllOnlyWhenItWasTaken) {
    const auto ranges = [] {
        float rangeMin, rangeMax;
        qevAudio_GetAudioSourceRange(GetGlobalAudioContext(), 3, &rangeMin, &rangeMax);
        return std::vector{rangeMin, rangeMax};
    };
    // Without a context the range isn't remembered either, so the same call after the
    // initialisation must take effect.
    EXPECT_EQ(XAQ_SetFalloffRange(1, 10), qevAudioError_Unknown);
    ASSERT_EQ(initialise(), 0);
    EXPECT_EQ(XAQ_SetFalloffRange(1, 10), 0);
    EXPECT_THAT(ranges(), ElementsAre(1, 10));
    EXPECT_EQ(XAQ_SetFalloffRange(10, 1), qevAudioError_InvalidParam);
    // The call is repeated because a refused range must not be remembered: the second call would
    // otherwise look like no change and return success.
    EXPECT_EQ(XAQ_SetFalloffRange(10, 1), qevAudioError_InvalidParam);
    ASSERT_EQ(initialise(4, 2 * frames), 0);
    EXPECT_THAT(ranges(), ElementsAre(0, 10000));
    // The rebuild has brought back the default range, so the range set earlier must not be skipped
    // as already in force.
    EXPECT_EQ(XAQ_SetFalloffRange(1, 10), 0);
    EXPECT_THAT(ranges(), ElementsAre(1, 10));
}

TEST_F(Voices, HandTheirFlagsToTheirSounds) {
    ASSERT_EQ(initialise(), 0);
    Voice* const voice = XAQ_GetAvailableSpatializerInstance();
    const auto flags = [&] {
        EXPECT_EQ(XAQ_SetAudioSourceFlags(voice), 0);
        uint32_t flags;
        qevAudio_GetAudioSourceFlags(GetGlobalAudioContext(), 0, &flags);
        return flags;
    };
    XAQ_SetDisableReflectionsOnSound(voice, true);
    XAQ_SetFrequencyHint(voice, 2);
    EXPECT_EQ(XAQ_SetFrequencyHint(voice, 3), 0);
    // 0x100 stands for the disabled reflections and 0x20 comes from the frequency hint. Allowing
    // reflections again removes the first and leaves the second.
    EXPECT_EQ(flags(), 0x120u);
    XAQ_SetDisableReflectionsOnSound(voice, false);
    EXPECT_EQ(flags(), 0x20u);
    XAQ_FreeSpatializerInstance(voice);
    XAQ_SetFrequencyHint(voice, 1); // too late, and not for the next sound
    EXPECT_EQ(XAQ_GetAvailableSpatializerInstance(), voice);
    EXPECT_EQ(flags(), 0u);
}

TEST_F(Tails, RingOutWhileTheRoomReflects) {
    ASSERT_EQ(initialise(), 0);
    Voice* const voice = XAQ_GetAvailableSpatializerInstance();
    // Renders one block and hands the voice to the drain list. The tail gain is changed only after
    // that, directly in the voice.
    const auto release = [&] {
        XAQ_SetSoundPositionXYZ(voice, 1, 0, -1);
        XAQ_Spatialize(voice, nullptr, input.data(), left.data(), right.data(), 1, 1);
        const auto result = XAQ_AddSpatializerInstanceToDrainTail(voice);
        voice->tailGain = 0.5f;
        return result;
    };
    EXPECT_EQ(XAQ_CalculateMaxTailSize(), 0.0f);
    EXPECT_EQ(release(), 0); // without reflections it is free at once
    EXPECT_EQ(XAQ_CurrentUsedSpatializerInstanceCount(), 0);

    enableRoom(true);
    EXPECT_EQ(XAQ_CalculateMaxTailSize(), 0.667f);
    EXPECT_EQ(XAQ_GetAvailableSpatializerInstance(), voice);
    // Here the error code doesn't mean that the voice was refused: it rings on and still counts as
    // used, as the loop below shows.
    EXPECT_EQ(release(), qevAudioError_Unknown);
    std::vector<int> used;
    // Two blocks still add sound. The third finds the tail over, returns an error, frees the voice
    // and leaves the buffer at 1. The missing right channel is allowed throughout.
    for (const int result : {0, 0, 2000}) {
        std::fill(left.begin(), left.end(), 1.0f);
        EXPECT_EQ(XAQ_DrainTail(left.data(), nullptr), result);
        used.push_back(XAQ_CurrentUsedSpatializerInstanceCount());
        // The two matchers have different types, so both are wrapped in one common type for the
        // conditional operator.
        EXPECT_THAT(left, used.back() ? testing::Matcher<std::vector<float>>(Not(Each(1)))
                                      : testing::Matcher<std::vector<float>>(Each(1)));
    }
    EXPECT_THAT(used, ElementsAre(1, 1, 0));
}

TEST_F(Tails, GiveWayToNewSoundsTheOldestFirst) {
    ASSERT_EQ(initialise(3), 0);
    enableRoom(true);
    Voice* voices[3];
    for (Voice*& voice : voices) {
        voice = XAQ_GetAvailableSpatializerInstance();
        XAQ_Spatialize(voice, nullptr, input.data(), left.data(), right.data(), 1, 1);
    }
    // Released in the opposite order of their indices, so that the test tells the oldest tail from
    // the lowest index.
    XAQ_AddSpatializerInstanceToDrainTail(voices[2]);
    XAQ_AddSpatializerInstanceToDrainTail(voices[0]);
    XAQ_DrainTail(left.data(), right.data());
    EXPECT_EQ(voices[0]->state, Voice::Draining);
    EXPECT_EQ(XAQ_GetAvailableSpatializerInstance(), voices[2]);
    EXPECT_EQ(XAQ_GetAvailableSpatializerInstance(), voices[0]);
    EXPECT_FALSE(XAQ_GetAvailableSpatializerInstance());
    // New sounds have taken over both tails, so nothing is left to drain, and the three voices all
    // count as held.
    EXPECT_EQ(XAQ_DrainTail(left.data(), right.data()), qevAudioError_Unknown);
    EXPECT_EQ(XAQ_CurrentUsedSpatializerInstanceCount(), 3);
}

TEST_F(Tails, AllocateNothingInABlock) {
    ASSERT_EQ(initialise(), 0);
    enableRoom(true, true);
    // Counting starts after the context and the room are set up, since those may allocate.
    const AllocationCount count;
    for (int i = 0; i < 50; ++i) {
        const EffectBlock block(frames);
        Voice* const voice = XAQ_GetAvailableSpatializerInstance();
        XAQ_ResetSpatializerInstance(voice);
        // The place changes in each round, so the work that follows a move is counted as well.
        XAQ_SetSoundPositionXYZ(voice, float(i), 0, -1);
        block.spatialize(voice, input.data(), left.data(), right.data());
        XAQ_AddSpatializerInstanceToDrainTail(voice);
        block.addRoom(left.data(), right.data());
    }
    EXPECT_EQ(count.sinceStart(), 0u);
}

} // namespace
