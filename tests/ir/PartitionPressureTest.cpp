/*
 * Checks how the energy and directions of a partition become pressure and harmonic weights for
 * each sample. A test fills bins and random numbers, calls prepare, and then reads single samples;
 * early reflections are added only after prepare, on top of its output. The random numbers serve
 * twice: number s gives sample s its pressure, and the row of sample s gives it a random
 * direction.
 */
#include "ir/PartitionPressure.h"

#include <gmock/gmock.h>

#include <memory>

#include "ir/HandFedPair.h"

using namespace qeva;
using math::Vector4;
using testing::FloatNear;
using testing::Pointwise;

namespace {

template <size_t L>
struct Partition {
    using Pressure = PartitionPressure<4, L>;

    bool prepare(size_t count = 512) { return pressure.prepare(bins, noise, count); }

    std::vector<float> weights(size_t sample) const {
        std::vector<float> values;
        for (const auto& row : pressure.shWeights) values.push_back(row[sample]);
        return values;
    }
    std::vector<float> bandPressure(size_t sample) const {
        const auto& bands = pressure.bandPressure[sample];
        return {bands[0], bands[1], bands[2], bands[3]};
    }

    typename Pressure::Bin bins[512];
    // Room for 36 channels, as many as order 5 has. Vectors are stored here directly, hence the
    // alignment.
    alignas(16) float noise[512 * 36] = {};
    Pressure pressure;
};

auto isNear(std::vector<float> expected) { return Pointwise(FloatNear(1e-5f), expected); }

} // namespace

// All values are worked out on paper. The bins are neighbours, so they share their lanes.
TEST(PartitionPressure, ScattersOnlyDiffuseBins) {
    const struct {
        const char* what;
        float energyScale;
        Vector4 weights, random;
        std::vector<float> expected;
    } cases[] = {
        {"diffuse",
         1,
         {1.12838f, 0, 0, -0.97721f},
         {9, 0.6f, -0.3f, 0.9f},
         {0.28209f, 0.23439f, -0.11720f, 0.19508f}},
        {"one direction",
         1,
         {1.12838f, 0, 0, -1.95441f},
         {9, 0.6f, -0.3f, 0.9f},
         {0.28209f, 0, 0, -0.48860f}},
        {"a short vector isn't lengthened",
         1,
         {1.12838f, 0, 0, 0},
         {9, 0.1f, 0.2f, -0.1f},
         {0.28209f, 0.1f, 0.2f, -0.1f}},
        {"silent", 0, {0, 0, 0, 0}, {9, 0.6f, -0.3f, 0.9f}, {0, 0, 0, 0}},
        {"no vector at all", 1, {1.12838f, 0, 0, 0}, {9, 0, 0, 0}, {0.28209f, 0, 0, 0}},
        {"no channel 0", 1, {0, 2, 0, 0}, {9, 0.6f, -0.3f, 0.9f}, {0, 0.5f, 0, 0}},
    };
    // On the heap because of its size: the random numbers alone take 72 KB.
    const auto partition = std::make_unique<Partition<1>>();
    for (size_t i = 0; i < std::size(cases); ++i) {
        // The bands add up to 4, which the weights are divided by: 1.12838 / 4 = 0.28209.
        partition->bins[i].energy = fourBands(0.5f, 0.5f, 1, 2) * cases[i].energyScale;
        partition->bins[i].harmonics.groups[0] = cases[i].weights;
        cases[i].random.store(partition->noise + 4 * i);
    }
    EXPECT_TRUE(partition->prepare(std::size(cases)));
    for (size_t i = 0; i < std::size(cases); ++i)
        EXPECT_THAT(partition->weights(i), isNear(cases[i].expected)) << cases[i].what;
    // Pressure is the root of the energy times random number 2, which is the third lane of the
    // first case, -0.3. Band 3 gives √2 × -0.3 = -0.42426.
    EXPECT_THAT(partition->bandPressure(2), isNear({-0.21213f, -0.21213f, -0.3f, -0.42426f}));
}

TEST(PartitionPressure, TakesRandomDirectionsAtThePaddedStride) {
    const auto partition = std::make_unique<Partition<2>>();
    partition->bins[5].energy = 0.25f;
    partition->bins[5].harmonics[0] = 0.282095f;
    // Nine channels are padded to twelve floats. With rows of nine, sample 5 would start at 45
    // instead of 60 and find zeros.
    float* const random = partition->noise + 5 * 12;
    std::fill_n(random, 12, 0.9f);
    random[8] = -0.9f;
    partition->prepare();

    // Nine harmonics of one size have the squared length 9 / 4π of a single direction.
    std::vector<float> expected(9, 0.282095f);
    expected[8] = -expected[8];
    EXPECT_THAT(partition->weights(5), isNear(expected));
}

TEST(PartitionPressure, AddsReflectionsAndTurnsTowardsThemByEnergy) {
    const auto partition = std::make_unique<Partition<1>>();
    partition->bins[7].add(fourBands(1, 1, 4, 4), DirectionHarmonics<1>({1, 0, 0}));
    partition->noise[7] = -0.5f;
    partition->prepare();

    const auto add = [&](BandValues<4> energy, Vector4 direction) {
        FatIRSample<4, 1, true> reflection;
        reflection.add(energy, DirectionHarmonics<1>(direction));
        return partition->pressure.addEarlyReflection(7, reflection);
    };
    EXPECT_TRUE(add(fourBands(4, 4, 1, 1), {0, 1, 0}));
    EXPECT_TRUE(add(1, {0, 0, 1}));
    EXPECT_FALSE(add(0, {0, 0, 1}));
    // The bin starts with -0.5 times the root of its energies, so -0.5 and -1. The reflections add
    // their roots: -0.5 + 2 + 1 = 2.5 and -1 + 1 + 1 = 1.
    EXPECT_THAT(partition->bandPressure(7), isNear({2.5f, 2.5f, 1, 1}));
    // Each turn takes the reflection's share of the energy so far. The squared pressures sum to
    // 2.5, so the first gets 10 / 12.5 = 0.8. They then sum to 4.5, so the second gets 4 / 8.5 =
    // 0.47, and 0.47 × 0.4886 = 0.2299 in channel 2. The silent one changes nothing.
    EXPECT_THAT(partition->weights(7), isNear({0.28209f, -0.20694f, 0.22993f, -0.05174f}));
}
