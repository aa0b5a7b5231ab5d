/*
 * Calls the functions that scripts use and checks them against the global audio context that they
 * share with the mixer's effects. A stream takes one of the context's voices, renders interleaved
 * stereo and gives the voice back; when it was the last holder, the context goes too. The order of
 * calls therefore matters: the block length and the number of voices stay as they were first set
 * until the context is deleted or rebuilt. Results are read back through the engine's getters or
 * measured in the rendered sound. The last tests look names up in the module and check the order
 * of arguments with small, exact numbers.
 */
#include "plugin/ScriptEntryPoints.h"

#include "LayerTest.h"
#include "module/GameMixer.h"
#include "plugin/EffectBlock.h"
#include "render/Signals.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;
using Slot = XAQAmbisonicInstance;
using Voice = XAQSpatializerInstance;

class Scripts : public LayerTest {
protected:
    // The limit is a global that outlives the context, so it is put back here, or a later test
    // would find fewer or more than the 512 voices it expects.
    ~Scripts() override { voiceLimit = 512; }
};

TEST_F(Scripts, DecideHowManyVoicesTheEffectsHave) {
    EXPECT_EQ(DYX_Unity_InitializeInternalContext(rate, frames), 0);
    EXPECT_TRUE(XAQ_IndexToSpatializerInstance(511)); // one for each that Unity may play
    // Initialising again with the same rate and length keeps the voices there are, so the new
    // limit counts only once the old context is gone.
    XAQ_DeleteSpatializerContext();

    DYX_SetGlobalVoiceLimit(128);
    EXPECT_EQ(DYX_Unity_InitializeInternalContext(rate, frames), 0);
    EXPECT_TRUE(XAQ_IndexToSpatializerInstance(127));
    EXPECT_FALSE(XAQ_IndexToSpatializerInstance(128));
}

/// The mixer's sounds find as many voices as they were promised, also when a stream came first.
TEST_F(Scripts, LeaveTheMixerAsManyVoicesAsItsLimit) {
    // Limits are held between 64 and 1024: 0 and 16 are raised to 64, 128 stays as it is and 5000
    // is cut to 1024. Indices start at 0, so the last voice is voices - 1.
    for (const auto& [limit, voices] : {std::pair{0, 64}, {16, 64}, {128, 128}, {5000, 1024}}) {
        DYX_SetGlobalVoiceLimit(limit);
        Voice* voice = nullptr;
        DYX_CreateFreeFieldStream(rate, frames, &voice);
        ASSERT_TRUE(voice) << limit;
        EXPECT_TRUE(XAQ_IndexToSpatializerInstance(voices - 1)) << limit;
        EXPECT_FALSE(XAQ_IndexToSpatializerInstance(voices)) << limit;
        // The stream is the only holder, so the context ends with it and the next limit in the
        // table starts from nothing.
        DYX_DestroyFreeFieldStream(voice);
    }
}

TEST_F(Scripts, FindNoProfilerWithoutAContext) {
    // The profiler belongs to the context. Without one, both calls must return an error instead of
    // reaching through a null pointer.
    EXPECT_EQ(XAQ_SetProfilerEnabled(true), qevAudioError_Unknown);
    EXPECT_EQ(XAQ_SetProfilerPort(2121), qevAudioError_Unknown);
    ASSERT_EQ(initialise(), 0);
    EXPECT_EQ(XAQ_SetProfilerPort(2121), 0);
}

TEST_F(Scripts, PlaySoundsOfTheirOwn) {
    Voice* voice = nullptr;
    DYX_CreateFreeFieldStream(rate, frames, &voice);
    ASSERT_TRUE(voice);
    const auto process = [&] {
        return DYX_ProcessFreeFieldStreamInterleaved(voice, input.data(), stereo.data(), 1, 0, 0);
    };
    // The error says only that the room adds nothing. The direct sound is still written, as the
    // next check shows, so a caller must not take this result for silence.
    EXPECT_EQ(process(), qevAudioError_ReverbDisabled);
    EXPECT_NE(stereo.back(), 0);
    DYX_SetReflectionsEnabled(1, 0);
    EXPECT_EQ(process(), 0);

    // Blocks of a length that the context doesn't have would end in somebody else's memory.
    Voice* refused = voice;
    // The pointer starts as a valid voice, so the null found afterwards must have been written by
    // the refused call. A caller that ignores the refusal then holds no voice of another stream.
    DYX_CreateFreeFieldStream(rate, 16, &refused);
    EXPECT_FALSE(refused);

    DYX_DestroyFreeFieldStream(voice);
    // No other voice is held, so destroying the stream has deleted the context as well. The stale
    // pointer is passed once more on purpose, and the call must notice this and clear the output.
    EXPECT_FALSE(GetGlobalAudioContext());
    EXPECT_EQ(process(), qevAudioError_InvalidParam);
    EXPECT_THAT(stereo, Each(0)); // or the last block would sound again and again
}

