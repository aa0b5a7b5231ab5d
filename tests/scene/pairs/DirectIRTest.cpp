/*
 * Adds two paths from opposite sides to a record of direct sound and checks the energies and mean
 * directions over its bins, including bands without usable energy. The sums are read after
 * normalize(), and reset() must empty them.
 */
#include "scene/pairs/DirectIR.h"

#include <gtest/gtest.h>

namespace qeva {
namespace {

TEST(DirectIR, TotalSumsTheEnergiesOfItsBinsAndWeightsTheirDirections) {
    DirectIR record;
    record.prepare(8, 1, 10, 0.1f);
    // Band 1 is silent, band 2 too faint for a reciprocal, and band 5 heard from +x alone.
    math::SIMDArray<float, 8> right = 3.0f, left = 1.0f;
    right[1] = left[1] = left[2] = left[5] = 0.0f;
    right[2] = 1e-40f;
    record.add<8, 1>(0.25f, right, DirectionHarmonics<1>({1, 0, 0}));
    record.add<8, 1>(4.0f, left, DirectionHarmonics<1>({-1, 0, 0}));
    record.normalize<8, 1>();

    // Band 0 gets 3 + 1 = 4, and (3 × −0.488603 + 0.488603) ÷ 4 = −0.244301 in channel 3. The
    // record is of order 1, so the channels that order 2 adds stay 0.
    const auto total = record.total<8, 2>();
    const struct {
        size_t band;
        float energy, channel0, channel3;
    } cases[] = {{0, 4, 0.282095f, -0.244301f},
                 {1, 0, 0, 0},
                 {2, 1e-40f, 0, 0},
                 {5, 3, 0.282095f, -0.488603f}};
    for (const auto& c : cases) {
        EXPECT_EQ(total.energy[c.band], c.energy);
        EXPECT_NEAR(total.harmonics[0][c.band], c.channel0, 1e-6f) << c.band;
        EXPECT_NEAR(total.harmonics[3][c.band], c.channel3, 1e-6f) << c.band;
        for (size_t k = 4; k < 9; ++k) EXPECT_EQ(total.harmonics[k][c.band], 0.0f);
    }

    record.reset();
    EXPECT_EQ((record.total<8, 1>().energy[0]), 0.0f);
}

} // namespace
} // namespace qeva
