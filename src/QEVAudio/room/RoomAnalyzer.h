#pragma once

#include "QEVAudio/room/Room.h"
#include "math/Random.h"
#include "qevAudio.h"

#include <vector>

namespace QevHQ {

/// The dynamic room: finds the box around the listener by casting rays into the application's
/// world.
///
/// It keeps the latest rays, shares them out among the six walls of a box, and puts each wall at
/// the median distance of its hits, which those through an open door don't move. The share of rays
/// that hit is what the wall reflects.
class RoomAnalyzer {
public:
    using Vector = QEV::Vector3<float>;

    RoomAnalyzer() { setPointCacheSize(512); }

    /// Casts the application's rays. Without one the listener stands in open air.
    qevAudioRaycastCallback callback = nullptr;
    void* userData = nullptr;
    float unitScale = 1.0f; ///< Metres in one of the application's units.

    float raysPerSecond = 256.0f;
    float maxWallDistance = 50.0f;   ///< In metres. A ray that gets farther has missed.
    float interpolationSpeed = 0.9f; ///< The part of the way to a new room made in a second.
    Room::Bands clutter{};           ///< Handed on to the room.

    /// How many rays to keep, at least 1. Asking for more than before forgets those there are.
    void setPointCacheSize(int size);

    /// Casts the rays that are due after `seconds`, and moves the room towards what they found.
    void updateRoom(Vector listenerPosition, float seconds);

    /// The room as found so far. Start it from a room that fits.
    Room room;

    struct Ray {
        Vector direction; ///< Zero until the ray is cast.
        bool hit = false;
        Vector point;  ///< Where it hit; zero when it missed.
        Vector normal; ///< The same, but also zero once the listener has passed the point.
        Room::Bands bandReflectance{};
        int wall = -1; ///< That the surface belongs to, once that is known.
    };
    const std::vector<Ray>& rays() const { return rays_; }

private:
    /// Whether no ray could reach the room from there.
    bool isOutOfReach(Vector listenerPosition) const;
    void probeScene(Vector listenerPosition, float seconds);
    void estimateRoom(Vector listenerPosition);
    void interpolateToTargetRoom(Vector listenerPosition, float seconds);

    /// Casts a ray in place of the oldest.
    const Ray& castRay(Vector origin, Vector direction);
    Vector randomDirection();

    std::vector<Ray> rays_;
    std::array<std::vector<float>, Room::kWalls> hitDistances_; ///< Of an estimate, in metres.
    size_t oldest_ = 0;
    qeva::math::Random<float, qeva::math::Xoroshiro128Plus> random_{1};

    Room target_;
    bool settled_ = false; ///< Whether the room has come near the target.
};

} // namespace QevHQ