/// Their buffers are as long as blocks were when they took the voice and the slot.
TEST_F(Scripts, AreRefusedOnceBlocksAreTooLongForTheirBuffers) {
    ASSERT_EQ(initialise(), 0);
    enableRoom(true, true);
    Voice* const voice = XAQ_GetAvailableSpatializerInstance();
    // One voice stays held and one is given back before the context changes. Both still have
    // buffers of the old length, so both have to be refused.
    Voice* const freed = XAQ_GetAvailableSpatializerInstance();
    Slot* const slot = takeSlot(1);
    XAQ_FreeSpatializerInstance(freed);
    ASSERT_EQ(initialise(4, 2 * frames), 0);

    // Room for the largest input below: four channels of first-order ambisonics in blocks of 2 *
    // frames.
    const std::vector<float> sound(8 * frames, 0.5f);
    std::vector<float> unused(2 * frames), block(4 * frames);
    // Checks that a refused call clears no more than the old length and leaves the rest alone. The
    // 9s mark untouched samples and are filled in again for the next call. With one channel that
    // is frames samples, with interleaved stereo 2 * frames.
    const auto expectRefusal = [&](qevAudioResult result, int written) {
        EXPECT_EQ(result, qevAudioError_InvalidParam);
        EXPECT_THAT(std::span(block).first(written), Each(0));
        EXPECT_THAT(std::span(block).subspan(written), Each(9));
        std::ranges::fill(block, 9.0f);
    };
    std::ranges::fill(block, 9.0f);
    for (Voice* const held : {voice, freed}) {
        expectRefusal(
            XAQ_Spatialize(held, nullptr, sound.data(), block.data(), unused.data(), 1, 1), frames);
        expectRefusal(XAQ_SpatializeInterleaved(held, nullptr, sound.data(), block.data(), 1, 1),
                      2 * frames);
        expectRefusal(
            DYX_ProcessFreeFieldStreamInterleaved(held, sound.data(), block.data(), 1, 0, 0),
            2 * frames);
    }
    expectRefusal(XAQ_SpatializeAmbisonicInterleaved(slot, sound.data(), block.data()), 2 * frames);
    expectRefusal(DYX_ProcessAmbisonicStreamInterleaved(slot, sound.data(), block.data(), 0, 4),
                  2 * frames);

    // The mixer's effects say how long their blocks are.
    const EffectBlock ofTheMixer(2 * frames);
    // The same voice and slot are accepted when the length is stated, so the refusals above were
    // due to the length and not to the handles.
    EXPECT_EQ(ofTheMixer.spatialize(voice, sound.data(), block.data(), unused.data()), 0);
    EXPECT_EQ(ofTheMixer.decode(slot, sound.data(), block.data()), 0);
}

TEST_F(Scripts, KeepTheLayersBuffersWhereTheyAre) {
    // Reads the addresses of both scratch buffers. They are compared after blocks grow from 32
    // samples to the longest length and after the context is deleted, because a pointer that a
    // caller has kept must stay valid through both.
    const auto buffers = [] {
        std::array<float*, 2> buffers{};
        XAQ_GetAmbisonicScratchBuffers(&buffers[0], &buffers[1]);
        return buffers;
    };
    ASSERT_EQ(initialise(1, 32), 0);
    const auto first = buffers();
    ASSERT_EQ(initialise(1, rate), 0); // a second, the longest block there is
    EXPECT_EQ(buffers(), first);
    XAQ_DeleteSpatializerContext();
    ASSERT_EQ(initialise(1, 32), 0);
    EXPECT_EQ(buffers(), first);
}

