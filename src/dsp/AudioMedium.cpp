/*
 * Computes the speed of sound, the density and the frequency-dependent damping of air and water
 * from published formulas. The functions for a whole medium call one function for each of these
 * three and pass the results to the constructor; for water, the depth is first turned into the
 * pressure that speed and density need. Temperatures are in °C, pressures in kPa and frequencies
 * in Hz, and each formula converts them to its own units. Nothing is stored between calls.
 */
#include "dsp/AudioMedium.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "dsp/FrequencyBands.h"

namespace qeva {

namespace {

constexpr double kelvinAtZeroCelsius = 273.15;
constexpr float standardGravity = 9.81f; // m/s²

/// c0 + c1 x + c2 x² + ...
double polynomial(double x, std::initializer_list<double> coefficients) {
    double sum = 0;
    // Horner's scheme, from the highest power down, which needs no powers of x. With x = 2 and {1,
    // 2, 3} the sum goes 3, 8, 17, which is 1 + 2·2 + 3·4.
    for (auto c = std::rbegin(coefficients); c != std::rend(coefficients); ++c) sum = sum * x + *c;
    return sum;
}

double celsiusAboveAbsoluteZero(float temperature) {
    // Keeps the kelvin that callers derive from going below 0: −300 becomes −273.15.
    return std::clamp<double>(temperature, -kelvinAtZeroCelsius, 100000);
}

// Evaluates the formula in double at the centre of each band and stores one point for it, so the
// spectrum holds the curve only at those frequencies.
template <typename Formula>
AudioSpectrum sampleDamping(float low, float high, size_t points, Formula formula) {
    AudioSpectrum damping;
    for (const FrequencyBands::Band& band : FrequencyBands(points, low, high))
        damping.addPoint(band.centre, float(formula(double(band.centre))));
    return damping;
}

} // namespace

// Negative speeds and densities become 0. So does NaN, because 0.0f is the first argument:
// std::max returns that one when the comparison is false.
AudioMedium::AudioMedium(float speedOfSound, float density, AudioSpectrum damping)
    : damping(std::move(damping)),
      speedOfSound(std::max(0.0f, speedOfSound)),
      density(std::max(0.0f, density)) {}

// Humidity is in percent. The points are spread over the bands between low and high, and only the
// damping depends on them.
AudioMedium AudioMedium::getAirMedium(float temperature, float pressure, float humidity, float low,
                                      float high, size_t points) {
    return {getAirSpeedOfSound(temperature, pressure, humidity),
            getAirDensity(temperature, pressure, humidity),
            getAirDamping(temperature, pressure, humidity, low, high, points)};
}

// Cramer's equation of 1993 for humid air, with the signs of its last three terms turned round:
// beyond the one atmosphere that it was fitted to, the speed then rises with the pressure, as it
// does in compressed air.
float AudioMedium::getAirSpeedOfSound(float temperature, float pressure, float humidity) {
    const double t = celsiusAboveAbsoluteZero(temperature);
    const double p = std::clamp<double>(pressure, 0, 10000) * 1000; // Pa
    const double kelvin = t + kelvinAtZeroCelsius;

    // Saturation pressure of water vapour in Pa, about 2339 at 20 °C.
    const double saturationPressure = std::exp(
        1.2378847e-5 * kelvin * kelvin - 0.019121315 * kelvin + 33.93711 - 6343.1646 / kelvin);
    const double enhancement = 1.00062 + 3.1415929e-8 * p + 5.6e-7 * t * t;
    // Relative humidity times saturation pressure is the vapour's partial pressure, and its share
    // of the whole is the mole fraction. At 20 °C, 50 % and 101.325 kPa that is about 0.0116.
    const double vapour = // mole fractions
        std::clamp<double>(humidity, 0, 100) / 100 * enhancement * saturationPressure / p;
    const double carbonDioxide = 0.0004;

    // The first polynomial is the speed in dry air at temperature t, and the rest are corrections.
    // For the example above it gives 343.35 m/s, and the vapour adds about 0.63.
    return float(polynomial(t, {331.5024, 0.603055, -0.000528}) +
                 polynomial(t, {51.471935, 0.1495874, -0.000782}) * vapour +
                 polynomial(t, {-1.82e-7, 3.73e-8, -2.93e-10}) * p +
                 polynomial(t, {-85.20931, -0.228525, 5.91e-5}) * carbonDioxide -
                 2.835149 * vapour * vapour + 2.15e-13 * p * p -
                 29.179762 * carbonDioxide * carbonDioxide - 0.000486 * vapour * p * carbonDioxide);
}

// Dry air and vapour as ideal gases. The vapour's pressure is the saturation pressure at the dew
// point, by Herman Wobus' polynomial.
float AudioMedium::getAirDensity(float temperature, float pressure, float humidity) {
    const double t = temperature;
    const double p = std::clamp<double>(pressure, 0, 10000) * 1000; // Pa
    const double kelvin = t + kelvinAtZeroCelsius;

    // At 100 % the power is 1 and the dew point equals the temperature. At 20 °C and 50 % it is
    // about 9.2 °C.
    const double dewPoint = 0.1 * t + (0.9 * t + 112) * std::pow(humidity / 100.0, 0.125) - 112;
    const double wobus = polynomial(
        dewPoint, {0.99999684, -0.0090826955, 7.873617e-5, -6.111796e-7, 4.3884185e-9,
                   -2.9883884e-11, 2.1874425e-13, -1.7892322e-15, 1.1112018e-17, -3.099457e-20});
    const double vapourPressure = 610.78 / std::pow(wobus, 8);
    // Each gas has its own specific gas constant and its part of the pressure. Vapour is the
    // lighter one, so humid air is less dense: at 20 °C and 101.325 kPa about 1.199 kg/m³ with 50
    // % humidity, and 1.204 without vapour.
    return float(vapourPressure / (461.4964 * kelvin) + (p - vapourPressure) / (287.0531 * kelvin));
}

// ISO 9613-1: losses by friction and heat, and by the relaxation of oxygen and nitrogen, which
// water vapour speeds up.
AudioSpectrum AudioMedium::getAirDamping(float temperature, float pressure, float humidity,
                                         float low, float high, size_t points) {
    const double kelvin = celsiusAboveAbsoluteZero(temperature) + kelvinAtZeroCelsius;
    const double warmth = kelvin / 293.15; // 1 at 20 °C
    const double atmospheres = std::clamp<double>(pressure, 0, 1000) / 101.325;
    // As a fraction of one atmosphere, so that the humidity's percent carry over to the next line:
    // 50 % at 20 °C and one atmosphere gives about 1.15 % of vapour.
    const double saturation =
        std::pow(10, -6.8346 * std::pow(kelvinAtZeroCelsius / kelvin, 1.261) + 4.6151);
    const double vapour = std::clamp<double>(humidity, 0, 100) * saturation / atmospheres; // %

    const double oxygenRelaxation = // Hz
        atmospheres * (24 + 40400 * vapour * (0.02 + vapour) / (0.391 + vapour));
    const double nitrogenRelaxation =
        atmospheres / std::sqrt(warmth) *
        (9 + 280 * vapour * std::exp(-4.170 * (std::pow(warmth, -1.0 / 3) - 1)));

    const double friction = 1.84e-11 / atmospheres * std::sqrt(warmth);
    const double oxygen = std::pow(warmth, -2.5) * 0.01275 * std::exp(-2239.1 / kelvin);
    const double nitrogen = std::pow(warmth, -2.5) * 0.1068 * std::exp(-3352 / kelvin);

    return sampleDamping(low, high, points, [&](double f) {
        // 8.686 turns nepers into decibels, so the result is in dB/m. Well below its relaxation
        // frequency a gas's loss grows with f²; well above it, f² cancels out and the loss levels
        // off.
        return 8.686 * f * f *
               (friction + oxygen / (oxygenRelaxation + f * f / oxygenRelaxation) +
                nitrogen / (nitrogenRelaxation + f * f / nitrogenRelaxation));
    });
}

// Salinity is in parts per thousand and depth in metres. The damping takes the depth itself, not
// the pressure derived from it.
AudioMedium AudioMedium::getWaterMedium(float temperature, float salinity, float depth, float pH,
                                        float low, float high, size_t points) {
    const float pressure = getWaterPressure(temperature, salinity, depth, standardGravity);
    return {getWaterSpeedOfSound(temperature, salinity, pressure),
            getWaterDensity(temperature, salinity, pressure),
            getWaterDamping(temperature, salinity, depth, pH, low, high, points)};
}

// Density depends on the pressure that is sought: the second round uses the first one's.
float AudioMedium::getWaterPressure(float temperature, float salinity, float depth, float gravity) {
    // Only a first guess for the density. The result leaves out the atmosphere above the water:
    // depth 0 gives 0, and 1 m of fresh water at 20 °C about 9.8 kPa.
    float pressure = 101.325f;
    for (int round = 0; round < 2; ++round)
        pressure = getWaterDensity(temperature, salinity, pressure) * gravity * depth / 1000;
    return pressure;
}

// Chen and Millero's equation of 1977, as UNESCO published it in 1983.
float AudioMedium::getWaterSpeedOfSound(float temperature, float salinity, float pressure) {
    const double t = temperature;
    const double s = salinity;
    const double bars = pressure / 100.0;

    // The inner polynomials in t are the coefficients of the outer one in bars. At 0 bar only the
    // first remains, so pure water at 0 °C gives 1402.388 m/s.
    const double pure = polynomial(
        bars, {polynomial(t, {1402.388, 5.03711, -5.80852e-2, 3.3420e-4, -1.47800e-6, 3.1464e-9}),
               polynomial(t, {0.153563, 6.8982e-4, -8.1788e-6, 1.3621e-7, -6.1185e-10}),
               polynomial(t, {3.1260e-5, -1.7107e-6, 2.5974e-8, -2.5335e-10, 1.0405e-12}),
               polynomial(t, {-9.7729e-9, 3.8504e-10, -2.3643e-12})});
    const double a = polynomial(
        bars, {polynomial(t, {1.389, -1.262e-2, 7.164e-5, 2.006e-6, -3.21e-8}),
               polynomial(t, {9.4742e-5, -1.2580e-5, -6.4885e-8, 1.0507e-8, -2.0122e-10}),
               polynomial(t, {-3.9064e-7, 9.1041e-9, -1.6002e-10, 7.988e-12}),
               polynomial(t, {1.100e-10, 6.649e-12, -3.389e-13})});
    const double b =
        polynomial(t, {-1.922e-2, -4.42e-5}) + polynomial(t, {7.3637e-5, 1.7945e-7}) * bars;
    const double d = 1.727e-3 - 7.9836e-6 * bars;
    // Salinity enters with the powers 1, 1.5 and 2. In fresh water these terms vanish and the pure
    // water's speed is left.
    return float(pure + a * s + b * s * std::sqrt(s) + d * s * s);
}

// UNESCO's equation of state of 1980 (EOS-80).
float AudioMedium::getWaterDensity(float temperature, float salinity, float pressure) {
    const double t = temperature;
    const double s = salinity;
    const double s15 = s * std::sqrt(s);
    const double bars = pressure / 100.0;

    // At the surface; what exceeds 1000 kg/m³.
    const double surplus =
        polynomial(t,
                   {-0.157406, 6.793952e-2, -9.095290e-3, 1.001685e-4, -1.120083e-6, 6.536332e-9}) +
        polynomial(t, {8.24493e-1, -4.0899e-3, 7.6438e-5, -8.2467e-7, 5.3875e-9}) * s +
        polynomial(t, {-5.72466e-3, 1.0227e-4, -1.6546e-6}) * s15 + 4.8314e-4 * s * s;

    // The water's resistance to compression, again a polynomial in bars whose coefficients depend
    // on temperature and salinity.
    const double bulkModulus = polynomial( // bar
        bars, {polynomial(t, {19652.21, 148.4206, -2.327105, 1.360477e-2, -5.155288e-5}) +
                   polynomial(t, {54.6746, -0.603459, 1.09987e-2, -6.1670e-5}) * s +
                   polynomial(t, {7.944e-2, 1.6483e-2, -5.3009e-4}) * s15,
               polynomial(t, {3.239908, 1.43713e-3, 1.16092e-4, -5.77905e-7}) +
                   polynomial(t, {2.2838e-3, -1.0981e-5, -1.6078e-6}) * s + 1.91075e-4 * s15,
               polynomial(t, {8.50935e-5, -6.12293e-6, 5.2787e-8}) +
                   polynomial(t, {-9.9348e-7, 2.0816e-8, 9.1697e-10}) * s});

    // Equals (1000 + surplus) / (1 − bars / bulkModulus), rearranged to give the excess over 1000.
    // At 0 bar just the surplus is added: fresh water at 20 °C has about −1.79, hence 998.2 kg/m³.
    return float(1000 + (surplus * bulkModulus + 1000 * bars) / (bulkModulus - bars));
}

// Ainslie and McColm's formula of 1998: the relaxation of boric acid and of magnesium sulphate, and
// the viscosity of the water. It works in kHz, km and dB/km.
AudioSpectrum AudioMedium::getWaterDamping(float temperature, float salinity, float depth, float pH,
                                           float low, float high, size_t points) {
    const double t = temperature;
    const double saltiness = salinity / 35.0; // 1 in the open sea
    const double kilometres = depth / 1000.0;

    // Relaxation frequencies in kHz. Without salt this one is 0, and so are both strengths below,
    // which leaves viscosity as the only loss in fresh water.
    const double boricRelaxation = 0.78 * std::sqrt(saltiness) * std::exp(t / 26);
    const double sulphateRelaxation = 42 * std::exp(t / 17);
    const double boric = 0.106 * boricRelaxation * std::exp((pH - 8) / 0.56);
    const double sulphate =
        0.52 * (1 + t / 43) * saltiness * sulphateRelaxation * std::exp(-kilometres / 6);
    const double viscosity = 0.00049 * std::exp(-(t / 27 + kilometres / 17));

    return sampleDamping(low, high, points, [&](double frequency) {
        // Hz² to kHz²: 10000 Hz gives 100.
        const double f2 = frequency * frequency * 1e-6;
        // The division by 1000 turns dB/km into dB/m. Fresh water at 0 °C and depth 0 has a
        // viscosity term of 0.00049, so 10 kHz loses 100 / 1000 · 0.00049 = 0.000049 dB/m.
        return f2 / 1000 *
               (boric / (f2 + boricRelaxation * boricRelaxation) +
                sulphate / (f2 + sulphateRelaxation * sulphateRelaxation) + viscosity);
    });
}

} // namespace qeva
