#pragma once

#include <vector>

#include "qevAudio.h"

/// The building of the walk, made in code. Metres: +x to the right, +y up, -z ahead.
///
///     ┌───────────────────┐
///     │       hall        │  20 × 8 × 30 m of stone
///     └────────┐ ┌────────┘
///              │ │           corridor
///            ┌─┘╱└─┐         door
///            │     │         dry room, 4 × 3 × 5 m with carpet and curtains
///            └─────┘
namespace building {

struct Point {
    float x, y, z;
};

struct Room {
    Point low, high;
    float absorption;
};

constexpr Room dryRoom{{-2, 0, 0}, {2, 3, 5}, 0.5f};
constexpr Room corridor{{-1, 0, -6}, {1, 3, 0}, 0.3f};
constexpr Room hall{{-10, 0, -36}, {10, 8, -6}, 0.1f};

constexpr float doorWidth = 1.0f, doorHeight = 2.1f;

/// Quads of one material.
struct Part {
    float absorption;
    float transmission;
    std::vector<Point> corners = {};    ///< four for each quad
    std::vector<uint32_t> indices = {}; ///< into the corners

    /// As an upload takes it. It points into the part, and to the group, which this fills.
    qevAudioMesh describe(qevAudioMaterial material, qevAudioMeshGroup& group) const;
    /// Gives a material the part's absorption and transmission, at all frequencies.
    void setProperties(qevAudioMaterial material) const;
    /// Uploads it with a material of its own, and returns the object that carries it in the scene.
    qevAudioObject addTo(qevAudioPropagationContext context, qevAudioScene scene) const;
};

/// The walls, floor and ceiling of each room, divided into tiles whose sides are at most so long.
std::vector<Part> rooms(float tileSize = 100);

/// One quad, in the frame of its hinge.
Part door();

struct Transform {
    float values[16];
};

/// Upright at a place, and turned to the left by an angle in radians.
Transform placedAt(Point place, float angle = 0);

/// At an angle of 0 the door is closed. It opens into the corridor.
Transform doorOpenBy(float angle);

} // namespace building