/// At x metres beyond the minimum of a range of 100 m, the gain is 1 ÷ √(1 + 16x²). The sound is 7
/// m away. Levels are compared with the first, so only rounding is left.
TEST_F(Scripts, PlaceTheirSoundsAndLetThemFade) {
    Voice* voice = nullptr;
    DYX_CreateFreeFieldStream(rate, frames, &voice);
    // Renders one block from (2, 3, -6), which is √(4 + 9 + 36) = 7 m away, and returns its level.
    // The reset keeps one measurement from running into the next. The root turns energy into
    // amplitude, which is what the gain scales.
    const auto heard = [&](int inverseSquare, float rangeMin) {
        XAQ_ResetSpatializerInstance(voice);
        EXPECT_EQ(DYX_SetFreeFieldAttenuationRange(voice, inverseSquare, rangeMin, rangeMin + 100),
                  0);
        DYX_ProcessFreeFieldStreamInterleaved(voice, input.data(), stereo.data(), 2, 3, -6);
        return std::sqrt(signals::energy(stereo));
    };
    const double full = heard(1, 8);
    // With a minimum of 8 m the sound lies inside it and keeps its full level. With 6 m it is 1 m
    // beyond, so the gain is 1 ÷ √(1 + 16) ≈ 0.243. Without the inverse square law the same
    // distance changes nothing.
    EXPECT_NEAR(heard(1, 6) / full, 1 / std::sqrt(17), 1e-5);
    EXPECT_NEAR(heard(0, 6) / full, 1, 1e-5);

    float place[3]{};
    qevAudio_GetAudioSourcePos(GetGlobalAudioContext(), 0, place, place + 1, place + 2);
    EXPECT_THAT(place, ElementsAre(2, 3, -6));
}

TEST_F(Scripts, LeaveNothingOfASoundToTheNext) {
    ASSERT_EQ(initialise(), 0);
    // This voice takes index 0, so the streams below get index 1, and destroying them doesn't
    // delete the context. Otherwise a new context would hide whatever a voice had left behind.
    XAQ_GetAvailableSpatializerInstance(); // its holder keeps the context
    const auto heard = [&] {
        Voice* voice = nullptr;
        DYX_CreateFreeFieldStream(rate, frames, &voice);
        DYX_ProcessFreeFieldStreamInterleaved(voice, input.data(), stereo.data(), 0, 0, -8);
        // The range and the send level are set after the block was rendered, so they can't change
        // this sound, only one that wrongly inherits them.
        EXPECT_EQ(DYX_SetFreeFieldAttenuationRange(voice, 1, 1, 5), 0);
        EXPECT_EQ(XAQ_SetAudioReverbSendLeveldB(voice, -20), 0);
        DYX_DestroyFreeFieldStream(voice);
        return signals::energy(stereo);
    };
    const double first = heard();
    EXPECT_GT(first, 0);
    EXPECT_EQ(heard(), first); // not silent beyond those 5 m

    qevAudioContext_* const context = GetGlobalAudioContext();
    // The 9s are no default of a sound, so they would show if a getter had written nothing.
    float rangeMin = 9, rangeMax = 9, send = 9;
    qevAudio_GetAudioSourceRange(context, 1, &rangeMin, &rangeMax);
    qevAudio_GetAudioReverbSendLevel(context, 1, &send);
    EXPECT_THAT((std::vector{rangeMin, rangeMax, send}), ElementsAre(0, 10000, 1));
}

