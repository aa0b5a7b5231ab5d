#include "plugin/ScriptEntryPoints.h"

#include "LayerTest.h"
#include "module/GameMixer.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using Voice = XAQSpatializerInstance;

class Scripts : public LayerTest {
protected:
    ~Scripts() override { voiceLimit = 0; }
};

TEST_F(Scripts, DecideHowManyVoicesTheEffectsHave) {
    EXPECT_EQ(DYX_Unity_InitializeInternalContext(rate, frames), qevAudioError_InvalidParam);
    DYX_SetGlobalVoiceLimit(128);
    EXPECT_EQ(DYX_Unity_InitializeInternalContext(rate, frames), 0);
    EXPECT_TRUE(XAQ_IndexToSpatializerInstance(127));
    EXPECT_FALSE(XAQ_IndexToSpatializerInstance(128));
}

TEST_F(Scripts, FindNoProfilerWithoutAContext) {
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
    EXPECT_EQ(process(), qevAudioError_ReverbDisabled);
    EXPECT_NE(stereo.back(), 0);
    DYX_SetReflectionsEnabled(1, 0);
    EXPECT_EQ(process(), 0);

    // Blocks of a length that the context doesn't have would end in somebody else's memory.
    Voice* refused = voice;
    DYX_CreateFreeFieldStream(rate, 16, &refused);
    EXPECT_FALSE(refused);

    DYX_DestroyFreeFieldStream(voice);
    EXPECT_FALSE(GetGlobalAudioContext());
    EXPECT_EQ(process(), qevAudioError_NotInitialized);
    EXPECT_THAT(stereo, Each(0)); // or the last block would sound again and again
}

TEST_F(Scripts, DescribeTheRoomAndReadItBack) {
    ASSERT_EQ(initialise(), 0);
    const float size[] = {6, 3, 4}, walls[] = {0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f};
    DYX_SetRoomModelling(1, 0, size, walls);
    float extents[3], reflectances[6];
    float *extentsHandle = extents, *reflectancesHandle = reflectances;
    qevAudioVector3f_ centre;
    EXPECT_EQ(DYX_GetRoomDimensions(&extentsHandle, &reflectancesHandle, &centre), 0);
    EXPECT_THAT(extents, ElementsAre(6, 3, 4));
    EXPECT_THAT(reflectances, ElementsAre(0.2f, 0.1f, 0.3f, 0.4f, 0.6f, 0.5f)); // the right first

    bool early = true, reverb = true;
    float x = 0, y = 0, z = 0;
    BRYK_GetGlobalRoomReflectionValues(&early, &reverb, &x, &y, &z);
    EXPECT_THAT((std::vector{early, reverb}), ElementsAre(false, true)); // no effect plays the room
    reflectionSystemEnabled = true;
    BRYK_GetGlobalRoomReflectionValues(&early, &reverb, &x, &y, &z);
    EXPECT_THAT((std::vector{early, reverb}), ElementsAre(true, false));
    EXPECT_THAT((std::vector{x, y, z}), ElementsAre(6, 3, 4));
}

/// Scripts know nothing but names. Some are second names of the layer's functions.
TEST(ScriptNames, AreThoseOfTheModule) {
    const Module module;
    EXPECT_EQ(&module.find<char>("DYX_SetHeadSize"), &module.find<char>("XAQ_SetHeadSize"));
    for (const char* name :
         {"BRYK_SetListenerVectors", "BRYK_InitAmbisonics", "DYX_CreateFreeFieldStream",
          "DYX_Unity_SetReflectionModel", "XAQ_FillWithNoise", "qevAudio_GetPluginContext",
          "GetGlobalAudioContext", "voiceLimit", "globalScale", "reflectionSystemEnabled"})
        EXPECT_NO_THROW(module.find<char>(name));
    EXPECT_EQ(module.find<const int>("_ZN20XAQAmbisonicInstance14HalvetAmbiModeE"), -1);
}

} // namespace
