/*
 * Fills the written half of a scene result by hand, publishes it and reads it back through the C
 * calls. The second half of the test shortens the pair count without touching the list, which
 * shows that the count, not the list's length, decides which pairs can be read.
 */
#include "api/World.h"
#include "engine/AudioSceneResultSet.h"
#include "platform/CountingAllocator.h"

namespace {

using testing::ElementsAre;

TEST(SceneResults, GiveTheResponsesOfTheirPairs) {
    CountingAllocator counting;
    World world;
    qevAudioSceneResult result;
    qevAudio_CreateSceneResult(&result);
    {
        qeva::SceneResult& half = result->written();
        // An empty pair at index 0 pushes the real one to 1, so a lookup that merely returned the
        // first index would fail.
        half.pairs.addNew(nullptr, nullptr);
        qeva::IntensityIR& ir = half.pairs.addNew(world.listener, world.source)->intensityIR;
        half.pairs.addNew(world.listener, nullptr);
        half.pairCount = 2;
        ir.allocate(qeva::FrequencyBands(2, 40, 15000), 0, 3);
        ir.binsPerSecond = 10;
        // The bands of a bin lie side by side, so band 1 starts as 10, 20, 30. A path's bin is its
        // delay times 10: 0.11 and 0.19 both reach bin 1, which becomes 20 + 100 + 200 = 320.
        std::ranges::copy(std::array{1.f, 10.f, 2.f, 20.f, 3.f, 30.f}, ir.intensity.data());
        for (const auto& [delay, energy] : {std::pair{0.11f, 100.f},
                                            {0.19f, 200.f},   // the same bin
                                            {0.65f, 100.f},   // beyond the caller's array
                                            {0.45f, 400.f},   // beyond the bins
                                            {-1.f, 100.f}}) { // before the sound
            const float bands[] = {0, energy};
            ir.addPath({.delay = delay}, bands, bands);
        }
        result->publish();
    }

    size_t pair = 7;
    EXPECT_EQ(qevAudio_SceneResultGetPairID(result, world.source, world.listener, &pair), 0);
    EXPECT_EQ(pair, 1u);

    float binsPerSecond;
    size_t bins, bands;
    EXPECT_EQ(
        qevAudio_SceneResultGetPairIntensityIRFormat(result, 1, &binsPerSecond, &bins, &bands), 0);
    EXPECT_EQ(binsPerSecond, 10);
    EXPECT_EQ(bins, 7u); // up to the last path
    EXPECT_EQ(bands, 2u);

    float band[6];
    // Six floats can't take seven bins. The call still succeeds and leaves out bin 6 with its 100.
    EXPECT_EQ(qevAudio_SceneResultGetPairIntensityIRBand(result, 1, 1, band, 6), 0);
    EXPECT_THAT(band, ElementsAre(10, 320, 30, 0, 400, 0));
    EXPECT_EQ(qevAudio_SceneResultGetPairIntensityIRBand(result, 1, 2, band, 6),
              qevAudioError_InvalidParam);
    // Pair 2 is in the list, but pairCount ends before it.
    EXPECT_EQ(qevAudio_SceneResultGetPairIntensityIRBand(result, 2, 0, band, 6),
              qevAudioError_InvalidParam);

    // What an earlier, longer list has left behind doesn't count.
    result->publish();
    result->written().pairCount = 1;
    result->publish();
    EXPECT_EQ(qevAudio_SceneResultGetPairID(result, world.source, world.listener, &pair),
              qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_SceneResultGetPairIntensityIRFormat(result, 1, nullptr, nullptr, nullptr),
              qevAudioError_InvalidParam);
    qevAudio_DestroySceneResult(result);
}

} // namespace
