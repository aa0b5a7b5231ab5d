/*
 * Compares the speed of sound, density and damping that AudioMedium works out for air and water
 * with published or hand-calculated values, and checks what it does at its limits. Damping comes
 * as a spectrum in dB per metre, one point for each band.
 */
#include "dsp/AudioMedium.h"

#include <gtest/gtest.h>

namespace {

using qeva::AudioMedium;
using qeva::AudioSpectrum;

// With equal bounds and a single band, the spectrum has one point, at the frequency itself.
float airDampingAt(float frequency, float temperature, float pressure, float humidity) {
    return AudioMedium::getAirDamping(temperature, pressure, humidity, frequency, frequency, 1)[0]
        .value;
}

TEST(AudioMedium, AirOfARoom) {
    const AudioMedium air = AudioMedium::getAirMedium(20, 101.325f, 50, 20, 20000, 32);
    EXPECT_NEAR(air.speedOfSound, 343.99, 0.005);
    EXPECT_NEAR(air.density, 1.1989, 0.00005);
    ASSERT_EQ(air.damping.size(), 32u);
    // The points lie at the geometric middles of 32 equal steps from 20 to 20000 Hz. A step is a
    // factor of 1000^(1/32) = 1.241, so the first point is 20 × √1.241 = 22.28.
    EXPECT_NEAR(air.damping[0].frequency, 22.28, 0.005);
    EXPECT_NEAR(air.damping[31].frequency, 17953.7, 0.1);
    EXPECT_NEAR(airDampingAt(1000, 20, 101.325f, 50), 0.004665, 0.0000005);
}

TEST(AudioMedium, AirDampsAsThePublishedTableSays) {
    // ISO 9613-2, table 2: dB/km at the octave bands' exact centres, 1000 Hz × 10^(0.3 k),
    // rounded to two or three digits.
    const float frequencies[] = {501.19f, 1000, 1995.26f, 3981.07f, 7943.28f};
    const struct {
        float temperature, humidity, damping[5];
    } rows[] = {
        {10, 70, {1.9f, 3.7f, 9.7f, 32.8f, 117}},
        {30, 70, {3.1f, 7.4f, 12.7f, 23.1f, 59.3f}},
        {15, 20, {2.7f, 8.2f, 28.2f, 88.8f, 202}},
    };
    // The tolerance covers the table's rounding: 0.05 for values with one decimal, and for 117 it
    // grows to 0.05 + 0.468, enough for a last digit of whole dB.
    for (const auto& row : rows)
        for (size_t i = 0; i < 5; ++i)
            EXPECT_NEAR(
                1000 * airDampingAt(frequencies[i], row.temperature, 101.325f, row.humidity),
                row.damping[i], 0.05 + 0.004 * row.damping[i])
                << row.temperature << " °C, " << frequencies[i] << " Hz";
}

TEST(AudioMedium, AirUnderPressure) {
    EXPECT_NEAR(AudioMedium::getAirSpeedOfSound(20, 10000, 50), 369.292, 0.001);
    // Above some limit, more pressure changes nothing: the speed has reached it by 10000 kPa, the
    // damping by 1000.
    EXPECT_EQ(AudioMedium::getAirSpeedOfSound(20, 20000, 50),
              AudioMedium::getAirSpeedOfSound(20, 10000, 50));
    EXPECT_EQ(airDampingAt(1000, 20, 10000, 50), airDampingAt(1000, 20, 1000, 50));
}

TEST(AudioMedium, SeaWaterMeetsThePublishedCheckValues) {
    // UNESCO Technical Papers in Marine Science 44, 1983. Densities in kg/m³, speeds in m/s.
    const struct {
        // Pressure is in kPa above that at the surface, so 1e5 stands for 1000 bar.
        float temperature, salinity, pressure, density;
    } densities[] = {{5, 0, 0, 999.96675f}, {5, 35, 0, 1027.67547f}, {25, 35, 1e5f, 1062.53817f}};
    for (const auto& c : densities)
        EXPECT_FLOAT_EQ(AudioMedium::getWaterDensity(c.temperature, c.salinity, c.pressure),
                        c.density);
    EXPECT_NEAR(AudioMedium::getWaterSpeedOfSound(40, 40, 1e5f), 1731.995, 0.001);
}

TEST(AudioMedium, SeaWaterDamps) {
    // By hand, for 10 kHz at the surface, 10 °C, 35 ‰ and pH 8: 0.11989 dB/km by boric acid,
    // 0.83285 by magnesium sulphate, 0.03383 by viscosity.
    EXPECT_NEAR(AudioMedium::getWaterDamping(10, 35, 0, 8, 10000, 10000, 1)[0].value, 0.98657e-3,
                1e-8);
    // No bands give an empty spectrum, not a division by zero.
    EXPECT_TRUE(AudioMedium::getWaterDamping(10, 35, 0, 8, 20, 20000, 0).isEmpty());
}

TEST(AudioMedium, NeverHasANegativeSpeedOrDensity) {
    // Speed and density are raised to 0, while the damping is taken as given.
    const AudioMedium medium(-1, -2, AudioSpectrum(0.5f));
    EXPECT_EQ(medium.speedOfSound, 0);
    EXPECT_EQ(medium.density, 0);
    EXPECT_EQ(medium.damping.interpolate(1000), 0.5f);
}

} // namespace
