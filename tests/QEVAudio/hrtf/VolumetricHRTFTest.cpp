/*
 * Renders sources with a radius, which are heard from a wide cap of directions or, once they
 * enclose the head, from all around. Some tests change global settings that other tests in the
 * program share, and put them back at the end.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "QEVAudio/hrtf/HRTF.h"
#include "QEVAudio/hrtf/UnitHRTFDataSet.h"

namespace QevHQ {
namespace {

HRTFResult render(QEV::Vector3<float> position, float radius,
                  const HRTFDataSet& set = builtInHRTFDataSet(48000)) {
    HRTFConfig config;
    config.sourceRadius = radius;
    HRTFResult result;
    HRTF(set, 48000).getHRTFInternal(position, config, result);
    return result;
}

double energy(const float (&response)[kHrtfLengthDefault]) {
    double sum = 0;
    for (const float sample : response) sum += sample * sample;
    return sum;
}

TEST(VolumetricHRTF, SurroundsTheHeadAsItGrows) {
    double previous = 100;
    // The source is 5 m away, so at 5 the head touches its surface and beyond that it is inside.
    for (const float radius : {0.01f, 4.0f, 5.0f, 10.0f, 1e6f}) {
        const HRTFResult result = render({5, 0, 0}, radius);
        const double ratio = energy(result.hrir[1]) / energy(result.hrir[0]);
        EXPECT_LT(ratio, previous) << radius;
        previous = ratio;
    }
    EXPECT_NEAR(previous, 1, 1e-3);
    // At radius 10 the head is halfway to the centre, so the far ear's delay falls from 34 to
    // halfway towards 17.
    EXPECT_EQ(render({5, 0, 0}, 10).delays[0], 26) << "Half of the delay between the ears";
}

TEST(VolumetricHRTF, PointsKeepTheirDirection) {
    // Front left: front 0.8, left 0.6.
    const HRTFResult point = render({-6, 0, 8}, 0.1f), inside = render({-6, 0, 8}, 20);
    // Coefficient 1 points left and 3 to the front.
    EXPECT_NEAR(point.shCoefficients[1], 0.6, 1e-5);
    EXPECT_NEAR(point.shCoefficients[3], 0.8, 1e-5);
    // Half a sphere leaves ⅔ of the first order, half the way to the centre half of that.
    EXPECT_NEAR(inside.shCoefficients[0], 1, 1e-5);
    // 0.6 * ⅔ * ½ = 0.2.
    EXPECT_NEAR(inside.shCoefficients[1], 0.2, 1e-5);
}

TEST(VolumetricHRTF, CapsWeighHarmonicsByTheLegendreIntegral) {
    // c is where the cap's rim lies on the Legendre polynomial's axis, and 1 is its middle. For c
    // = 0 the halved integrals are 1/4 at order 0 and 1/6 at order 1, the ⅔ that half a sphere
    // leaves.
    for (const double c : {0.0, 0.5, 0.999}) {
        for (int n = 0; n <= 8; ++n) {
            double integral = 0;
            constexpr int steps = 2000;
            for (int i = 0; i < steps; ++i) {
                const double x = (i + 0.5) / steps; // from the rim to the middle
                integral += x * std::legendre(n, c + (1 - c) * x) / steps;
            }
            EXPECT_NEAR(shSphereIntegral(n, float(c)), integral / 2, 1e-6) << n << " " << c;
        }
    }
}

TEST(VolumetricHRTF, FollowsTheApplicationsSettings) {
    // An order below 0 leaves nothing that tells the ears apart, and one that is too high acts as
    // a usable one.
    HRTF_SphericalHarmonicOrder = -3;
    const HRTFResult everywhere = render({5, 0, 0}, 0.1f);
    EXPECT_TRUE(std::ranges::equal(everywhere.hrir[0], everywhere.hrir[1]));
    HRTF_SphericalHarmonicOrder = 99;
    const HRTFResult right = render({5, 0, 0}, 0.1f);
    EXPECT_GT(energy(right.hrir[1]), 10 * energy(right.hrir[0]));
    // EXPECT goes on after a failure, so this line is reached and later tests find the usual
    // order.
    HRTF_SphericalHarmonicOrder = kMaxShOrder;

    HRTF_ModeSHMangitudeEnabled = 0;
    // With the mode off, the radius has no effect.
    EXPECT_TRUE(std::ranges::equal(render({5, 0, 0}, 10).hrir[0], render({5, 0, 0}, 0).hrir[0]));
    HRTF_ModeSHMangitudeEnabled = 1;
}

TEST(VolumetricHRTF, IsSilentWithoutUsableMagnitudes) {
    UnitHRTFDataSet unit;
    // First the usable case: flat magnitudes give a lone 1 at tap 0.
    const HRTFResult result = render({5, 0, 0}, 1, unit.set);
    EXPECT_NEAR(result.hrir[0][0], 1, 1e-5);
    EXPECT_NEAR(energy(result.hrir[0]), 1, 1e-5);

    // Large enough for the longest length below in all 162 rows, so no length reads beyond the
    // table.
    std::vector<float> magnitudes(size_t(2 * 81) * 8112, 1.0f);
    unit.set.shMagnitudes = magnitudes.data();
    for (const int length : {0, 1, 100, 224, 8112}) {
        unit.set.shMagnitudeLength = length;
        EXPECT_EQ(energy(render({5, 0, 0}, 1, unit.set).hrir[0]), 0) << length;
    }
}

} // namespace
} // namespace QevHQ
