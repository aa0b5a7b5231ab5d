/*
 * Checks that getDefaultMaterial overwrites a material that was already changed, its surface
 * values as well as its medium.
 */
#include "dsp/AudioMaterial.h"

#include <gtest/gtest.h>

namespace {

using qeva::AudioMaterial;
using qeva::AudioSpectrum;

TEST(AudioMaterial, DefaultReplacesWhatTheMaterialWas) {
    AudioMaterial material;
    material.absorption = AudioSpectrum(0.9f);
    material.transmission = AudioSpectrum(0.9f);
    material.changeCount = 2;
    AudioMaterial::getDefaultMaterial(material);

    EXPECT_EQ(material.absorption.getAverage(0, 176), 0.1f);
    EXPECT_EQ(material.scattering.getAverage(0, 176), 0.5f);
    EXPECT_EQ(material.transmission.getAverage(0, 176), 0.0f);
    // The count goes on from the old value instead of starting again, so whoever compares counts
    // sees that the material has changed.
    EXPECT_GT(material.changeCount, 2u);

    // Fresh water of 20 °C, one metre down, damps by its viscosity alone.
    EXPECT_NEAR(material.medium.speedOfSound, 1482.36, 0.005);
    EXPECT_NEAR(material.medium.density, 998.21, 0.005);
    ASSERT_EQ(material.medium.damping.size(), 32u);
    EXPECT_NEAR(material.medium.damping[31].value, 7.530e-5, 1e-8);
}

} // namespace
