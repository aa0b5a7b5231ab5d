/*
 * Checks the settings of a context through the exported functions: what they clamp, what they
 * refuse, and that a refusal leaves the old value or the caller's output alone. Two further tests
 * cover memory, one with a counting allocator and one with an allocator that fails. Most tests
 * make their own World, so a setting doesn't leak into the next test, but the allocator is global
 * and has to be put back.
 */
#include <limits>

#include "api/World.h"
#include "engine/AudioContext.h"
#include "platform/CountingAllocator.h"

namespace {

using testing::ElementsAre;
using testing::FloatNear;

constexpr float notANumber = std::numeric_limits<float>::quiet_NaN();
constexpr float infinity = std::numeric_limits<float>::infinity();

TEST(Contexts, KeepPropertiesWithinTheirLimits) {
    World world;
    // One step on a property: the value before, the value to set, and the value read afterwards. A
    // refused step reads its initial value again.
    struct Case {
        qevAudioContextProperty property;
        float initial, set, read;
        qevAudioResult result = qevAudioSuccess;
    };
    constexpr qevAudioResult refused = qevAudioError_InvalidParam;
    constexpr float epsilon = 1.1920929e-7f;
    // The cases share one context and run in order: the second for the time budget starts from the
    // epsilon that the first left. Counts lose their fraction, so 2.9 becomes 2. Infinity stops at
    // the largest 64-bit integer, which as a float is 2^64, while 1e19 lies below that and stays.
    // NaN is refused because it can't be clamped. Band count and orders are fixed once the context
    // exists, even for values that a configuration may ask for.
    for (const Case& c : {
             Case{qevAudioContextProperty_QualityScale, 1, -1, epsilon},
             Case{qevAudioContextProperty_ThreadCount, 1, 0.5f, 1},
             Case{qevAudioContextProperty_TimeBudgetFraction, 1, 0, epsilon},
             Case{qevAudioContextProperty_TimeBudgetFraction, epsilon, 5, 1},
             Case{qevAudioContextProperty_FrequencyBandCount, 4, 8, 4, refused},
             Case{qevAudioContextProperty_DirectSHOrder, 3, 1, 3, refused},
             Case{qevAudioContextProperty_ReverbSHOrder, 1, 2, 1, refused},
             Case{qevAudioContextProperty_GainScale, 1, -2, 0},
             Case{qevAudioContextProperty_DirectRayCount, 500, 2.9f, 2},
             Case{qevAudioContextProperty_ListenerRayCount, 500, -3, 1},
             Case{qevAudioContextProperty_ListenerMaxPathSegments, 200, 1e19f, 1e19f},
             Case{qevAudioContextProperty_SourceRayCount, 100, infinity, 0x1p64f},
             Case{qevAudioContextProperty_SourceMaxPathSegments, 10, notANumber, 10, refused},
             Case{qevAudioContextProperty_SyncTimeBudget, 0.0005f, -1, 0},
             Case{qevAudioContextProperty_UpdateInterval, 0.05f, notANumber, 0.05f, refused},
         }) {
        float value = 0;
        EXPECT_EQ(qevAudio_ContextGetPropertyf(world.context, c.property, &value), 0);
        EXPECT_EQ(value, c.initial) << c.property;
        EXPECT_EQ(qevAudio_ContextSetPropertyf(world.context, c.property, c.set), c.result);
        qevAudio_ContextGetPropertyf(world.context, c.property, &value);
        EXPECT_EQ(value, c.read) << c.property;
    }
    // An unknown property must leave the output untouched, which the 7 shows.
    float value = 7;
    EXPECT_EQ(qevAudio_ContextSetPropertyf(world.context, 14, 1), refused);
    EXPECT_EQ(qevAudio_ContextGetPropertyf(world.context, 14, &value), refused);
    EXPECT_EQ(value, 7);
}

TEST(Contexts, RoundTheConfigurationToWhatTheEngineSupports) {
    struct Case {
        uint64_t bands, order;
        float supportedBands, supportedOrder;
    };
    // Bands round up to a multiple of four and stop at 12, so 5 gives 8 and 13 gives 12. The order
    // stops at 5.
    for (const Case& c : {Case{0, 0, 4, 0}, {5, 5, 8, 5}, {13, 9, 12, 5}}) {
        qevAudioContextConfiguration configuration;
        qevAudio_InitializeContextConfiguration(&configuration);
        configuration.frequencyBandCount = c.bands;
        configuration.directSHOrder = c.order;
        World world(&configuration);
        float value;
        qevAudio_ContextGetPropertyf(world.context, qevAudioContextProperty_FrequencyBandCount,
                                     &value);
        EXPECT_EQ(value, c.supportedBands);
        qevAudio_ContextGetPropertyf(world.context, qevAudioContextProperty_DirectSHOrder, &value);
        EXPECT_EQ(value, c.supportedOrder);
    }
}

TEST(Contexts, RefuseSampleRatesThatNoDeviceHas) {
    qevAudioContextConfiguration configuration;
    qevAudio_InitializeContextConfiguration(&configuration);
    configuration.sampleRate = 768000;
    World world(&configuration);
    EXPECT_EQ(qevAudio_SetSampleRate(world.context, 768000), qevAudioSuccess);
    for (const uint32_t rate : {768001u, uint32_t(-1)})
        EXPECT_EQ(qevAudio_SetSampleRate(world.context, rate), qevAudioError_InvalidParam);

    // The field has 64 bits. Cut to 32, the second rate would become an ordinary 48000, so the
    // check must come before any narrowing.
    for (const uint64_t rate : {uint64_t(768001), (uint64_t(1) << 32) + 48000}) {
        configuration.sampleRate = rate;
        qevAudioPropagationContext context = nullptr;
        EXPECT_EQ(qevAudio_CreateContext2(&context, &configuration), qevAudioError_InvalidParam);
        EXPECT_EQ(context, nullptr);
    }
}

TEST(Contexts, GiveTheirBandsOnlyIfAllFit) {
    World world;
    // The sevens show that a short array isn't filled in part.
    float centres[4] = {7, 7, 7, 7};
    EXPECT_EQ(qevAudio_ContextGetFrequencyBandCenters(world.context, centres, 3),
              qevAudioError_InvalidParam);
    EXPECT_THAT(centres, ElementsAre(7, 7, 7, 7));
    EXPECT_EQ(qevAudio_ContextGetFrequencyBandCenters(world.context, centres, 4), 0);
    // 40 × 375^((k + ½) / 4)
    EXPECT_THAT(centres, ElementsAre(FloatNear(83.91f, 0.01f), FloatNear(369.26f, 0.01f),
                                     FloatNear(1624.9f, 0.1f), FloatNear(7150.5f, 0.1f)));
}

TEST(Contexts, SetAndClearFlagsByTheirBits) {
    World world;
    uint32_t flags;
    qevAudio_ContextSetFlag(world.context, qevAudioContextFlag_IndirectPaths, false);
    qevAudio_ContextGetFlags(world.context, &flags);
    EXPECT_EQ(flags, 0x49FDu);
    // The argument is a mask and may hold several bits: bit 0 was already set, so just bit 31 is
    // new.
    qevAudio_ContextSetFlag(world.context, 0x80000001, true);
    qevAudio_ContextGetFlags(world.context, &flags);
    EXPECT_EQ(flags, 0x800049FDu);
    // Replaces the whole word, so no earlier bit survives.
    qevAudio_ContextSetFlags(world.context, 0x12);
    qevAudio_ContextGetFlags(world.context, &flags);
    EXPECT_EQ(flags, 0x12u);
}

TEST(Contexts, KeepTheirThreadAffinityWhenTheSystemRefusesAnother) {
    World world;
    constexpr uint64_t allProcessors = ~uint64_t(0);
    EXPECT_EQ(qevAudio_ContextSetThreadAffinity(world.context, allProcessors), 0);
    // An empty mask names no processor, so the system turns it down and the context must keep the
    // mask that worked.
    EXPECT_EQ(qevAudio_ContextSetThreadAffinity(world.context, 0), qevAudioError_Unknown);
    EXPECT_EQ(world.context->getThreadAffinity(), allProcessors);
}

TEST(Contexts, ReturnEveryBlockToTheAllocator) {
    // Declared before the world and so destroyed after it, which lets the context return its
    // blocks while they are still counted.
    CountingAllocator counting;
    World world; // its scene, source, listener and object die with it
    world.context->createMaterial();
    world.context->createGeometry(qeva::AudioGeometry::Type::Mesh);
    world.context->destroyGeometry(
        world.context->createGeometry(qeva::AudioGeometry::Type::Sphere));
    qevAudio_SceneUpdateAsync(world.scene, 0.1f);
    // Shows that the context's memory does pass through the counter. Otherwise an empty count at
    // the end would prove nothing.
    EXPECT_GT(CountingAllocator::liveCount(), 0u);
}

TEST(Contexts, SayWhenTheAllocatorHasNothingLeft) {
    // The allocator serves the whole process, so the checks below are EXPECT: an ASSERT would
    // leave before the last line restores it and break later tests.
    qevAudio_SetAllocator([](size_t) -> void* { return nullptr; }, std::free);
    qevAudioPropagationContext context = nullptr;
    qevAudioSceneResult result = nullptr;
    EXPECT_EQ(qevAudio_CreateContext2(&context, nullptr), qevAudioError_AllocationFailed);
    EXPECT_EQ(qevAudio_CreateSceneResult(&result), qevAudioError_AllocationFailed);
    EXPECT_EQ(context, nullptr);
    EXPECT_EQ(result, nullptr);
    qevAudio_SetAllocator(std::malloc, std::free);
}

} // namespace