/// The walls at the sides reflect a click after 874 samples, or up to 12 more with jitter. The last
/// reflection has passed before the fifth block, and late reverberation begins in the third.
TEST_F(Scripts, ChooseWhatTheRoomAddsToTheirSounds) {
    // The first two numbers switch the room's early reflections and its reverberation for
    // everyone, the third admits this sound to them. In the last case both are on, yet nothing may
    // be heard because the sound itself is kept out.
    const struct {
        int early, reverb, ofTheSound;
        bool heardEarly, heardLate;
    } cases[] = {{1, 0, 1, true, false}, {0, 1, 1, false, true}, {1, 1, 0, false, false}};
    constexpr int length = 1024;
    for (const auto& [early, reverb, ofTheSound, heardEarly, heardLate] : cases) {
        SCOPED_TRACE(testing::Message() << early << ", " << reverb << ", " << ofTheSound);
        Voice* voice = nullptr;
        DYX_CreateFreeFieldStream(rate, length, &voice);
        EXPECT_EQ(DYX_SetReflectionsEnabled(early, reverb), 0);
        EXPECT_EQ(DYX_SetFreeFieldReflectionsEnabled(voice, ofTheSound), 0);
        std::vector<float> ears(2 * length);
        const auto endsInSound = [&](const std::vector<float>& block) {
            DYX_ProcessFreeFieldStreamInterleaved(voice, block.data(), ears.data(), 0, 0, -2);
            // In its second half, when the direct sound is over but for the transforms' rounding.
            return !(signals::energy(std::span(ears).last(length)) < 1e-9);
        };
        // The reflections arrive at samples 874 to 886, which lie in the second half of this block
        // of 1024.
        EXPECT_EQ(endsInSound(signals::impulse(length)), heardEarly);
        const std::vector<float> silence(length);
        // The click was the first block and these are the second to the fourth, so the check below
        // hears the fifth, where only late reverberation is left.
        for (int block = 0; block < 3; ++block) endsInSound(silence); // the last reflections pass
        EXPECT_EQ(endsInSound(silence), heardLate);
        DYX_DestroyFreeFieldStream(voice);
    }
}

/// The room must move on once in a block, whoever plays it. Only rounding differs.
TEST_F(Scripts, HearTheRoomRingAsLongWithSeveralStreams) {
    constexpr int length = 1024;
    // Plays a click in a reverberant room and returns the energy of its late part. The room is
    // added either by the streams themselves or, with a bus, by an effect block after them. With a
    // bus the room is described before the first stream exists, without one afterwards.
    const auto energyAfterAQuarterSecond = [&](bool hasBus, int count) {
        const float size[] = {8, 3, 5}, walls[] = {0.9f, 0.9f, 0.9f, 0.9f, 0.9f, 0.9f};
        reflectionSystemEnabled = hasBus;
        if (hasBus) DYX_SetRoomModelling(0, 1, size, walls);
        std::vector<Voice*> streams(count);
        for (Voice*& voice : streams) DYX_CreateFreeFieldStream(rate, length, &voice);
        if (!hasBus) DYX_SetRoomModelling(0, 1, size, walls);

        std::vector<float> sound = signals::impulse(length), left(length), right(length);
        double energy = 0;
        for (int block = 0; block < 24; ++block) {
            std::vector<float> heard(2 * length), ears(2 * length);
            for (Voice* const voice : streams) {
                DYX_ProcessFreeFieldStreamInterleaved(voice, sound.data(), ears.data(), 0, 0, -2);
                std::ranges::transform(heard, ears, heard.begin(), std::plus());
                // Only the first stream plays the click, and only in the first block. The others
                // add silence, so the room gets the same sound however many streams there are.
                sound.assign(length, 0.0f);
            }
            if (hasBus) {
                std::ranges::fill(left, 0.0f);
                std::ranges::fill(right, 0.0f);
                EffectBlock(length).addRoom(left.data(), right.data());
                XAQ_LRToInterleaved(left.data(), right.data(), heard.data(), 2);
            }
            // Skips the first 12 blocks, which are 12 · 1024 = 12288 samples, so that the tail
            // alone is measured.
            if (block >= 12) energy += signals::energy(heard);
        }
        for (Voice* const voice : streams) DYX_DestroyFreeFieldStream(voice);
        XAQ_DeleteSpatializerContext();
        return energy;
    };
    const double alone = energyAfterAQuarterSecond(false, 1);
    EXPECT_GT(alone, 0);
    // If each stream moved the room on, two streams would let the tail decay twice as fast and the
    // ratio would fall well below 1.
    EXPECT_NEAR(energyAfterAQuarterSecond(false, 2) / alone, 1, 1e-3);
    EXPECT_NEAR(energyAfterAQuarterSecond(true, 1) / alone, 1, 1e-3);
    EXPECT_NEAR(energyAfterAQuarterSecond(true, 2) / alone, 1, 1e-3);
}

