/*
 * Synthesises reverberation as a list of plane waves in order of time. Both rooms work alike:
 * random waits set the times, further rolls the direction and sign, and each band's amplitude
 * follows from the time and its decay. They differ in density, decay times, spread of elevations
 * and the way the sound sets in.
 */
#include "RoomArrivals.h"

#include <cmath>
#include <numbers>

#include "math/Random.h"

namespace {

using Bands = std::array<double, Arrival::kBands>;
using Position = std::array<double, 3>;

constexpr double kTurn = 2.0 * std::numbers::pi;

/// Numbers from 0 to 1, the same in every run.
class Dice {
public:
    explicit Dice(uint64_t seed) : random_(seed) {}

    double roll() { return random_.next(); }
    double sign() { return roll() < 0.5 ? -1.0 : 1.0; }
    /// The time to the next of events that come at random.
    double wait(double eventsPerSecond) { return -std::log(1.0 - roll()) / eventsPerSecond; }

private:
    qeva::math::Random<float, qeva::math::Xoroshiro128Plus> random_;
};

/// Each band fades by 60 dB in its own time.
Bands decay(double seconds, const Bands& decayTimes, double amplitude) {
    Bands amplitudes;
    for (int band = 0; band < Arrival::kBands; ++band) {
        // After a full decay time the exponent is -3, a thousandth of the amplitude; after half of
        // it, about 0.032 is left.
        amplitudes[band] = amplitude * std::pow(10.0, -3.0 * seconds / decayTimes[band]);
    }
    return amplitudes;
}

Position direction(double azimuth, double elevation) {
    return {std::cos(azimuth) * std::cos(elevation), std::sin(azimuth) * std::cos(elevation),
            std::sin(elevation)};
}

} // namespace

std::vector<Arrival> forestArrivals(double seconds) {
    constexpr Bands decayTimes{2.6, 2.4, 2.0, 1.6, 1.1, 0.6};
    constexpr double start = 0.004, swellTime = 0.03, perSecond = 48000.0;
    Dice dice(0x464F5245);
    std::vector<Arrival> arrivals;
    // Waits average 1 / perSecond, so a tenth of a second holds about 4800 arrivals.
    for (double t = start; t < seconds; t += dice.wait(perSecond)) {
        // All rolls come from one sequence: an added or moved one changes every arrival after it.
        const double azimuth = kTurn * dice.roll();
        // The sum of three rolls gathers around 1.5, so elevations crowd around the horizon and
        // stay within 0.75 radians of it.
        const double elevation = 0.5 * (dice.roll() + dice.roll() + dice.roll() - 1.5);
        // Grows from about 0.12 at the first arrival to 0.63 after swellTime.
        const double swell = 1.0 - std::exp(-t / swellTime);
        arrivals.push_back(
            {t, direction(azimuth, elevation), decay(t, decayTimes, dice.sign() * swell)});
    }
    return arrivals;
}

std::vector<Arrival> garageArrivals(double seconds) {
    constexpr Bands decayTimes{3.2, 3.0, 2.6, 2.1, 1.5, 0.8};
    constexpr double swellTime = 0.03, perSecond = 24000.0;
    Dice dice(0x47415241);
    std::vector<Arrival> arrivals;
    for (double t = 0.0; t < seconds; t += dice.wait(perSecond)) {
        const double azimuth = kTurn * dice.roll();
        // Equal steps of height cover equal areas of a sphere, so an even roll of the sine favours
        // no direction.
        const double elevation = std::asin(2.0 * dice.roll() - 1.0);
        // Small rooms play only the beginning. It is fainter, or they would be too loud.
        const double swell = 1.0 - 0.5 * std::exp(-t / swellTime);
        arrivals.push_back(
            {t, direction(azimuth, elevation), decay(t, decayTimes, dice.sign() * swell)});
    }
    return arrivals;
}
