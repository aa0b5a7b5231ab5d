/*
 * Hands single paths to a pair and checks which of its records take them and with what weight.
 * Paths with the key 0 go into the histogram and, in partitioned pairs, also into partitions of
 * 512 bins, while other keys gather their paths as early reflections. Delays count from the
 * smallest delay of the direct sound, so tests set that before they contribute. Partitions and
 * histogram take their memory from a pool, whose used bytes show what is held and what was given
 * back.
 */
#include <gmock/gmock.h>

#include <limits>
#include <span>

#include "Contribute.h"
#include "dsp/BandsAndOrder.h"
#include "platform/AllocationCount.h"

namespace qeva {
namespace {

using math::Vector4;
using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;
using Mode = PropagationPair::Mode;

constexpr Vector4 ahead(0.0f, 0.0f, -1.0f);

std::vector<float> floats(const float* first, size_t count) { return {first, first + count}; }

template <size_t B>
BandValues<B> rising() {
    BandValues<B> energy;
    for (size_t band = 0; band < B; ++band) energy[band] = float(band + 1);
    return energy;
}

struct PairRecords : testing::Test {
    std::vector<float> histogramEnergy(uint32_t bin) const {
        // A bin has sampleFloats floats, and the first four are the energies of the bands.
        // Directions follow them.
        return floats(pair.binnedIR.bins + bin * pair.binnedIR.sampleFloats, 4);
    }
    std::vector<float> earlySample(uint32_t key) const {
        return floats(pair.earlyIR.sample(*pair.earlyIR.entries.find(key, key)), 20);
    }

