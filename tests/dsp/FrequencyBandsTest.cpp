/*
 * Checks how a frequency range is divided into bands at equal ratios, and where the topmost upper
 * edge departs from that division.
 */
#include "dsp/FrequencyBands.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using qeva::FrequencyBands;

TEST(FrequencyBands, FourBandsHaveTheirPlaceInTheAudibleRange) {
    // 40 Hz × 375^((k + 0.5) / 4) and 40 Hz × 375^((k + 1) / 4), worked out in double precision.
    const float centres[] = {83.910f, 369.251f, 1624.911f, 7150.515f};
    const float upperEdges[] = {176.022f, 774.597f, 3408.658f, 20000.0f};

    // By the formula the last band would end at 15000 Hz, but its upper edge is 20000.
    const FrequencyBands bands(4, 40, 15000);
    ASSERT_EQ(bands.size(), 4u);
    for (size_t k = 0; k < 4; ++k) {
        EXPECT_NEAR(bands[k].centre, centres[k], 1e-5f * centres[k]);
        EXPECT_NEAR(bands[k].upperEdge, upperEdges[k], 1e-5f * upperEdges[k]);
    }
}

TEST(FrequencyBands, TopBandReachesItsCentreAbove20kHz) {
    const FrequencyBands one(1, 100, 10000);
    EXPECT_NEAR(one[0].centre, 1000, 0.01);
    EXPECT_EQ(one[0].upperEdge, 20000);

    // The top centre, 30000 × (4/3)^0.75, is about 37.2 kHz, so the edge moves up to it.
    const FrequencyBands high(2, 30000, 40000);
    EXPECT_EQ(high[1].upperEdge, high[1].centre);

    EXPECT_EQ(FrequencyBands(0, 40, 15000).size(), 0u);
}

} // namespace
