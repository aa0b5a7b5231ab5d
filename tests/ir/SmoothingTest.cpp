/*
 * Checks how the records of a pair change from update to update: the bins of partitions, the
 * coarse histogram and the reflections. beginUpdate first scales down or clears what is there,
 * then add brings in the update's energy, so the order of the two matters. Energy without a key
 * goes to the bins, and energy with a key goes to the reflection of that key. The played delay of
 * a reflection depends on earlier updates and on earlier queries.
 */
#include "ir/Smoothing.h"

#include "HandFedPair.h"

namespace qeva {
namespace {

using Mode = PropagationPair::Mode;
using testing::Each;

// A running mean until 1 ÷ n falls below 1 − 0.0001^(0.05 ÷ 3) = 0.14230, which the eighth takes.
TEST(Smoothing, AveragesEveryRecordOverTheUpdates) {
    HandFedPair fed(Mode::partitioned);
    const PropagationPair& pair = fed.pair;
    // The last step is 4 + 0.1423 * (8 - 4) = 4.5692, where a plain mean would give 4.5.
    const float expected[] = {1, 1.5f, 2, 2.5f, 3, 3.5f, 4, 4.5692f};
    for (int n = 0; n < 8; ++n) {
        fed.beginUpdate();
        // The very last floats of a partition, and of the histogram.
        fed.add(float(n + 1), fed.middleOfSample(1535));
        fed.add(float(n + 1), 0.01f, 7);

        // Sample 1535 = 2 * 512 + 511 is the last of partition 2.
        const auto& fine = FatIRSample<4, 1, false>::at(pair.partitionedIR.partitions[2].bins, 511);
        const auto& coarse = FatIRSample<4, 1, true>::at(pair.binnedIR.bins, 1);
        const EarlyIR::Entry& entry = *pair.earlyIR.entries.find(7, 7);
        const auto& echo = FatIRSample<4, 1, true>::at(pair.earlyIR.sample(entry), 0);
        // This is -√(3 / 4π), the first-order harmonic along x. The fine record has one set of
        // harmonics for its four bands together, hence the 4 below; the coarse ones have a set for
        // each band.
        const float fromX = -0.48860252f;
        for (const float energy :
             {fine.energy[0], coarse.energy[0], echo.energy[0], fine.harmonics[3] / (4 * fromX),
              coarse.harmonics[3][3] / fromX, echo.harmonics[3][3] / fromX})
            EXPECT_NEAR(energy, expected[n], 1e-4f) << "update " << n;
        EXPECT_NEAR(pair.earlyIR.total(entry).meanDelay, 0.01f, 1e-7f);
    }
    // The reflection at 0.01 s falls in sample 441 of this partition, yet its energy must not
    // create bins there.
    EXPECT_EQ(pair.partitionedIR.partitions[0].bins, nullptr);
}

TEST(Smoothing, ASettledReflectionIsPlayedWhereItWasWhileThatIsNearlyTrue) {
    HandFedPair fed(Mode::binned);
    float energy = 1;
    // Each update outweighs those before it, so the mean delay is its own.
    const auto playedDelay = [&](float seconds) {
        fed.beginUpdate();
        fed.add(energy, seconds, 7);
        energy *= 1e4f;
        return fed.pair.earlyIR.playedDelay(*fed.pair.earlyIR.entries.find(7, 7));
    };
    for (const float young : {0.02f, 0.01f, 0.0105f})
        EXPECT_NEAR(playedDelay(young), young, 0.001f * young);

    // The energy grows 10,000-fold with each case. Restarted here, it is 1e28 in the ninth;
    // carried on from 1e12, it would overflow a float.
    energy = 1e-4f;
    fed.pair.updateCount = 20;
    fed.pair.earlyIR.reset();
    // Each case starts from the delay that the previous one left. The delay stays if it is near
    // enough to the mean and otherwise moves just to the edge of the tolerance. The numbers fit a
    // tolerance of 10 % but at least 3 ms: 0.2 pulls 0.1 to 0.2 - 0.02 = 0.18, and 0.015 pulls
    // 0.11 to 0.018. With a motion share of 0.06 the 3 ms no longer hold, and 0.01 allows only
    // 0.001.
    const struct {
        float mean, played;
        float motionShare;
    } cases[] = {{0.1f, 0.1f, 0},    {0.109f, 0.1f, 0},      {0.2f, 0.18f, 0},
                 {0.17f, 0.18f, 0},  {0.1f, 0.11f, 0},       {0.015f, 0.018f, 0},
                 {0.01f, 0.013f, 0}, {0.01f, 0.011f, 0.06f}, {0.012f, 0.011f, 0.04f}};
    for (const auto& [mean, played, motionShare] : cases) {
        fed.pair.earlyIR.motionShare = motionShare;
        EXPECT_NEAR(playedDelay(mean), played, 0.001f * played) << mean;
    }
}

TEST(Smoothing, ForgetsAReflectionInTheThirdUpdateWithoutIt) {
    HandFedPair fed(Mode::binned);
    // Enough to share buckets. Key k is last reached in update 1 + k mod 4.
    for (uint32_t update = 1; update <= 8; ++update) {
        fed.beginUpdate();
        for (uint32_t key = 1; key <= 200; ++key) {
            const uint32_t last = 1 + key % 4;
            if (update <= last) fed.add(1.0f, 0.01f, key * 23);
            // Key 4 is last reached in update 1, so it is still found in update 3 and gone in
            // update 4.
            EXPECT_EQ(fed.pair.earlyIR.entries.find(key * 23, key * 23) != nullptr,
                      update <= last + 2)
                << key << " in update " << update;
        }
    }
}

TEST(Smoothing, AWeightOfOneClearsEvenWhatIsNotFinite) {
    HandFedPair fed(Mode::partitioned);
    fed.add(INFINITY, 0.0f);
    fed.add(INFINITY, 0.0f, 7);
    // The first update gives the old values no weight. Multiplying infinity by 0 would leave NaN,
    // so they have to be overwritten.
    fed.beginUpdate();

    const PropagationPair& pair = fed.pair;
    const auto all = [](const float* values, size_t n) { return std::vector(values, values + n); };
    // A fine sample has 8 floats, 4 energies and 4 harmonics; a coarse one has 4 + 4 * 4 = 20.
    EXPECT_THAT(all(pair.partitionedIR.partitions[0].bins, 512 * 8), Each(0.0f));
    ASSERT_EQ(pair.binnedIR.binCount, 1u);
    EXPECT_THAT(all(pair.binnedIR.bins, 20), Each(0.0f));
    EXPECT_TRUE(pair.earlyIR.entries.isEmpty());
}

} // namespace
} // namespace qeva
