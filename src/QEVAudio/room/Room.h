#pragma once

#include "QEVAudio/signal/Vector.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace QevHQ {

/// The box room (shoebox) around the listener, and what it does to the sounds in it: its
/// absorption, and the reverberation time (RT60) and level that follow from it.
///
/// Walls are numbered by axis, x before y before z. The first of each pair lies on the positive
/// side. Frequency bands are those of DirectivitySystem.
class Room {
public:
    static constexpr int kWalls = 6;
    static constexpr int kBands = 4;
    using Bands = std::array<float, kBands>;
    static float mean(const Bands& bands) {
        return std::accumulate(bands.begin(), bands.end(), 0.0f) / kBands;
    }

    static constexpr float kHighestReflectance = 0.97f;

    /// The directivity of a source that sounds the same from all sides.
    static constexpr Bands kOmniDirectivity{1.0f, 1.0f, 1.0f, 1.0f};

    // In metres, along x, y and z.
    float width = 8.0f;
    float height = 3.0f;
    float depth = 5.0f;

    /// What a wall sends back: the first value, 0 to kHighestReflectance, times the one of the
    /// band, 0 to 1.
    std::array<float, kWalls> reflectance{0.25f, 0.25f, 0.25f, 0.25f, 0.25f, 0.25f};
    std::array<Bands, kWalls> bandReflectance{};

    /// How far things in the room dampen each band: 30 dB at 1.
    Bands clutter{};

    /// The room's centre, when it has a position of its own. Others move with the listener.
    bool hasPosition = false;
    QEV::Vector3<float> position;

    /// Set this with every change above.
    bool dirty = true;

    /// Whether both are described alike.
    bool operator==(const Room& other) const;

    /// Open air may come as the largest number there is. Rooms end at 1000 km, so that areas and
    /// volumes stay finite.
    QEV::Vector3<float> size() const {
        constexpr float largest = 1e6f;
        return {std::min(largest, width), std::min(largest, height), std::min(largest, depth)};
    }
    void setSize(QEV::Vector3<float> size) {
        width = size.x;
        height = size.y;
        depth = size.z;
    }

    /// The part of a sound that a wall sends back, over all bands.
    float meanReflectance(int wall) const;

    /// The room's centre as a listener sees it, in world axes.
    QEV::Vector3<float> centreFrom(QEV::Vector3<float> listenerPosition) const;

    /// How loud a source fills the room, relative to an omnidirectional one halfway to its walls.
    Bands calculateSourcePressureLevel(float distance, const Bands& directivity);

    /// What the late reverberation needs to know.
    struct ReverbParameters {
        Bands rt60;  ///< Reverberation time: seconds to fade by 60 dB, up to 10.
        Bands level; ///< Of the reverberation, linear.

        /// Where it comes from: a first-order ambisonic field (W Y Z X), the same for all bands.
        std::array<Bands, 4> directions;
    };
    ReverbParameters calculateReverbParameters(QEV::Vector3<float> listenerPosition);
    /// The mean of those levels. Sounds carry it into the reverberation: when the room changes,
    /// what still rings keeps the level of the room in which it began.
    float meanLevel();

private:
    void updateCachedValues();

    /// Absorbing surface in square metres, of the walls and the air.
    Bands absorption_;
    /// The sound power at the reference distance, before clutter.
    Bands referencePower_;
    Bands level_; ///< Of the reverberation.
};

} // namespace QevHQ