TEST_F(Scripts, GiveLevelsInDecibelsAndPlacesByAngles) {
    ASSERT_EQ(initialise(), 0);
    Voice* const voice = XAQ_GetAvailableSpatializerInstance();
    // Levels become factors of 10^(dB ÷ 20): -20 dB gives 0.1 and 20 dB gives 10, so a wet level
    // above 1 is not cut off.
    EXPECT_EQ(XAQ_SetAudioReverbSendLeveldB(voice, -20), 0);
    EXPECT_EQ(XAQ_SetSharedReverbWetLeveldB(20), 0);
    // 30° to the right and 60° up.
    constexpr float pi = std::numbers::pi_v<float>, root3 = std::numbers::sqrt3_v<float>;
    // The order is distance, azimuth, elevation, in radians. With −z ahead this gives x = 4 · cos
    // 60° · sin 30° = 1, y = 4 · sin 60° = 2√3 and z = −4 · cos 60° · cos 30° = −√3.
    EXPECT_EQ(XAQ_SetSoundPositionDAE(voice, 4, pi / 6, pi / 3), 0);

    qevAudioContext_* const context = GetGlobalAudioContext();
    float send = 0, wet = 0, place[3]{};
    qevAudio_GetAudioReverbSendLevel(context, 0, &send);
    qevAudio_GetSharedReverbWetLevel(context, &wet);
    qevAudio_GetAudioSourcePos(context, 0, place, place + 1, place + 2);
    EXPECT_FLOAT_EQ(send, 0.1f);
    EXPECT_FLOAT_EQ(wet, 10);
    EXPECT_THAT(place, Pointwise(FloatNear(1e-5f), {1.0f, 2 * root3, -root3}));
}

TEST_F(Scripts, CastTheRoomsRaysAndReadTheirHits) {
    ASSERT_EQ(initialise(), 0);
    EXPECT_EQ(
        DYX_AssignRayCastCallback([](qevAudioVector3f_, qevAudioVector3f_, qevAudioVector3f_* point,
                                     qevAudioVector3f_* normal, float*, void*) {
            *point = {1, 2, 3};
            *normal = {0, -1, 0};
        }),
        0);
    XAQ_SetReflectionModel(qevAudioReflectionModel_DynamicBox);
    // The rays are cast in this update and not when the hits are read, so it must run after the
    // callback and the model are set.
    qevAudio_UpdateRoomModelInternalNonRealtime(GetGlobalAudioContext(), 0.05f);
    // The function takes the addresses of array pointers, so each array needs a pointer variable
    // of its own, even for a single hit.
    qevAudioVector3f_ point{}, normal{}, *points = &point, *normals = &normal;
    EXPECT_EQ(DYX_GetRaycastHits(&points, &normals, 1), 0);
    EXPECT_THAT(point, testing::FieldsAre(1, 2, 3));
    EXPECT_THAT(normal, testing::FieldsAre(0, -1, 0));
}

TEST_F(Scripts, DescribeTheRoomAndReadItBack) {
    ASSERT_EQ(initialise(), 0);
    // Six different reflectances, so that a swapped pair shows when they are read back.
    const float size[] = {6, 3, 4}, walls[] = {0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f};
    DYX_SetRoomModelling(1, 0, size, walls);
    float extents[3], reflectances[6];
    float *extentsHandle = extents, *reflectancesHandle = reflectances;
    qevAudioVector3f_ centre;
    EXPECT_EQ(DYX_GetRoomDimensions(&extentsHandle, &reflectancesHandle, &centre), 0);
    EXPECT_THAT(extents, ElementsAre(6, 3, 4));
    // The first two and the last two change places on the way, while the middle pair keeps its
    // order.
    EXPECT_THAT(reflectances, ElementsAre(0.2f, 0.1f, 0.3f, 0.4f, 0.6f, 0.5f)); // the right first

    bool early = true, reverb = true;
    float x = 0, y = 0, z = 0;
    BRYK_GetGlobalRoomReflectionValues(&early, &reverb, &x, &y, &z);
    EXPECT_THAT((std::vector{early, reverb}), ElementsAre(false, true)); // no effect plays the room
    // The room was set with early reflections on and reverberation off. Only with this flag does
    // the reading agree with that.
    reflectionSystemEnabled = true;
    BRYK_GetGlobalRoomReflectionValues(&early, &reverb, &x, &y, &z);
    EXPECT_THAT((std::vector{early, reverb}), ElementsAre(true, false));
    EXPECT_THAT((std::vector{x, y, z}), ElementsAre(6, 3, 4));
}

