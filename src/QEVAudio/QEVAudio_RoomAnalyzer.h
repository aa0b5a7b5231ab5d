#pragma once

#include "QEVAudio/QEVAudio_Room.h"
#include "math/Random.h"
#include "qevAudio.h"

#include <vector>

namespace QevHQ {

/// Finds the room around the listener by casting rays into the application's world.
///
/// It keeps the latest rays, shares them out among the six walls of a box, and puts each wall where
/// its rays hit on average. The share of rays that hit is what the wall reflects.
class RoomAnalyzer {
public:
    using Vector = QEV::Vector3<float>;

    RoomAnalyzer() { setPointCacheSize(512); }

    /// Casts the application's rays. Without one, the listener stands in open air.
    qevAudioRaycastCallback callback = nullptr;
    void* userData = nullptr;
    float unitScale = 1.0f; ///< Metres in one of the application's units.

    float raysPerSecond = 256.0f;
    float maxWallDistance = 50.0f;   ///< In metres. Rays that hit nothing nearer have missed.
    float interpolationSpeed = 0.9f; ///< The part of the way to a new room made in a second.
    Room::Bands clutter{};           ///< Handed on to the room.

    /// How many rays to keep, at least 1. Asking for more than before forgets them all.
    void setPointCacheSize(int size);

    /// Casts the rays that are due after `seconds`, and moves the room towards what they have
    /// found.
    void updateRoom(Vector listenerPosition, float seconds);

    /// The room as found so far. Put a room here to start from.
    Room room;

    struct Ray {
        Vector direction; ///< Zero until the ray is cast.
        bool hit = false;
        Vector point; ///< Zero when the ray hit nothing.
        /// Also zero once the listener has walked past the point.
        Vector normal;
        Room::Bands bandReflectance{};
        int wall = -1; ///< That the hit belongs to; -1 when still open.
    };
    const std::vector<Ray>& rays() const { return rays_; }

private:
    void probeScene(Vector listenerPosition, float seconds);
    void estimateRoom(Vector listenerPosition);
    void interpolateToTargetRoom(Vector listenerPosition, float seconds);

    /// Casts a ray in place of the oldest.
    const Ray& castRay(Vector origin, Vector direction);
    Vector randomDirection();

    std::vector<Ray> rays_;
    size_t oldest_ = 0;
    qeva::math::Random<float, qeva::math::Xoroshiro128Plus> random_{1};

    Room target_;
};

} // namespace QevHQ
