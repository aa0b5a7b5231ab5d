/*
 * Runs whole scene updates and reads the results through the public calls, as an application does.
 * The fixture attaches a result set to a test scene; a test adds sources and listeners, updates,
 * and puts reflected energy into the pairs by hand. Such energy shows up in the results only after
 * a further update, or after the background steps are run by hand as the later tests do. Light
 * refreshes in between change the scene's side, and must neither age the stored responses nor
 * alter what the background works from.
 */
#include "ir/PairResults.h"

#include <gmock/gmock.h>

#include "engine/AudioSceneResultSet.h"
#include "engine/TestScene.h"
#include "ir/Smoothing.h"
#include "ir/Thresholding.h"
#include "platform/AllocationCount.h"
#include "scene/pairs/Contribute.h"

// Whole updates that trace no reflected sound: it is handed in between them.

namespace qeva {
namespace {

using Mode = PropagationPair::Mode;
using testing::ElementsAre;

struct PairResults : testing::Test {
    PairResults() {
        result.setFlags(qevAudioSceneResultFlag_IntensityIR);
        qevAudio_SceneSetResult(t.scene, &result);
    }

    /// Only sources in one room share a pair.
    void addRoom() {
        t.addMesh(meshes::box({-20, -20, -20}, {20, 20, 20}));
        t.setFlag(qevAudioContextFlag_IndirectPaths, false);
    }

    // Taken from the copy that the background works on, so there has to have been an update first.
    PropagationPair& pair(uint32_t index = 0) { return *t.asyncCopy().pairs[index]; }

    /// So many samples after the direct sound.
    static void add(PropagationPair& pair, float energy, uint32_t sample, uint32_t pathKey = 0) {
        const float seconds = (float(sample) + 0.5f) / pair.format.sampleRate;
        contribute<4>(pair, energy, {1, 0, 0}, pair.baseDelay() + seconds, pathKey);
    }

    size_t pairCount() {
        float count = -1;
        qevAudio_SceneResultGetPropertyf(&result, qevAudioSceneResultProperty_PairCount, &count);
        return size_t(count);
    }

    /// As an application reads it; empty when the pair has no bands.
    std::vector<float> lowestBand(size_t id = 0) {
        // The format is asked for first, as it gives the size of the buffer. Without bins there is
        // no band to read.
        size_t binCount = 0, bandCount = 0;
        EXPECT_EQ(qevAudio_SceneResultGetPairIntensityIRFormat(&result, id, nullptr, &binCount,
                                                               &bandCount),
                  qevAudioSuccess);
        std::vector<float> bins(binCount);
        if (binCount)
            qevAudio_SceneResultGetPairIntensityIRBand(&result, id, 0, bins.data(), binCount);
        EXPECT_EQ(bandCount, binCount ? 4u : 0u);
        return bins;
    }

