#include "QEVAudio/room/Room.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>
#include <tuple>

namespace QevHQ {

namespace {

/// Square metres of absorbing surface for each cubic metre of air.
constexpr Room::Bands kAirAbsorption{0.00013256073f, 0.0011510849f, 0.0052764416f, 0.10337186f};

/// The zeroth spherical harmonic, 1 ÷ √(4π).
constexpr float kOmniHarmonic = 0.282095f;

/// The power that arrives straight from a source. Nearer than a metre it doesn't grow.
float directPower(float distance, float directivity) {
    const float r = std::max(1.0f, distance);
    return directivity / (4.0f * std::numbers::pi_v<float> * r * r);
}

/// The power that the room adds once a source has filled it.
float reverberantPower(float absorption) { return 4.0f / absorption; }

} // namespace

bool Room::operator==(const Room& other) const {
    const auto description = [](const Room& room) {
        return std::tie(room.width, room.height, room.depth, room.reflectance, room.bandReflectance,
                        room.clutter, room.hasPosition);
    };
    return description(*this) == description(other) && centreFrom({}) == other.centreFrom({});
}

float Room::meanReflectance(int wall) const {
    return reflectance[wall] * mean(bandReflectance[wall]);
}

QEV::Vector3<float> Room::centreFrom(QEV::Vector3<float> listenerPosition) const {
    return hasPosition ? position - listenerPosition : QEV::Vector3<float>{};
}

Room::Bands Room::calculateSourcePressureLevel(float distance, const Bands& directivity) {
    updateCachedValues();
    Bands level;
    for (int b = 0; b < kBands; ++b) {
        const float power =
            reverberantPower(absorption_[b]) + directPower(distance, directivity[b]);
        level[b] = std::sqrt(power / referencePower_[b]);
    }
    return level;
}

Room::ReverbParameters Room::calculateReverbParameters(QEV::Vector3<float> listenerPosition) {
    updateCachedValues();
    ReverbParameters result{.rt60 = {}, .level = level_, .directions = {}};
    const auto [w, h, d] = size();
    for (int b = 0; b < kBands; ++b) {
        // Sabine's formula.
        result.rt60[b] = std::min(10.0f, 0.16f * w * h * d / absorption_[b]);
    }

    // Each wall sounds from where the room's centre appears in it.
    const float sum = std::accumulate(reflectance.begin(), reflectance.end(), 0.0f);
    if (sum <= 0.0f) return result;
    for (int wall = 0; wall < kWalls; ++wall) {
        const int axis = wall / 2;
        QEV::Vector3<float> image = centreFrom(listenerPosition);
        image[axis] += wall % 2 == 0 ? size()[axis] : -size()[axis];
        const QEV::Vector3<float> direction = image.normalised();
        const float gain = reflectance[wall] * kOmniHarmonic / sum;
        const float channels[] = {1.0f, -direction.x, direction.y, direction.z};
        for (int c = 0; c < 4; ++c) {
            for (float& band : result.directions[c]) band += channels[c] * gain;
        }
    }
    return result;
}

float Room::meanLevel() {
    updateCachedValues();
    return mean(level_);
}

void Room::updateCachedValues() {
    if (!dirty) return;
    dirty = false;

    const auto [w, h, d] = size();
    const float volume = w * h * d;
    const float surface = 2.0f * (w * d + w * h + d * h);
    const float wallAreas[] = {h * d, w * d, w * h}; // by pair of walls
    const float referenceDistance = (w + h + d) / 3.0f * 0.5f;
    for (int b = 0; b < kBands; ++b) {
        float absorbed = 0.0f;
        for (int wall = 0; wall < kWalls; ++wall) {
            const float reflected =
                reflectance[wall] / kHighestReflectance * bandReflectance[wall][b];
            absorbed += (1.0f - reflected) * wallAreas[wall / 2];
        }
        // Eyring's absorption. Rounding can take the mean past its ends.
        const float meanReflectance = std::clamp(1.0f - absorbed / surface, 0.0f, 1.0f);
        absorption_[b] = volume * kAirAbsorption[b] - surface * std::log(meanReflectance);
        // A room without volume holds no sound.
        if (!(volume > 0.0f)) absorption_[b] = std::numeric_limits<float>::infinity();
        referencePower_[b] =
            reverberantPower(absorption_[b]) + directPower(referenceDistance, 1.0f);
        const float gainInDecibels = 19.0f - 30.0f * clutter[b];
        level_[b] = std::sqrt(referencePower_[b]) * std::pow(10.0f, gainInDecibels / 20.0f);
    }
}

} // namespace QevHQ
