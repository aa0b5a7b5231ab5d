/*
 * Fills the engine's side of a scene result by hand, publishes it and reads it back through the
 * exported calls. The writer works on one half, and publishing hands that half to the readers. The
 * pair count, not the length of the pair list, decides which pairs a call finds.
 */
#include "World.h"
#include "engine/AudioSceneResultSet.h"
#include "platform/CountingAllocator.h"

namespace {

using testing::ElementsAre;

void fill(qeva::IntensityIR::Values& values, std::initializer_list<float> numbers) {
    values.resize(numbers.size());
    std::copy(numbers.begin(), numbers.end(), values.data());
}

TEST(SceneResults, GiveTheResponsesOfTheirPairs) {
    CountingAllocator counting;
    World world;
    qevAudioSceneResult result;
    qevAudio_CreateSceneResult(&result);
    {
        qeva::SceneResult& half = result->written();
        half.pairs.addNew(nullptr, nullptr);
        qeva::IntensityIR& ir = half.pairs.addNew(world.listener, world.source)->intensityIR;
        half.pairs.addNew(world.listener, nullptr);
        // Leaves the third entry out of the count, so index 2 is refused below although the list
        // holds it.
        half.pairCount = 2;
        ir.bands = qeva::FrequencyBands(2, 40, 15000);
        ir.binCount = 3;
        ir.binsPerSecond = 10;
        // The bands of a bin lie side by side, so band 1 is 10, 20, 30.
        fill(ir.intensity, {1, 10, 2, 20, 3, 30});
        for (const qeva::IntensityIR::Path path : {qeva::IntensityIR::Path{0.11f, 0},
                                                   {0.19f, 2}, // the same bin
                                                   {0.45f, 4}, // beyond the bins
                                                   {-1, 0},    // before the sound
                                                   {0.6f, 0}}) // beyond the caller's array
            ir.paths.addNew(path);
        // A path's second number is the index of its first band here, so band 1 of the first three
        // paths is 100, 200 and 400. At 10 bins a second, 0.11 s and 0.19 s both fall in bin 1,
        // which gives 20 + 100 + 200 = 320, and 0.45 s falls in bin 4.
        fill(ir.pathIntensity, {0, 100, 0, 200, 0, 400});
        result->publish();
    }

    size_t pair = 7;
    EXPECT_EQ(qevAudio_SceneResultGetPairID(result, world.source, world.listener, &pair), 0);
    EXPECT_EQ(pair, 1u);

    float binsPerSecond;
    size_t bands;
    EXPECT_EQ(
        qevAudio_SceneResultGetPairIntensityIRFormat(result, 1, &binsPerSecond, nullptr, &bands),
        0);
    EXPECT_EQ(binsPerSecond, 10);
    EXPECT_EQ(bands, 2u);

    float band[6];
    EXPECT_EQ(qevAudio_SceneResultGetPairIntensityIRBand(result, 1, 1, band, 6), 0);
    EXPECT_THAT(band, ElementsAre(10, 320, 30, 0, 400, 0));
    EXPECT_EQ(qevAudio_SceneResultGetPairIntensityIRBand(result, 1, 2, band, 6),
              qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_SceneResultGetPairIntensityIRBand(result, 2, 0, band, 6),
              qevAudioError_InvalidParam);

    // What an earlier, longer list has left behind doesn't count.
    result->publish();
    // The publish above has brought the filled half back for writing, so index 1 still holds the
    // pair but now lies beyond the count.
    result->written().pairCount = 1;
    result->publish();
    EXPECT_EQ(qevAudio_SceneResultGetPairID(result, world.source, world.listener, &pair),
              qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_SceneResultGetPairIntensityIRFormat(result, 1, nullptr, nullptr, nullptr),
              qevAudioError_InvalidParam);
    qevAudio_DestroySceneResult(result);
}

} // namespace
