#pragma once

#include "dsp/AudioSpectrum.h"

namespace qeva {

/// What sound travels through: the air of a scene, the water inside a wall.
///
/// The functions compute air and sea water from their state by published formulas, when a scene or
/// a material is made. Temperatures are in °C, pressures in kPa, humidity in percent, salinity in
/// parts per thousand, depths in metres. Damping (in air, the air absorption) is sampled at the
/// centres of `points` equally wide bands between the frequencies `low` and `high`, on a
/// logarithmic scale.
struct AudioMedium {
    AudioSpectrum damping;  ///< dB/m
    float speedOfSound = 0; ///< m/s
    float density = 0;      ///< kg/m³

    AudioMedium() = default;
    /// A speed or density that is negative or not a number becomes 0.
    AudioMedium(float speedOfSound, float density, AudioSpectrum damping);

    static AudioMedium getAirMedium(float temperature, float pressure, float humidity, float low,
                                    float high, size_t points);
    static float getAirSpeedOfSound(float temperature, float pressure, float humidity);
    static float getAirDensity(float temperature, float pressure, float humidity);
    static AudioSpectrum getAirDamping(float temperature, float pressure, float humidity, float low,
                                       float high, size_t points);

    static AudioMedium getWaterMedium(float temperature, float salinity, float depth, float pH,
                                      float low, float high, size_t points);
    /// Of the water above alone, without the atmosphere; speed and density take it the same way.
    static float getWaterPressure(float temperature, float salinity, float depth, float gravity);
    static float getWaterSpeedOfSound(float temperature, float salinity, float pressure);
    static float getWaterDensity(float temperature, float salinity, float pressure);
    static AudioSpectrum getWaterDamping(float temperature, float salinity, float depth, float pH,
                                         float low, float high, size_t points);
};

} // namespace qeva