    // Declared before the scene, which keeps a pointer to it and so has to be destroyed first.
    AudioSceneResultSet result;
    TestScene t;
};

// ρc ÷ (4π × (1 + 2²)) in the default air.
TEST_F(PairResults, InTheOpenTheDirectSoundIsAllThereIs) {
    t.addSource({0, 0, -2});
    t.addListener();
    t.update();
    ASSERT_EQ(pairCount(), 1u);
    EXPECT_THAT(lowestBand(), ElementsAre(testing::FloatNear(6.563f, 0.001f)));

    // Both halves have held a response before they get the other flags.
    t.update();
    // The first three list the pair without a response, the last two list nothing. Going from 0x10
    // to 0x1 also shows that the pair's own list is emptied again.
    for (const uint32_t flags : {0x8, 0x4, 0x10, 0x1, 0x0}) {
        result.setFlags(flags);
        t.update();
        ASSERT_EQ(pairCount(), flags >= 0x4 ? 1u : 0u) << flags;
        EXPECT_EQ(pair().results.size(), pairCount());
        EXPECT_EQ(result.readable().bands.size(), 4u);
        if (pairCount() == 0) continue;
        EXPECT_TRUE(lowestBand().empty());
        EXPECT_EQ(result.readable().pairs[0].flags, flags);
    }
}

TEST_F(PairResults, ListEachSourceOfEachPairListenerByListener) {
    addRoom();
    // More than the list has room for at first. Nine stand together, and one apart.
    std::vector<AudioSource*> sources;
    for (int i = 0; i < 9; ++i) sources.push_back(t.addSource({0.01f * float(i), 0, -10}));
    sources.push_back(t.addSource({3, 0, 0}));
    AudioListener* const listeners[] = {t.addListener(), t.addListener({0, 0, 1})};
    t.update();
    ASSERT_EQ(t.asyncCopy().pairs.size(), 4u);
    ASSERT_EQ(pairCount(), 20u);

    // The entries follow the order of the pairs, and each pair points to its own. Pointers taken
    // before the list grew would not match here.
    const TransducerPairResult* entry = result.readable().pairs.data();
    for (PropagationPair* each : t.asyncCopy().pairs) {
        EXPECT_EQ(each->results.size(), each->sources.size());
        for (const TransducerPairResult* listed : each->results) EXPECT_EQ(listed, entry++);
    }
    for (size_t l = 0; l < 2; ++l) {
        std::vector<float> direct;
        for (AudioSource* source : sources) {
            size_t id = 0;
            ASSERT_EQ(qevAudio_SceneResultGetPairID(&result, source, listeners[l], &id), 0);
            // Ten sources for each listener: ids 0 to 9 belong to the first, 10 to 19 to the
            // second.
            EXPECT_EQ(id / 10, l);
            direct.push_back(lowestBand(id).at(0));
        }
        EXPECT_EQ(std::ranges::count(direct, direct[0]), 9);
        // Direct sound falls off as 1 / (1 + d²). For the first listener the single source is 101
        // / 10 = 10.1 times as strong as one of the crowd, for the second 122 / 11, about 11.1
        // times.
        const float crowd = l ? 11 : 10, single = l ? std::sqrt(10.0f) : 3;
        EXPECT_NEAR(direct[9] / direct[0] * (1 + single * single) / (1 + crowd * crowd), 1, 0.01);
    }
}

TEST_F(PairResults, LightRefreshesNeitherSmoothNorAge) {
    t.addSource({0, 0, -2});
    t.addListener();
    const auto updateAfterRefreshes = [&] {
        for (int i = 0; i < 10; ++i) t.refreshLightly();
        t.update();
    };
    // One value from each of the three stores, which should all be smoothed alike. The reflection
    // with key 7 has to exist, hence the check of the entry count before this is called.
    const auto stored = [&] {
        const EarlyIR& early = pair().earlyIR;
        return std::array{pair().partitionedIR.partitions[0].bins[0], pair().binnedIR.bins[0],
                          early.sample(*early.entries.find(7, 7))[0]};
    };
    for (int n = 1; n <= 8; ++n) {
        updateAfterRefreshes();
        add(pair(), float(n), 0);
        add(pair(), float(n), 100, 7);
        ASSERT_EQ(pair().earlyIR.entries.size(), 1u);
        // Up to the seventh update the store holds the plain mean of 1 to n, so 4 at n = 7. At n =
        // 8 the new value gets a share of about 0.142 instead of 1 / 8: 4 + 0.142 × (8 - 4) =
        // 4.569. Had the refreshes counted, that would have set in earlier.
        EXPECT_THAT(stored(),
                    testing::Each(testing::FloatNear(n < 8 ? (n + 1) / 2.0f : 4.5692f, 1e-4f)));
    }
    // A reflection that isn't found again lasts two more updates and is gone at the third, however
    // many light refreshes lie between.
    for (const uint32_t reflections : {1, 1, 0}) {
        updateAfterRefreshes();
        EXPECT_EQ(pair().earlyIR.entries.size(), reflections);
    }
}

TEST_F(PairResults, APromotedPairStartsWithTheEnergyOfItsHistogram) {
    t.addSource({0, 0, -2});
    t.addListener();
    t.setFlag(qevAudioContextFlag_PartitionedIR, false);
    t.update();
    ASSERT_EQ(pair().mode, Mode::binned);
    // Sample 1500 lies in histogram bin 1, samples 1024 to 2047, so each of them gets 6 when it is
    // spread out. The update halves that to 3.
    add(pair(), 6 * 1024, 1500);

    t.setFlag(qevAudioContextFlag_PartitionedIR, true);
    t.update(); // the second, which keeps half
    const std::vector<float> bins = lowestBand();
    ASSERT_EQ(bins.size(), 2048u);
    // Bin 0 is left out because it holds the direct sound.
    EXPECT_EQ(std::count(bins.begin() + 1, bins.begin() + 1024, 0.0f), 1023);
    EXPECT_EQ(std::count(bins.begin() + 1024, bins.end(), 3.0f), 1024);
}

TEST_F(PairResults, EachPairIsCutByItsOwnListenerAndSources) {
    // With the defaults the limit is 1.07e-6, in band 2. Each 20 dB less make it 100 times that.
    t.addSource({0, 0, -2});
    t.addSource({0, 0, 2})->soundPower /= 100;
    t.addListener();
    t.addListener({0, 1, 0})->level -= 40;

    // Energies fall from 10 at sample 100 to 1e-7 at sample 500, by 100 each time. The first pair
    // keeps 1e-5 at sample 400 and has length 401. The weaker source raises the limit 100 times,
    // the listener 10,000 times, and both together a million times, which leaves only sample 100.
    const struct {
        uint32_t flags;
        std::array<uint32_t, 4> lengths;
    } cases[] = {{qevAudioContextFlag_AdaptiveIRLength, {401, 301, 201, 101}},
                 {qevAudioContextFlag_ThresholdIRs, {401, 301, 201, 101}},
                 {0, {501, 501, 501, 501}}};
    t.update();
    for (const auto& [flags, lengths] : cases) {
        t.setFlag(qevAudioContextFlag_AdaptiveIRLength | qevAudioContextFlag_ThresholdIRs, false);
        t.setFlag(flags, true);
        for (PropagationPair* each : t.asyncCopy().pairs) {
            // Otherwise what the last case left would be smoothed into this one.
            each->resetIndirectIR();
            for (int i = 1; i <= 5; ++i) add(*each, std::pow(10.0f, float(3 - 2 * i)), 100 * i);
        }
        t.update();
        for (uint32_t i = 0; i < 4; ++i)
            EXPECT_EQ(pair(i).partitionedIR.length, lengths[i]) << flags;
    }
}

TEST_F(PairResults, TheBackgroundGoesByWhatWasHandedOver) {
    addRoom();
    GeometricAudioSource* source = t.addSource({0, 0, -2});
    GeometricAudioListener* listener = t.addListener();
    t.update();
    add(pair(), 1, 100);

    // All this while the background half would still be running.
    source->soundPower = 0;
    source->transform.translation = {0, 0, -2.5f};
    listener->level = -200;
    t.addSource({0.01f, 0, -2.5f})->soundPower = 0;
    t.refreshLightly();
    ASSERT_EQ(pair().sources.size(), 2u);

    // These steps run on what the update handed over: one source, 2 m away, at full power. So
    // there is one entry, with 101 bins and the direct sound of that distance, although the pair
    // has two sources by now.
    thresholdIRs(t.asyncCopy());
    outputPairResults(t.asyncCopy(), result.written());
    result.publish();
    ASSERT_EQ(pairCount(), 1u);
    EXPECT_EQ(result.readable().pairs[0].source, source);
    const std::vector<float> bins = lowestBand();
    ASSERT_EQ(bins.size(), 101u);
    EXPECT_NEAR(bins[0], 6.563f, 0.001f);
}

TEST_F(PairResults, ASteadySceneAllocatesNothing) {
    t.addSource({0, 0, -2});
    t.addSource({0, 0, 2})->flags &= ~qevAudioSourceFlag_Convolution;
    t.addListener();
    for (uint32_t update = 0; update < 12; ++update) {
        t.update();
        for (PropagationPair* each : t.asyncCopy().pairs) {
            add(*each, 1, 3000);
            // New keys at each update keep reflections coming and going, while their number
            // settles.
            for (uint32_t key = 1; key <= 20; ++key) add(*each, 1, 10 * key, key + 20 * update);
        }
        // The first eight updates may allocate, as the buffers are still growing to their lasting
        // size.
        if (update < 8) continue;

        // Output fills these lists again. They are emptied before counting starts, and keep their
        // capacity.
        for (PropagationPair* each : t.asyncCopy().pairs) each->results.clear();
        const AllocationCount count;
        prepareIRs(t.asyncCopy());
        thresholdIRs(t.asyncCopy());
        outputPairResults(t.asyncCopy(), result.written());
        EXPECT_EQ(count.sinceStart(), 0u) << update;
    }
}

} // namespace
} // namespace qeva
