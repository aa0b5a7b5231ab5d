/*
 * Checks what thresholdIR makes of a pair for a given audible limit: how far its bins reach, which
 * reflections are listed and how long rays should be followed. The tests feed energy by hand, call
 * thresholdIR and read the results from the pair itself. Its last argument says whether silent
 * ends are cut off and a target length is set. Partitioned pairs list their reflections by delay,
 * while binned pairs select the strongest ones as paths. Several tests call it repeatedly, because
 * earlier results influence later ones.
 */
#include "ir/Thresholding.h"

#include <utility>

#include "HandFedPair.h"
#include "ir/AudibleEnergy.h"

namespace qeva {
namespace {

using Mode = PropagationPair::Mode;
using testing::ElementsAre;

// The limit in a band is the square of the pressure divided by the power, so a pressure of 2 and a
// power of 4 give 1.
AudibleEnergy limitOf(float pressure, float power, size_t bands = 4) {
    const std::vector<float> threshold(bands, pressure);
    return {threshold.data(), bands, power};
}

/// Exactly 1 in every band.
AudibleEnergy one(size_t bands = 4) { return limitOf(2, 4, bands); }

// The count is passed in because sortEntries can hold more candidates than are selected.
std::vector<uint32_t> listedKeys(const EarlyIR& early, uint32_t count) {
    std::vector<uint32_t> keys;
    for (uint32_t i = 0; i < count; ++i) keys.push_back(early.sortEntries[i].entry->pathKey);
    return keys;
}

// (2e-5 Pa)² ÷ 3.1622778e-6 W = 1.26491e-4.
TEST(Thresholding, CutsOffTheSilentEndOfPartitions) {
    HandFedPair fed(Mode::partitioned);
    const PartitionedFatIR& ir = fed.pair.partitionedIR;
    fed.pair.asyncDirectIR.minDelay = 0.1f;
    // Just below the limit, in the last sample of each of five partitions.
    for (uint32_t p = 0; p < 5; ++p) fed.add(1.2648e-4f, fed.middleOfSample(512 * p + 511));
    // Just above the limit in a single band, which is enough to keep the first sample of partition
    // 2.
    fed.add(fourBands(0, 0, 1.2650e-4f, 0), fed.middleOfSample(1024));
    const size_t bytes = fed.pool.usedBytes();
    const AudibleEnergy limit = limitOf(2e-5f, 3.1622778e-6f);

    // A stale value that the call has to replace even when it does not trim.
    fed.pair.targetIRLength = 1;
    thresholdIR(fed.pair, limit, false);
    // Without trimming, sound below the limit counts too: its last sample is 4 * 512 + 511 = 2559.
    EXPECT_EQ(ir.length, 2560u);
    EXPECT_EQ(fed.pair.targetIRLength, 0);

    thresholdIR(fed.pair, limit, true);
    // Partitions 3 and 4 return their memory to the pool, with 8 floats or 32 bytes for each of
    // their 512 samples.
    EXPECT_EQ(bytes - fed.pool.usedBytes(), 2 * 512 * 32u);
    EXPECT_EQ(ir.partitions.size(), 3u);
    EXPECT_EQ(ir.length, 1025u);
    // The target counts from the emission, so the delay of the direct sound comes on top: 0.1 +
    // 1025 / 44100 = 0.12324.
    EXPECT_NEAR(fed.pair.targetIRLength, 0.12324f, 1e-5f);

    thresholdIR(fed.pair, limitOf(2e-5f, 0), true); // sources without power
    EXPECT_EQ(ir.partitions.size(), 0u);
    EXPECT_EQ(ir.length, 0u);
}

TEST(Thresholding, TheLimitItselfIsSilentInABinButAudibleInAReflection) {
    for (const Mode mode : {Mode::partitioned, Mode::binned}) {
        HandFedPair fed(mode, {12, 2});
        // Only the last of the twelve bands is set, so a comparison that skipped the last lanes
        // would fail. The other value is the smallest float above the limit.
        math::SIMDArray<float, 12> atLimit, above;
        atLimit[11] = 1;
        above[11] = std::nextafter(1.0f, 2.0f);
        fed.add<12>(above, fed.middleOfSample(2047));
        fed.add<12>(1.0f, fed.middleOfSample(5000));
        thresholdIR(fed.pair, one(12), true);
        // Sample 2047 ends both partition 3 and the second histogram bin of 1024 samples, so the
        // two modes agree. The later sound at exactly 1 is cut off.
        EXPECT_FLOAT_EQ(fed.pair.targetIRLength, 2048 / 44100.0f);

        fed.add<12>(atLimit, 1.0f, 7);
        thresholdIR(fed.pair, one(12), true);
        // At the limit a reflection still counts. Partitions need another 512 samples for its
        // echo, whereas a selected path ends at its delay.
        EXPECT_FLOAT_EQ(fed.pair.targetIRLength, mode == Mode::binned ? 1 : 1 + 512 / 44100.0f);
        if (mode == Mode::binned) {
            // The reflection at 1 s lengthens the target but not the histogram.
            EXPECT_EQ(fed.pair.binnedIR.binCount, 2u);
        }
    }
}

TEST(Thresholding, PartitionsCoverTheLastAudibleEcho) {
    for (const bool trims : {false, true}) {
        HandFedPair fed(Mode::partitioned);
        const PartitionedFatIR& ir = fed.pair.partitionedIR;
        fed.add(2.0f, 0.0126f, 1); // sample 555
        // Later than the others but below the limit, so it must not set the length.
        fed.add(0.5f, 0.5f, 2);
        fed.add(2.0f, 0.001f, 3);
        thresholdIR(fed.pair, one(), trims);
        EXPECT_EQ(ir.length, 1067u);
        // 1067 samples need three partitions of 512. They only cover the echo and stay without
        // bins, since no diffuse sound was added.
        ASSERT_EQ(ir.partitions.size(), 3u);
        for (const FatIRPartition& partition : ir.partitions) EXPECT_EQ(partition.bins, nullptr);
        EXPECT_FLOAT_EQ(fed.pair.targetIRLength, trims ? 1067 / 44100.0f : 0);

        fed.add(2.0f, fed.middleOfSample(3000)); // an echo shortens nothing
        thresholdIR(fed.pair, one(), trims);
        EXPECT_EQ(ir.length, 3001u);
    }
}

TEST(Thresholding, ListsAllReflectionsByDelayForAnImpulseResponse) {
    HandFedPair fed(Mode::partitioned);
    EarlyIR& early = fed.pair.earlyIR;
    // Fed out of order, and with reflection 2 below the limit: this list leaves out nothing.
    fed.add(2.0f, 0.020f, 1);
    fed.add(0.5f, 0.005f, 2);
    fed.add(3.0f, 0.010f, 3);
    // The delay is the mean weighted by energy: (3 * 0.010 + 1 * 0.018) / 4 = 0.012.
    fed.add(1.0f, 0.018f, 3); // together at 0.012
    fed.add(0.0f, 0.030f, 4);
    early.selectedCount = 2; // as it was before the promotion
    // The second call must rebuild the list without doubling its entries.
    for (int twice = 0; twice < 2; ++twice) thresholdIR(fed.pair, one(), true);

    EXPECT_EQ(early.selectedCount, 0u);
    EXPECT_THAT(listedKeys(early, early.sortEntries.size()), ElementsAre(4, 2, 3, 1));
    // A reflection without energy has no mean delay. It gets 0 instead of the result of dividing
    // by 0, and so comes first.
    EXPECT_EQ(early.sortEntries[0].key, 0);
    EXPECT_NEAR(early.sortEntries[2].key, 0.012f, 1e-8f);
}

TEST(Thresholding, RaysReachAnEchoThatIsPlayedBeforeTheyArrive) {
    HandFedPair fed(Mode::partitioned);
    fed.pair.updateCount = 20;
    for (const float energy : {1.0f, 1e4f}) {
        fed.beginUpdate();
        // The second update outweighs the first and moves the mean to about 0.54 s. That is within
        // 10 % of 0.5 s, so a settled reflection is still played there.
        fed.add(energy, energy > 1 ? 0.54f : 0.5f, 7);
        thresholdIR(fed.pair, one(), true);
    }
    EXPECT_NEAR(fed.pair.earlyIR.sortEntries[0].key, 0.5f, 0.001f);
    // The played delay and 512 samples would give only 0.512 s. Rays that ended there would miss
    // the echo and stop feeding it.
    EXPECT_GT(fed.pair.targetIRLength, 0.54f);
}

TEST(Thresholding, SelectsTheStrongestAudibleReflectionsAsPaths) {
    HandFedPair fed(Mode::binned);
    EarlyIR& early = fed.pair.earlyIR;
    // The key is the total energy. Reflection 3 is below the limit in each band.
    fed.add(fourBands(5, 0, 0, 0), 0.02f, 5);
    fed.add(fourBands(0, 0, 0, 1), 0.05f, 1);
    fed.add(fourBands(1, 1, 1, 1), 0.03f, 4);
    fed.add(fourBands(0, 2, 0, 0), 0.01f, 2);
    fed.add(0.75f, 0.09f, 3);

    // The target is the latest delay among the selected: 0.03 s for reflections 5 and 4, and 0.05
    // s once reflection 1 is among them. The allowance may exceed the number of audible
    // reflections.
    const struct {
        uint32_t allowance;
        std::vector<uint32_t> selected;
        float target;
    } cases[] = {{2, {5, 4}, 0.03f}, {9, {5, 4, 2, 1}, 0.05f}, {0, {}, 0}};
    for (const auto& [allowance, selected, target] : cases) {
        early.maxSelectedCount = allowance;
        thresholdIR(fed.pair, one(), true);
        EXPECT_EQ(listedKeys(early, early.selectedCount), selected);
        EXPECT_FLOAT_EQ(fed.pair.targetIRLength, target);
        // The audible candidates stay listed whatever the allowance is.
        EXPECT_EQ(early.sortEntries.size(), 4u);
    }

    early.maxSelectedCount = 1;
    fed.add(0.5f, 1.0f);
    thresholdIR(fed.pair, one(), false);
    EXPECT_THAT(listedKeys(early, early.selectedCount), ElementsAre(5));
    // Without trimming even the inaudible bin at 1 s stays: 44100 / 1024 = 43.07, so it is the bin
    // with index 43.
    EXPECT_EQ(fed.pair.binnedIR.binCount, 44u);
}

TEST(Thresholding, PlaysOnWithAReflectionUntilAnotherIsTwiceAsStrong) {
    HandFedPair fed(Mode::binned);
    fed.pair.earlyIR.maxSelectedCount = 1;
    // Of the two, and then which of them is played.
    const struct {
        float first, second;
        // The cases build on each other. 3.9 is less than twice 2 and changes nothing, 4.1 takes
        // over, 8 is less than twice 4.1, and 8.4 takes over again.
        uint32_t played;
    } totals[] = {{2, 0, 1}, {2, 3.9f, 1}, {2, 4.1f, 2}, {8, 4.1f, 2}, {8.4f, 4.1f, 1}};
    float first = 0, second = 0;
    for (const auto& total : totals) {
        // exchange returns the previous total and stores the new one, so only the difference is
        // added. No update begins in between, so nothing fades.
        fed.add(total.first - std::exchange(first, total.first), 0.01f, 1);
        fed.add(total.second - std::exchange(second, total.second), 0.02f, 2);
        thresholdIR(fed.pair, one(), true);
        EXPECT_THAT(listedKeys(fed.pair.earlyIR, 1), ElementsAre(total.played)) << total.second;
    }
}

// 100 m away, with a decay of 60 dB in 1 s and the limit 60 dB below its start.
TEST(Thresholding, ADistantSourceKeepsItsReverberation) {
    HandFedPair fed(Mode::binned);
    PropagationPair& pair = fed.pair;
    pair.asyncDirectIR.minDelay = 0.29f;
    pair.irLength = pair.targetIRLength = 10; // as a new pair has them
    const float width = 1 / pair.binnedIR.binsPerSecond;
    for (int update = 0; update < 1200; ++update) {
        fed.beginUpdate();
        // Feeds only what rays of the present length would reach, with the travel time of the
        // direct sound included. If the target left that time out, each update would feed a
        // shorter tail and the reverberation would shrink away.
        for (float t = 0; pair.baseDelay() + t + width / 2 < pair.irLength; t += width)
            fed.add(1e6f * std::pow(10.0f, -6 * t), t + width / 2);
        thresholdIR(pair, one(), true);
    }
    // 1e6 * 10^(-6t) falls to the limit of 1 at t = 1 s.
    EXPECT_NEAR(float(pair.binnedIR.binCount) * width, 1.0f, 0.05f);
}

} // namespace
} // namespace qeva
