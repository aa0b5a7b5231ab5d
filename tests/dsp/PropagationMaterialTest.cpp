/*
 * Checks how spectra become reflection, scattering and transmission per band, and what medium a
 * material has inside. The expected averages depend on the edges that FrequencyBands lays out.
 * Materials are made in two ways: by the constructor with a fixed number of bands, and by
 * convertMaterial, which gets the number at run time and writes to an opaque record.
 */
#include "dsp/PropagationMaterial.h"

#include <gtest/gtest.h>

namespace {

using namespace qeva;

TEST(PropagationMaterial, AveragesOverEachBandFromZeroHertzOn) {
    AudioMaterial material;
    // On a straight line the average over a band is the value at its middle: for band 1, (176.0 +
    // 774.6) ÷ 2 = 475.3 Hz, which absorbs 0.02377. If band 0 began at 40 Hz instead of 0, it
    // would reflect 0.99460.
    material.absorption = {{0, 0}, {20000, 1}};
    const PropagationMaterial<4> converted(material, FrequencyBands(4, 40, 15000), false);
    // One minus the line in the middle of each band; the edges are 176.0, 774.6, 3408.7 and 20000
    // Hz.
    const float expected[] = {0.99560f, 0.97623f, 0.89542f, 0.41478f};
    for (size_t band = 0; band < 4; ++band)
        EXPECT_NEAR(converted.reflection[band], expected[band], 1e-5f);
}

TEST(PropagationMaterial, NeverMakesEnergy) {
    const AudioSpectrum none;
    const auto flat = [](float value) { return AudioSpectrum(value); };
    // Reflection is 1 minus the absorption, with both kept within 0 and 1. If reflection and
    // transmission exceed 1 together, both are divided by their sum: 0.8 + 0.5 = 1.3, and 0.8 ÷
    // 1.3 = 0.61538. A smaller sum is not scaled up, and scattering takes no part.
    const struct {
        const char* name;
        AudioSpectrum absorption, scattering, transmission;
        bool transmissionOn;
        float reflected, scattered, transmitted;
    } cases[] = {
        {"no points", none, none, none, true, 0.9f, 0.5f, 0},
        {"below 0", flat(-1), flat(-1), flat(-1), true, 1, 0, 0},
        {"above 1", flat(1.5f), flat(2), flat(3), true, 0, 1, 1},
        {"a sum of 1.3", flat(0.2f), flat(0.3f), flat(0.5f), true, 0.61538f, 0.3f, 0.38462f},
        {"a sum of 0.7", flat(0.6f), flat(0.3f), flat(0.3f), true, 0.4f, 0.3f, 0.3f},
        {"transmission off", flat(0.2f), flat(0.3f), flat(0.5f), false, 0.8f, 0.3f, 0},
    };
    for (const size_t bandCount : {4, 8, 12}) {
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << c.name << ", " << bandCount << " bands");
            OpaqueObject<> record;
            convertMaterial({c.absorption, c.scattering, c.transmission, {}},
                            FrequencyBands(bandCount, 40, 15000), c.transmissionOn, record);
            // The type in the record depends on the number of bands, so it has to be read with the
            // same number as a template argument.
            withBandCount(bandCount, [&]<size_t B>() {
                ASSERT_EQ(B, bandCount);
                const auto& converted = record.get<PropagationMaterial<B>>();
                for (size_t band = 0; band < B; ++band) {
                    EXPECT_NEAR(converted.reflection[band], c.reflected, 1e-5f);
                    EXPECT_NEAR(converted.scattering[band], c.scattered, 1e-5f);
                    EXPECT_NEAR(converted.transmission[band], c.transmitted, 1e-5f);
                }
                EXPECT_NEAR(converted.transmissionProbability, c.transmitted, 1e-5f);
            });
        }
    }
}

TEST(PropagationMaterial, HasAnInteriorOnlyWithTransmission) {
    const FrequencyBands bands(8, 40, 15000);
    const AudioMaterial material{{}, {}, AudioSpectrum(0.5f), {343, 1.2f, AudioSpectrum(10)}};

    const PropagationMedium<8> inside = PropagationMaterial<8>(material, bands, true).interior;
    EXPECT_NEAR(inside.attenuation[7], -0.575646f, 1e-6f); // 10 × ln 10 ÷ 40
    EXPECT_FLOAT_EQ(inside.impedance, 411.6f);
    EXPECT_FLOAT_EQ(inside.inverseSpeed, 0.0029154519f);
    EXPECT_EQ(inside.speed, 343);

    const PropagationMedium<8> closed = PropagationMaterial<8>(material, bands, false).interior;
    // Without transmission the interior is neutral, although the material describes one.
    EXPECT_EQ(closed.attenuation[7], 0);
    EXPECT_EQ(closed.impedance, 1);
    EXPECT_EQ(closed.inverseSpeed, 0);
    EXPECT_EQ(closed.speed, 0);
}

TEST(PropagationMedium, NeitherAmplifiesNorDividesByZero) {
    // A speed of 0 would have an infinite inverse, and a negative attenuation would turn the sign
    // of the exponent; both give 0.
    const PropagationMedium<4> medium({0, 1, AudioSpectrum(-5)}, FrequencyBands(4, 40, 15000));
    EXPECT_EQ(medium.attenuation[0], 0);
    EXPECT_EQ(medium.inverseSpeed, 0);
}

} // namespace