/// Scripts know nothing but names. Some are second names of the layer's functions.
TEST(ScriptNames, AreThoseOfTheModule) {
    const Module module;
    // The lookup returns a reference, so equal addresses prove that both names stand for one
    // function. The type char is arbitrary, as nothing is read through it.
    EXPECT_EQ(&module.find<char>("DYX_SetHeadSize"), &module.find<char>("XAQ_SetHeadSize"));
    for (const char* name :
         {"BRYK_SetListenerVectors", "BRYK_InitAmbisonics", "DYX_CreateFreeFieldStream",
          "DYX_Unity_SetReflectionModel", "XAQ_FillWithNoise", "qevAudio_GetPluginContext",
          "GetGlobalAudioContext", "voiceLimit", "globalScale", "reflectionSystemEnabled"})
        EXPECT_NO_THROW(module.find<char>(name));
    // A static member of a class, looked up by its mangled C++ name. Renaming the class or the
    // member would change that name.
    EXPECT_EQ(module.find<const int>("_ZN20XAQAmbisonicInstance14HalvetAmbiModeE"), -1);
}

/// These take their arguments in another order than the engine's functions do. The direction is 6/7
/// ahead, −2/7 to the left and 3/7 up; all results are exact but for rounding.
TEST(ScriptNames, TakeADirectionBeforeTheirCounts) {
    const Module module;
    constexpr float x = 2 / 7.0f, y = 3 / 7.0f, z = -6 / 7.0f;
    const auto rounded = FloatNear(1e-5f);

    // Multiples of 7 cancel the sevenths of the direction. For the first sample, the channels W,
    // Y, Z, X are 7, −7x = −2, 7y = 3 and −7z = 6; the second sample doubles them.
    const float sound[] = {7, 14};
    float field[8]{};
    EXPECT_EQ(module.find<decltype(XAQ_MonoToAmbisonic)>("DYX_MonoToAmbisonic")(sound, x, y, z, 1,
                                                                                field, 2),
              0);
    EXPECT_THAT(field, Pointwise(rounded, {7, -2, 3, 6, 14, -4, 6, 12})); // ambiX

    void* analyzer = nullptr;
    ASSERT_EQ(FROM(module, XAQ_CreateSpectrumAnalyzer)(4, 32, 0, &analyzer), 0);
    float coefficients[4]{};
    EXPECT_EQ(module.find<decltype(XAQ_SpectrumAnalyzerCalculateAmbisonicCoefficients)>(
                  "DYX_SpectrumAnalyzerCalculateAmbisonicCoefficients")(analyzer, x, y, z, 1,
                                                                        coefficients),
              0);
    EXPECT_THAT(coefficients, Pointwise(rounded, {1.0f, -x, y, -z}));
    FROM(module, XAQ_DestroySpectrumAnalyzer)(analyzer);

    // Each recording has one sample of its own. The head is turned by 30° and by 210°.
    auto& blend = module.find<decltype(XAQ_ProcessQuadBinaural)>("DYX_ProcessQuadBinaural");
    // Each recording has its 3 at another place in the output, so every output value shows the
    // weight of one recording.
    const float turned[4][4] = {{3, 0, 0, 0}, {0, 3, 0, 0}, {0, 0, 3, 0}, {0, 0, 0, 3}};
    float stereo[4]{};
    // The direction (1, 5, −√3) is 30° to the right, and its height is ignored. That is a third of
    // the way from the first recording to the second, so their weights are 2/3 and 1/3 and the 3s
    // become 2 and 1.
    EXPECT_EQ(blend(turned[0], turned[1], turned[2], turned[3], 1, 5, -std::sqrt(3.0f), 2, stereo),
              0);
    EXPECT_THAT(stereo, Pointwise(rounded, {2, 1, 0, 0}));
    // The opposite direction, 210°, lies a third of the way from the third recording to the
    // fourth.
    EXPECT_EQ(blend(turned[0], turned[1], turned[2], turned[3], -1, 5, std::sqrt(3.0f), 2, stereo),
              0);
    EXPECT_THAT(stereo, Pointwise(rounded, {0, 0, 2, 1}));
}

} // namespace
