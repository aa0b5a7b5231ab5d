#include <cmath>
#include <numeric>

#include "SoundWorld.h"
#include "platform/AllocationCount.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;

std::vector<float> noise(int count) {
    QXS_RNGContext random;
    qevAudioShared_RandSeed(&random, 1);
    std::vector<float> samples(count);
    for (float& sample : samples) sample = qevAudioShared_Randf(&random) - 0.5f;
    return samples;
}

float energy(const std::vector<float>& samples) {
    return std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0f);
}

TEST(Sounds, KeepTheirRangesWhenTheUnitChanges) {
    SoundWorld world;
    qevAudio_SetAudioSourceRange(world.context, 0, 1, 10);
    qevAudio_SetAudioSourceRadius(world.context, 0, 2);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(qevAudio_SetUnitScale(world.context, 0.01f), 0);
    float rangeMin, rangeMax, radius;
    qevAudio_GetAudioSourceRange(world.context, 0, &rangeMin, &rangeMax);
    qevAudio_GetAudioSourceRadius(world.context, 0, &radius);
    EXPECT_THAT((std::vector{rangeMin, rangeMax, radius}), ElementsAre(1, 10, 2));

    qevAudio_SetAudioSourceRange(world.context, 0, 100, 1000); // centimetres
    qevAudio_GetAudioSourceRange(world.context, 0, &rangeMin, &rangeMax);
    EXPECT_THAT((std::vector{rangeMin, rangeMax}),
                ElementsAre(FloatNear(1, 1e-6f), FloatNear(10, 1e-5f)));
}

TEST(Sounds, AreHeardFromWhereTheyAreAsTheListenerSeesThem) {
    SoundWorld world(512);
    const std::vector<float> input = noise(512);
    const auto leftOverRight = [&](float x, float y, float z) {
        qevAudio_SetAudioSourcePos(world.context, 0, x, y, z);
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

TEST(Sounds, RingOutWithoutInput) {
    SoundWorld world(64);
    const std::vector<float> input = noise(64);
    EXPECT_EQ(world.render(0, nullptr), qevAudioStatus_Silent); // has never sounded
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
    for (int block = 0; block < 26; ++block) status.push_back(world.mixIn());
    std::vector<uint32_t> expected(24, qevAudioStatus_Rendered);
    expected.push_back(qevAudioStatus_Rendered | qevAudioStatus_Silent);
    expected.push_back(qevAudioStatus_Silent);
    EXPECT_EQ(status, expected);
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
    input[7] = 0;
    for (int block = 0; block < 8; ++block) {
        world.render(0, input.data());
        world.mixIn();
    }
    EXPECT_TRUE(std::isfinite(energy(world.left)) && energy(world.left) > 0);
}

/// When sounds are rendered again before anybody has asked for the room's answer, its reflections
/// may not pile up.
TEST(Sounds, DropWhatTheRoomAnsweredToAFrameThatNobodyTook) {
    const std::vector<float> input = noise(1024);
    const auto reflectionsAfter = [&](int frames) {
        SoundWorld world;
        world.enable(qevAudioEnable_EarlyReflections);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -1);
        for (int frame = 0; frame < frames; ++frame) world.render(0, input.data());
        std::fill(world.left.begin(), world.left.end(), 0.0f);
        world.mixIn();
        return energy(world.left);
    };
    EXPECT_NEAR(reflectionsAfter(9) / reflectionsAfter(3), 1, 0.1f);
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
            qevAudio_SetAudioSourcePos(world.context, 0, float(block) - 50, 0, -1);
            world.render(0, input.data());
            world.render(1, block % 10 ? nullptr : input.data());
            world.mixIn(field.data());
        }
        EXPECT_EQ(count.sinceStart(), 0u) << "network: " << network;
    }
}

TEST(Sounds, StartAnewWhenTheContextIsInitialisedAgain) {
    SoundWorld world;
    qevAudio_SetAudioSourceRange(world.context, 0, 1, 2);
    const qevAudioSpatializerContextConfiguration smaller{16, 1, 44100, 256};
    ASSERT_EQ(qevAudio_InitializeContext(world.context, &smaller), qevAudioSuccess);
    float rangeMin, rangeMax;
    EXPECT_EQ(qevAudio_GetAudioSourceRange(world.context, 1, &rangeMin, &rangeMax),
              qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_GetAudioSourceRange(world.context, 0, &rangeMin, &rangeMax), 0);
    EXPECT_EQ(rangeMax, 250);
}

/// A mode that nobody knows may not repeat the last block.
TEST(Sounds, WriteNothingOfAFieldInAnUnknownMode) {
    SoundWorld world(64);
    qevAudioAmbisonicStream* stream;
    ASSERT_EQ(qevAudio_CreateAmbisonicStream(world.context, SoundWorld::rate, 64, 1, 1, &stream),
              qevAudioSuccess);
    const std::vector<float> field = noise(4 * 64);
    std::vector<float> stereo(2 * 64);
    const auto process = [&] {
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
