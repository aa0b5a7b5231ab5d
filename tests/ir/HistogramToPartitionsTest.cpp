/*
 * Copies a pair's histogram into its partitions and checks that each bin's energy ends up spread
 * evenly over its samples. Paths are handed to the pair, copyBinnedIRToPartitionedIR is called,
 * and the floats of the partitions are read directly. The first case goes through band counts and
 * orders, the second covers partitions that already held something.
 */
#include "ir/HistogramToPartitions.h"

#include "HandFedPair.h"
#include "dsp/BandValues.h"

namespace qeva {
namespace {

using Mode = PropagationPair::Mode;

TEST(HistogramToPartitions, SpreadsEachBinOverItsSamples) {
    // Each bin and band has a value of its own, as bins add less than the 50 between bands.
    // Dividing by 1024 only changes the exponent, so the comparison below can be exact.
    const auto energyOf = [](uint32_t bin, uint32_t band) { return float(1 + bin + 50 * band); };
    for (const uint32_t bands : {4, 8, 12}) {
        for (uint32_t order = 0; order <= 5; ++order) {
            SCOPED_TRACE(testing::Message() << bands << " bands, order " << order);
            HandFedPair fed(Mode::binned, {bands, order});
            withBandCount(bands, [&]<size_t B>() {
                for (uint32_t bin = 0; bin < 40; ++bin) {
                    BandValues<B> energy;
                    for (uint32_t b = 0; b < B; ++b) energy[b] = energyOf(bin, b);
                    contribute<B>(fed.pair, energy, {0.36f, 0.48f, 0.8f},
                                  fed.middleOfSample(1024 * bin + 100));
                }
            });
            copyBinnedIRToPartitionedIR(fed.pair);

            const PartitionedFatIR& ir = fed.pair.partitionedIR;
            ASSERT_EQ(ir.partitions.size(), 80u);
            EXPECT_EQ(ir.length, 40960u);

            float harmonics[36] = {}; // the spare lanes stay 0
            SH::cartesian(order, 0.36f, 0.48f, 0.8f, harmonics);
            // A bin of 1024 samples fills two partitions of 512, so partitions 6 and 7 both come
            // from bin 3.
            for (uint32_t p = 0; p < 80; ++p) {
                const float* first = ir.partitions[p].bins;
                float total = 0;
                for (uint32_t b = 0; b < bands; ++b) {
                    ASSERT_EQ(first[b] * 1024, energyOf(p / 2, b));
                    total += first[b];
                }
                for (uint32_t k = 0; k < ir.sampleFloats - bands; ++k)
                    ASSERT_NEAR(first[bands + k] / total, harmonics[k], 1e-5f) << "channel " << k;
                // Each sample is like the one before it.
                ASSERT_TRUE(
                    std::equal(first + ir.sampleFloats, first + ir.partitionFloats(), first));
            }
        }
    }
}

TEST(HistogramToPartitions, ReplacesWhatThePartitionsHeld) {
    HandFedPair fed(Mode::partitioned);
    const PartitionedFatIR& ir = fed.pair.partitionedIR;
    fed.add(1024.0f, fed.middleOfSample(600));
    fed.add(1.0f, fed.middleOfSample(3000));
    // Cuts off bin 2, which holds sample 3000, so only samples 0 to 1023 remain.
    fed.pair.binnedIR.binCount = 1;
    copyBinnedIRToPartitionedIR(fed.pair);
    ASSERT_EQ(ir.partitions.size(), 2u);
    EXPECT_EQ(ir.length, 1024u);
    EXPECT_EQ(ir.partitions[0].bins[0], 1);
    // Sample 600 held 1024 itself. Now it has its even share, 1024 / 1024, with nothing left over
    // from before.
    EXPECT_EQ(ir.partitions[1].bins[(600 - 512) * ir.sampleFloats], 1);
}

} // namespace
} // namespace qeva
