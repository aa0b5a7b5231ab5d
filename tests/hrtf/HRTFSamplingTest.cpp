/*
 * Converts sets of harmonics to sampled sets with convertToSampled. One test compares the result
 * with a direct sum over the harmonics in each direction, the other checks how many directions a
 * coefficient count and a minimum order lead to.
 */
#include "hrtf/HarmonicSets.h"

using namespace qeva;

namespace {

TEST(HRTFSampling, HearsTheHarmonicsInEvenDirections) {
    const HRTF original = randomHarmonicSet(3, HRTF::Domain::LogMagnitude);
    HRTF::ThreadLocalData scratch;
    HRTF sampled;
    ASSERT_TRUE(original.convertToSampled(sampled, scratch));
    EXPECT_EQ(sampled.representation(), HRTF::Representation::Sampled);
    EXPECT_EQ(sampled.domain(), HRTF::Domain::LogMagnitude);
    EXPECT_EQ(sampled.sampleRate(), 48000.0f);
    const HRTF::Shell& shell = sampled.shell(0);
    ASSERT_EQ(shell.sampleCount, 24u);
    for (size_t s = 0; s < shell.sampleCount; ++s) {
        EXPECT_EQ(shell.directions[s], evenDirections(3)[s]);
        for (const size_t ear : {0, 1}) {
            // A length of 32 has 32 / 2 + 1 = 17 bins in this domain, so 0 and 16 are the first
            // and the last.
            for (const int k : {0, 16})
                EXPECT_NEAR(shell.filter(ear, s)[k],
                            atDirection(original, ear, k, shell.directions[s]), 1e-5);
            EXPECT_NEAR(shell.delays.row(ear)[s],
                        atDirection(original, ear, -1, shell.directions[s]), 1e-5);
        }
    }
}

TEST(HRTFSampling, TakesAsManyDirectionsAsTheOrdersNeed) {
    // The higher of the set's own order and the minimum decides: 16 coefficients are order 3, so a
    // minimum of 2 still gives 24 directions, while 5 gives 70. Without coefficients there are no
    // directions, whatever the minimum, and even SIZE_MAX ends at 240.
    const struct {
        size_t coefficients, minimumOrder, directions;
    } cases[] = {{0, 9, 0},   {1, 0, 6},    {5, 0, 6},     {16, 2, 24},
                 {16, 5, 70}, {16, 9, 204}, {169, 0, 240}, {4, SIZE_MAX, 240}};
    for (const auto& c : cases) {
        HRTF set(1, 4, 48000.0f, HRTF::Representation::SphericalHarmonics, HRTF::Domain::Time);
        HRTF::Shell& shell = set.editShell(set.addShell(1.0f, c.coefficients));
        std::fill_n(shell.filters.data(), shell.filters.size(), 1.0f);
        HRTF::ThreadLocalData scratch;
        HRTF sampled;
        ASSERT_TRUE(set.convertToSampled(sampled, scratch, c.minimumOrder));
        EXPECT_EQ(sampled.shell(0).sampleCount, c.directions) << c.coefficients;
    }
}

} // namespace