    // Declared before the pair, so that it is destroyed after it and can still take blocks back.
    AlignedPoolAllocator pool;
    PropagationPair pair{pool, {4, 1, 44100.0f}};
};

TEST_F(PairRecords, PutADiffusePathIntoItsPartitionAndItsHistogramBin) {
    pair.mode = Mode::partitioned;
    pair.asyncDirectIR.minDelay = 0.01f;
    pair.setSmoothingWeight(0.25f);
    // Less the smallest delay this is bin 1541 = 3 × 512 + 5, so bin 5 of partition 3. A bin of
    // the histogram covers 1024 samples, which makes it bin 1 there.
    const float delay = 0.01f + 1541.5f / 44100.0f;
    contribute(pair, rising<4>(), ahead, delay);

    const auto& partitions = pair.partitionedIR.partitions;
    ASSERT_EQ(partitions.size(), 4u);
    for (uint32_t p = 0; p < 3; ++p) EXPECT_EQ(partitions[p].bins, nullptr);
    EXPECT_EQ(pair.partitionedIR.length, 1542u);
    // The new partition has nothing to be averaged with. 10 × (0.282095, 0, −0.488603, 0).
    std::vector<float> expected(512 * 8);
    std::ranges::copy(std::array{1.0f, 2.0f, 3.0f, 4.0f, 2.82095f, 0.0f, -4.88603f, 0.0f},
                      expected.begin() + 5 * 8);
    EXPECT_THAT(floats(partitions[3].bins, 512 * 8), Pointwise(FloatNear(1e-5f), expected));

    ASSERT_EQ(pair.binnedIR.binCount, 2u);
    EXPECT_THAT(histogramEnergy(0), Each(0.0f));
    // The histogram has the pair's weight from the start: 0.25 × (1, 2, 3, 4).
    EXPECT_THAT(histogramEnergy(1), ElementsAre(0.25f, 0.5f, 0.75f, 1.0f));
    EXPECT_TRUE(pair.earlyIR.entries.isEmpty());

    // From the next update on the partition has the pair's weight.
    pair.setSmoothingWeight(0.5f);
    contribute(pair, rising<4>(), ahead, delay);
    // 1 + 0.5 × 1 = 1.5 in the first band: the path is added to what is there, at the new weight.
    EXPECT_THAT(floats(partitions[3].bins + 5 * 8, 4), ElementsAre(1.5f, 3.0f, 4.5f, 6.0f));
}

/// A sample of twice the energies 1, 2, 3, … from a direction.
std::vector<float> expectedSample(size_t bands, size_t order, bool perBand, Vector4 direction) {
    std::vector<float> y((order + 1) * (order + 1)), sample;
    SH::cartesian(int(order), direction.x(), direction.y(), direction.z(), y.data());
    for (size_t band = 1; band <= bands; ++band) sample.push_back(2.0f * float(band));
    for (const float harmonic : y) {
        // A direction shared by all bands is weighted with their summed energy: 2 × (1 + … + n) =
        // n(n + 1), or 20 for four bands.
        if (!perBand) sample.push_back(harmonic * float(bands * (bands + 1)));
        for (size_t band = 0; perBand && band < bands; ++band)
            sample.push_back(harmonic * sample[band]);
    }
    // Samples are padded to whole groups of four floats: 4 energies and 9 shared harmonics make
    // 13, which becomes 16.
    sample.resize((sample.size() + 3) / 4 * 4);
    return sample;
}

TEST_F(PairRecords, EncodeDirectionsForAllBandCountsAndOrders) {
    const Vector4 oblique(0.48f, -0.6f, 0.64f);
    for (const uint32_t bands : {4u, 8u, 12u})
        for (uint32_t order = 0; order <= 5; ++order) {
            SCOPED_TRACE(testing::Message() << bands << " bands, order " << order);
            PropagationPair other(pool, {bands, order, 44100.0f});
            other.mode = Mode::partitioned;
            withBandCount(bands, [&]<size_t B>() {
                // Two paths for each key, hence twice the energies. Bin 1030 is bin 6 of partition
                // 2 and falls into bin 1 of the histogram.
                for (const uint32_t key : {0u, 7u, 0u, 7u})
                    contribute(other, rising<B>(), oblique, 1030.5f / 44100.0f, key);
            });

            const auto shared = expectedSample(bands, order, false, oblique);
            const auto perBand = expectedSample(bands, order, true, oblique);
            const auto expect = [](const float* samples, size_t index, const auto& expected) {
                EXPECT_THAT(floats(samples + index * expected.size(), expected.size()),
                            Pointwise(FloatNear(1e-4f), expected));
            };
            expect(other.partitionedIR.partitions[2].bins, 6, shared);
            expect(other.binnedIR.bins, 1, perBand);
            expect(other.earlyIR.sample(*other.earlyIR.entries.find(7, 7)), 0, perBand);
        }
    // The pairs of the loop are gone and must have given their blocks back. The fixture's own pair
    // was never used.
    EXPECT_EQ(pool.usedBytes(), 0u);
}

TEST_F(PairRecords, MergeThePathsOfOneKeyIntoOneEarlyReflection) {
    pair.asyncDirectIR.minDelay = 0.05f;
    pair.setSmoothingWeight(0.25f);
    pair.updateCount = 3;
    contribute<4>(pair, 1.0f, ahead, 0.06f, 99);
    pair.updateCount = 4;
    contribute<4>(pair, 3.0f, ahead, 0.08f, 99);

    ASSERT_EQ(pair.earlyIR.entries.size(), 1u);
    const EarlyIR::Entry& entry = *pair.earlyIR.entries.find(99, 99);
    EXPECT_THAT(floats(pair.earlyIR.sample(entry), 4), Each(1.0f));
    EXPECT_NEAR(entry.delaySum / 4.0f, 0.025f, 1e-7f); // (1 × 0.01 + 3 × 0.03) ÷ 4
    EXPECT_EQ(entry.pathKey, 99u);
    EXPECT_EQ(entry.lastUpdate, 4u);

    EXPECT_TRUE(pair.partitionedIR.partitions.isEmpty());
    // The later path came 0.03 × 44100 = 1323 samples after the direct sound, so the histogram
    // reaches into its second bin, though none of the energy goes there.
    ASSERT_EQ(pair.binnedIR.binCount, 2u);
    EXPECT_THAT(floats(pair.binnedIR.bins, 2 * 20), Each(0.0f));
}

TEST_F(PairRecords, GiveEachEarlyReflectionASampleOfItsOwn) {
    const auto addKeys = [&](uint32_t first, uint32_t last) {
        for (uint32_t key = first; key <= last; ++key)
            contribute<4>(pair, float(key), ahead, 0.01f, key);
    };
    const auto removeOddKeys = [&] {
        for (auto entry = pair.earlyIR.entries.begin(); entry != std::default_sentinel; ++entry)
            if (entry.key() % 2) pair.earlyIR.remove(entry);
    };
    const auto expectEntries = [&](uint32_t count) {
        EXPECT_EQ(pair.earlyIR.entries.size(), count);
        for (const auto [key, entry] : pair.earlyIR.entries)
            EXPECT_EQ(earlySample(key)[0], float(key));
    };
    addKeys(1, 100);
    removeOddKeys();
    addKeys(101, 200);
    // 50 even keys are left of the first hundred, and 100 are new. If a new entry shared its
    // sample with a surviving one, the energy wouldn't equal the key.
    expectEntries(150);
    removeOddKeys();
    pair.resetIndirectIR();
    addKeys(1, 200);
    expectEntries(200);
}

TEST_F(PairRecords, KeepTheHistogramWhenItGrowsAndForgetWhatWasCutOff) {
    const auto middleOf = [](int bin) { return (float(bin) + 0.5f) * 1024.0f / 44100.0f; };
    contribute<4>(pair, 1.0f, ahead, middleOf(3));
    contribute<4>(pair, 2.0f, ahead, middleOf(63));
    EXPECT_EQ(pool.usedBytes(), 64u * 80u);
    contribute<4>(pair, 3.0f, ahead, middleOf(64));
    // Bin 64 is one more than fits, so the room doubles. A bin's 80 bytes are 4 energies and 4 × 4
    // harmonics.
    EXPECT_EQ(pool.usedBytes(), 128u * 80u);
    EXPECT_THAT(histogramEnergy(63), Each(2.0f));

    // Shortens the histogram without clearing anything. When it grows again, bin 63 must be 0, and
    // bin 64 must hold 5 and not 3 + 5.
    pair.binnedIR.binCount = 4;
    contribute<4>(pair, 5.0f, ahead, middleOf(64));
    EXPECT_THAT(histogramEnergy(3), Each(1.0f));
    EXPECT_THAT(histogramEnergy(63), Each(0.0f));
    EXPECT_THAT(histogramEnergy(64), Each(5.0f));
    EXPECT_TRUE(pair.partitionedIR.partitions.isEmpty()) << "only partitioned pairs have them";
}

TEST_F(PairRecords, DropDelaysThatAreNotFiniteAndPutEarlyOnesFirst) {
    using Limits = std::numeric_limits<float>;
    pair.mode = Mode::partitioned;
    pair.asyncDirectIR.minDelay = 0.5f;
    for (const float delay : {Limits::quiet_NaN(), Limits::infinity(), -Limits::infinity()})
        for (const uint32_t key : {0u, 1u}) contribute<4>(pair, 1.0f, ahead, delay, key);
    EXPECT_EQ(pool.usedBytes(), 0u);
    EXPECT_TRUE(pair.earlyIR.entries.isEmpty());

    // This is earlier than the smallest delay of 0.5 s, so it counts as arriving with it, in bin
    // 0.
    contribute<4>(pair, 1.0f, ahead, 0.1f);
    EXPECT_EQ(pair.partitionedIR.length, 1u);
    EXPECT_THAT(histogramEnergy(0), Each(1.0f));
}

TEST_F(PairRecords, SendEachPathOfABatchToItsOwnPair) {
    PropagationPair second(pool, pair.format);
    second.asyncDirectIR.minDelay = 1.0f;
    PropagationPair* const pairs[] = {&pair, &second};
    OpaqueBuffer<> batch;
    batch.add(PropagationPathContribution<4>{2.0f, ahead, 1.0f, 1, 0});
    batch.add(PropagationPathContribution<4>{3.0f, ahead, 1.0f, 0, 0});
    outputPathContributions(batch, pairs);

    EXPECT_EQ(second.binnedIR.binCount, 1u);
    EXPECT_EQ(second.binnedIR.bins[0], 2.0f);
    // A delay of 1 s is 44100 ÷ 1024 = 43.07 bins here. In the second pair, whose smallest delay
    // is 1 s, it is bin 0.
    EXPECT_THAT(histogramEnergy(43), Each(3.0f));
}

TEST_F(PairRecords, ReturnTheirBlocksWhenTheyAreReset) {
    pair.mode = Mode::partitioned;
    for (int bin = 0; bin < 2 * 44100; bin += 256)
        contribute<4>(pair, 1.0f, ahead, float(bin) / 44100.0f);
    // Two seconds: 173 partitions of 512 × 32 bytes, and 128 bins of 80.
    EXPECT_EQ(pool.usedBytes(), 173u * 16384u + 10240u);

    pair.setSmoothingWeight(0.1f);
    pair.resetIndirectIR();
    EXPECT_EQ(pool.usedBytes(), 0u);
    EXPECT_EQ(pair.partitionedIR.length, 0u);
    contribute<4>(pair, 7.0f, ahead, 0.0f);
    // 7 and not 0.7: the reset undoes the pair's weight as well.
    EXPECT_THAT(histogramEnergy(0), Each(7.0f));
}

TEST(DirectIR, HoldsOnlyWhatRaysHaveBroughtSinceItWasPrepared) {
    const DirectionHarmonics<1> direction(ahead);
    const auto energies = [](const DirectIR& record) {
        // Bins that no ray reached stay 0 in the result, whatever the record holds for them.
        std::vector<float> result(record.binCount);
        record.forEachReachedBin([&](uint32_t i) { result[i] = record.bin(i)[0]; });
        return result;
    };
    DirectIR record, copy;
    record.prepare(4, 1, 10, 0.1f);
    for (const float metres : {0.25f, 0.1f, 0.95f, 4.0f, 1e30f})
        record.add<4, 1>(metres, 1.0f, direction);
    record.minDelay = 0.5f;
    copy = record;
    // Bins are 0.1 m wide, so 0.1 m falls into bin 1 and 0.25 m into bin 2. What lies beyond the
    // last bin is counted in it: 0.95, 4 and 1e30 m make 3.
    EXPECT_THAT(energies(copy), ElementsAre(0, 1, 1, 0, 0, 0, 0, 0, 0, 3));
    EXPECT_EQ(copy.minDelay, 0.5f);

    const AllocationCount allocations;
    record.prepare(4, 1, 10, 0.1f);
    record.add<4, 1>(2.0f, 5.0f, direction);
    // This round has the same sizes as the last, so it must manage with the memory that is there,
    // and show nothing more of bins 1 and 2.
    copy = record;
    EXPECT_EQ(allocations.sinceStart(), 0u);
    EXPECT_THAT(energies(copy), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0, 5));

    record.reset();
    copy = record;
    EXPECT_EQ(copy.binCount, 0u);
    EXPECT_EQ(copy.reachedBins, 0u);
    EXPECT_EQ(copy.minDelay, 0.0f);
}

} // namespace
} // namespace qeva
