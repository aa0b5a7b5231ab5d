/*
 * Checks that MinimumPhaseDesigner turns magnitudes alone into the filter whose energy comes
 * first. The magnitudes are taken from a known two-tap filter, which then has to come back tap by
 * tap.
 */
#include "QEVAudio/signal/MinimumPhase.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace QevHQ {
namespace {

/// 1 + z⁻¹ ÷ 2 has its zero inside the unit circle; its mirror image 1 ÷ 2 + z⁻¹ sounds alike but
/// comes later.
TEST(MinimumPhaseDesigner, FindsTheEarliestFilterWithTheMagnitudes) {
    for (const int length : {48, 128, 256}) {
        MinimumPhaseDesigner designer(length);
        ASSERT_TRUE(designer) << length;
        // One magnitude for each bin from zero to half the sampling rate, both included: here they
        // fall from 1.5 to 0.5.
        Samples magnitudes(length / 2 + 1);
        for (int k = 0; k <= length / 2; ++k) {
            magnitudes[k] =
                float(std::abs(1.0 + std::polar(0.5, -2 * std::numbers::pi * k / length)));
        }
        // Ten taps more than the design length, all filled with 9, show that design() pads the
        // rest with zeros.
        Samples filter(length + 10, 9.0f);
        designer.design(magnitudes.data(), filter.data(), length + 10);
        for (int i = 0; i < length + 10; ++i) {
            EXPECT_NEAR(filter[i],
                        i == 0   ? 1.0f
                        : i == 1 ? 0.5f
                                 : 0.0f,
                        2e-6)
                << length << " tap " << i;
        }
    }
}

TEST(MinimumPhaseDesigner, SilenceStaysSilent) {
    MinimumPhaseDesigner designer(128);
    // With zeros at every bin the result has to be exactly zero. A NaN would fail the comparison
    // too.
    const Samples magnitudes(65);
    Samples filter(128, 9.0f);
    designer.design(magnitudes.data(), filter.data(), 128);
    EXPECT_EQ(filter, Samples(128));
}

} // namespace
} // namespace QevHQ
