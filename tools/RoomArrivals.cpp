#include "RoomArrivals.h"

#include <cmath>
#include <cstdlib>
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
        amplitudes[band] = amplitude * std::pow(10.0, -3.0 * seconds / decayTimes[band]);
    }
    return amplitudes;
}

Position direction(double azimuth, double elevation) {
    return {std::cos(azimuth) * std::cos(elevation), std::sin(azimuth) * std::cos(elevation),
            std::sin(elevation)};
}

/// The n-th image of a point between two parallel walls, the first of which stands at 0.
double image(int n, double point, double distanceOfWalls) {
    return n % 2 == 0 ? n * distanceOfWalls + point : (n + 1) * distanceOfWalls - point;
}

constexpr double kGarageMixingTime = 0.12; // from here on, reflections come from everywhere

void addGarageWalls(Dice& dice, std::vector<Arrival>& arrivals) {
    constexpr Position size{60.0, 38.0, 2.8}, source{35.0, 17.0, 1.5}, listener{25.0, 17.0, 1.7};
    constexpr double directDistance = 10.0, soundSpeed = 343.0;
    constexpr Bands reflectance{0.985, 0.98, 0.97, 0.96, 0.94, 0.90};
    // Beyond these orders every image is too far.
    for (int i = -3; i <= 3; ++i) {
        for (int j = -4; j <= 4; ++j) {
            for (int k = -30; k <= 30; ++k) {
                const int order = std::abs(i) + std::abs(j) + std::abs(k);
                const Position offset{image(i, source[0], size[0]) - listener[0],
                                      image(j, source[1], size[1]) - listener[1],
                                      image(k, source[2], size[2]) - listener[2]};
                const double distance = std::hypot(offset[0], offset[1], offset[2]);
                const double seconds = (distance - directDistance) / soundSpeed;
                if (order == 0 || seconds <= 0.0 || seconds > kGarageMixingTime) continue;

                const double unevenness = 0.001 + 0.0002 * dice.roll();
                Arrival arrival{seconds + unevenness, offset, {}};
                for (double& share : arrival.direction) share /= distance;
                for (int band = 0; band < Arrival::kBands; ++band) {
                    arrival.amplitudes[band] =
                        directDistance / distance * std::pow(reflectance[band], order);
                }
                arrivals.push_back(arrival);
            }
        }
    }
}

void addGarageTail(Dice& dice, double seconds, std::vector<Arrival>& arrivals) {
    constexpr Bands decayTimes{3.2, 3.0, 2.6, 2.1, 1.5, 0.8};
    constexpr double start = 0.02, perSecond = 4000.0, level = 0.11;
    for (double t = start; t < seconds; t += dice.wait(perSecond)) {
        const double azimuth = kTurn * dice.roll();
        const double elevation = std::asin(2.0 * dice.roll() - 1.0);
        const double swell = std::min(1.0, (t - start) / (kGarageMixingTime - start));
        arrivals.push_back(
            {t, direction(azimuth, elevation), decay(t, decayTimes, dice.sign() * swell * level)});
    }
}

} // namespace

std::vector<Arrival> forestArrivals(double seconds) {
    constexpr Bands decayTimes{2.6, 2.4, 2.0, 1.6, 1.1, 0.6};
    constexpr double start = 0.004, swellTime = 0.03, perSecond = 2500.0;
    Dice dice(0x464F5245);
    std::vector<Arrival> arrivals;
    for (double t = start; t < seconds; t += dice.wait(perSecond)) {
        const double azimuth = kTurn * dice.roll();
        const double elevation = 0.5 * (dice.roll() + dice.roll() + dice.roll() - 1.5);
        const double swell = 1.0 - std::exp(-t / swellTime);
        arrivals.push_back(
            {t, direction(azimuth, elevation), decay(t, decayTimes, dice.sign() * swell)});
    }
    return arrivals;
}

std::vector<Arrival> garageArrivals(double seconds) {
    Dice dice(0x47415241);
    std::vector<Arrival> arrivals;
    addGarageWalls(dice, arrivals);
    addGarageTail(dice, seconds, arrivals);
    return arrivals;
}
