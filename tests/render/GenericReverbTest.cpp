/*
 * Checks that a GenericReverb has four bands and a layout of two channels, and that its reverb,
 * once updated with its transform, has four channels.
 */
#include "render/GenericReverb.h"

#include <gtest/gtest.h>

namespace {

TEST(GenericReverb, IsReadyForFourBandsAndAFirstOrderField) {
    qeva::GenericReverb generic;
    EXPECT_EQ(generic.bands.size(), 4u);
    EXPECT_EQ(generic.layout.channelCount(), 2u);

    using BandVector = qeva::BandValues<4>;
    const BandVector fromEverywhere[4] = {0.2820948f};
    generic.reverb.updateParameters<4>(1.0f, 1.0f, fromEverywhere, generic.transform, 48000, 0.02f);
    EXPECT_EQ(generic.reverb.channels().size(), 4u);
}

} // namespace
