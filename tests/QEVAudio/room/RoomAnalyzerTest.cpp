/*
 * Lets the room analyser explore simulated box rooms by ray casts and checks the box it settles
 * on. World plays the application: its cast() follows a ray through overlapping boxes and reports
 * the wall at the end, in centimetres. The analyser works in metres with z the other way round, so
 * the listener's positions and the expected rooms differ from the boxes in scale and sign.
 * updateRoom() casts the rays that are due and moves the room towards what they found, so tests
 * call it block by block, mostly through listen().
 */
#include "QEVAudio/room/RoomAnalyzer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <tuple>
#include <utility>
#include <vector>

namespace QevHQ {
namespace {

using Vector = QEV::Vector3<float>;
using testing::Each;
using testing::FloatNear;

/// Box rooms in the application's frame and units: centimetres, z to the back. They are open to
/// each other where they overlap.
struct World {
    struct Box {
        Vector low, high;
    };
    std::vector<Box> rooms{{{-200, -130, -300}, {400, 170, 700}}};
    bool hasCeiling = true;
    float tilt = 0.0f; ///< Of the walls' normals.
    float turn = 0.0f; ///< About the origin, in radians.
    int casts = 0;

    // Turns about the vertical axis. Lengths stay as they are, so a reach measured in the boxes'
    // frame also holds in the turned one.
    static Vector turned(Vector v, float angle) {
        const float c = std::cos(angle), s = std::sin(angle);
        return {c * v.x + s * v.z, v.y, c * v.z - s * v.x};
    }

    static bool contains(const Box& room, Vector point) {
        for (int i = 0; i < 3; ++i) {
            // The faces belong to the room. A ray that has just reached a wall is therefore still
            // inside, and inside an overlapping neighbour too.
            if (point[i] < room.low[i] || point[i] > room.high[i]) return false;
        }
        return true;
    }

    /// How far the ray stays in a room, and the axis of the wall that it meets.
    static std::pair<float, int> wayOut(const Box& room, Vector origin, Vector direction) {
        std::pair<float, int> nearest{std::numeric_limits<float>::infinity(), 0};
        for (int i = 0; i < 3; ++i) {
            // Of the two walls across each axis, only the one ahead can be met. The smallest
            // distance wins, and its axis comes along in the pair.
            const float wall = (direction[i] > 0 ? room.high : room.low)[i];
            nearest = std::min(nearest, {(wall - origin[i]) / direction[i], i});
        }
        return nearest;
    }

    static void cast(qevAudioVector3f_ from, qevAudioVector3f_ direction, qevAudioVector3f_* point,
                     qevAudioVector3f_* normal, float* bands, void* userData) {
        World& world = *static_cast<World*>(userData);
        ++world.casts;
        const Vector origin = turned({from.x, from.y, from.z}, -world.turn);
        const Vector d = turned({direction.x, direction.y, direction.z}, -world.turn);
        float reach = 0.0f;
        int axis = 0;
        // Each round carries the end of the ray on through the rooms that contain it, so as many
        // rounds as rooms are enough for any order of the list. Through the door at x = 190 to
        // 220, a ray gets from 200 to 220 and on to the hall's far wall at 2210.
        for (size_t hop = 0; hop < world.rooms.size(); ++hop) {
            for (const Box& room : world.rooms) {
                if (!contains(room, origin + d * reach)) continue;
                // Reaches are counted from the origin in each room, which makes them comparable;
                // the axis of the farthest wall is kept.
                std::tie(reach, axis) = std::max({reach, axis}, wayOut(room, origin, d));
            }
        }
        // A miss is reported by leaving the outputs as they were, as the callback returns nothing.
        if (axis == 1 && d.y > 0 && !world.hasCeiling) return;
        const Vector hit = turned(origin + d * reach, world.turn);
        // The tilt goes into the two other axes, too, and the normal isn't scaled back to length
        // 1. On the wall's own axis it points back into the room.
        Vector n{world.tilt, world.tilt, world.tilt};
        n[axis] = d[axis] > 0 ? -1.0f : 1.0f;
        n = turned(n, world.turn);
        *point = {hit.x, hit.y, hit.z};
        *normal = {n.x, n.y, n.z};
        // Falls from band to band, 0.8, 0.6, 0.4 and on, so that mixed-up bands would be noticed.
        for (int b = 0; b < Room::kBands; ++b) bands[b] = 0.8f - 0.2f * float(b);
    }

    RoomAnalyzer analyzer() {
        RoomAnalyzer analyzer;
        analyzer.callback = cast;
        // The analyser calls back into this very object. The world has to outlive it and must not
        // move, but tests may change its rooms in between.
        analyzer.userData = this;
        analyzer.unitScale = 0.01f;
        return analyzer;
    }
};

void listen(RoomAnalyzer& analyzer, Vector listener, float seconds) {
    constexpr float block = 0.05f;
    for (float t = 0; t < seconds; t += block) analyzer.updateRoom(listener, block);
}

TEST(RoomAnalyzer, FindsTheBoxAroundTheListener) {
    // Few meshes are straight to the last bit.
    for (const float tilt : {0.0f, -1e-6f, 0.017f}) {
        World world;
        // 0.017 is a slant of about one degree.
        world.tilt = tilt;
        RoomAnalyzer analyzer = world.analyzer();
        analyzer.clutter = {0.1f, 0.2f, 0.3f, 0.4f};
        const Room& room = analyzer.room;
        // A rough size has to be there after 2 s; the 6 s that follow bring it to within 1 %.
        listen(analyzer, {0.1f, -0.2f, 0.3f}, 2.0f);
        EXPECT_NEAR(room.depth, 10.0f, 0.5f) << tilt;

        listen(analyzer, {0.1f, -0.2f, 0.3f}, 6.0f);
        EXPECT_NEAR(room.width, 6.0f, 0.06f) << tilt;
        EXPECT_NEAR(room.height, 3.0f, 0.03f) << tilt;
        EXPECT_NEAR(room.depth, 10.0f, 0.1f) << tilt;
        EXPECT_NEAR(room.position.x, 1.0f, 0.03f) << tilt;
        EXPECT_NEAR(room.position.y, 0.2f, 0.015f) << tilt;
        // The box runs from −300 to 700 cm, so its middle is at 200 cm, which is −2 m with z
        // reversed.
        EXPECT_NEAR(room.position.z, -2.0f, 0.05f) << tilt;
        EXPECT_THAT(room.reflectance, Each(FloatNear(0.97f, 0.03f))) << tilt;
        for (const Room::Bands& bands : room.bandReflectance) {
            for (int b = 0; b < Room::kBands; ++b)
                EXPECT_NEAR(bands[b], 0.8f - 0.2f * float(b), 1e-4f);
        }
        EXPECT_EQ(room.clutter, analyzer.clutter);
    }
}

// By Eyring's formula, 0.16 × 96 m³ ÷ (136 m² × −ln 0.8) is 0.51 s. The box that fits the turned
// room is less long and rings for a little longer.
TEST(RoomAnalyzer, ATurnedRoomRingsOn) {
    World world;
    world.rooms = {{{-200, 0, -400}, {200, 300, 400}}};
    world.turn = float(M_PI) / 4;
    RoomAnalyzer analyzer = world.analyzer();
    listen(analyzer, {0.3f, 1.7f, 0.2f}, 10.0f);
    // Band 0 has the reflectance of 0.8 that the formula above uses.
    EXPECT_NEAR(analyzer.room.calculateReverbParameters({}).rt60[0], 0.53f, 0.04f);
}

TEST(RoomAnalyzer, AnOpenDoorLeavesARoomItsSize) {
    World world;
    // The boxes overlap by 10 cm on either side of the door. Without that, rays would end in the
    // doorway.
    world.rooms = {{{-200, 0, -200}, {200, 300, 200}},
                   {{190, 0, -50}, {220, 210, 50}}, // the door, to a hall
                   {{210, 0, -1000}, {2210, 500, 1000}}};
    RoomAnalyzer analyzer = world.analyzer();
    listen(analyzer, {0.3f, 1.7f, 0.2f}, 5.0f);
    // For 30 s, the width is checked after each block, since a few rays through the door could
    // push the wall out for a moment and pull it back.
    for (int i = 0; i < 600; ++i) {
        analyzer.updateRoom({0.3f, 1.7f, 0.2f}, 0.05f);
        ASSERT_NEAR(analyzer.room.width, 4.0f, 0.1f) << i;
    }
    // Of the wall's 12 m², sound passes through 2.1 m².
    EXPECT_NEAR(analyzer.room.reflectance[0], 0.825f, 0.1f);
}

TEST(RoomAnalyzer, AWalkThroughADoorEndsInTheNextRoom) {
    World world;
    world.rooms = {{{-600, 0, -300}, {0, 300, 300}},
                   {{-10, 0, -45}, {20, 210, 45}}, // the door
                   {{10, 0, -200}, {410, 300, 200}}};
    for (const float metresPerSecond : {0.7f, 1.4f, 4.0f}) {
        RoomAnalyzer analyzer = world.analyzer();
        listen(analyzer, {-3.0f, 1.7f, 0.0f}, 8.0f);
        EXPECT_NEAR(analyzer.room.width, 6.0f, 0.1f);
        // Steps of 3.5 to 20 cm per block, so the slowest walk takes 7 s and the fastest little
        // more than one.
        for (float x = -3.0f; x < 2.0f; x += 0.05f * metresPerSecond) {
            analyzer.updateRoom({x, 1.7f, 0.0f}, 0.05f);
        }
        listen(analyzer, {2.0f, 1.7f, 0.0f}, 4.0f);
        EXPECT_NEAR(analyzer.room.width, 4.0f, 0.1f) << metresPerSecond;
    }
}

TEST(RoomAnalyzer, WallsThatAreMissingReflectNothing) {
    World world;
    world.hasCeiling = false;
    RoomAnalyzer analyzer = world.analyzer();
    listen(analyzer, {2.0f, 0.0f, -3.0f}, 8.0f);
    EXPECT_NEAR(analyzer.room.width, 6.0f, 0.06f);
    EXPECT_NEAR(analyzer.room.depth, 10.0f, 0.1f);
    // Index 2 is the ceiling and 3 the floor.
    EXPECT_LT(analyzer.room.reflectance[2], 0.01f);
    EXPECT_GT(analyzer.room.reflectance[3], 0.9f);
}

TEST(RoomAnalyzer, OpenGroundHasNoCeilingToRingUnder) {
    World world;
    // 10 km to each side and upwards, with the ground 1.7 m below the listener. The hits above are
    // real but far too distant to count as a ceiling.
    world.rooms = {{{-1e6f, -170, -1e6f}, {1e6f, 1e6f, 1e6f}}};
    RoomAnalyzer analyzer = world.analyzer();
    listen(analyzer, {}, 4.0f);
    for (int i = 0; i < 200; ++i) {
        analyzer.updateRoom({}, 0.05f);
        ASSERT_NEAR(analyzer.room.height, 1.8f, 0.05f) << i; // from the ground to above the head
        ASSERT_THAT(analyzer.room.calculateReverbParameters({}).rt60, Each(testing::Lt(0.2f))) << i;
    }
}

TEST(RoomAnalyzer, FallsSilentOnTheWayIntoTheOpen) {
    // Has no callback, so no ray hits anything, and the listener stands far outside the initial
    // room.
    RoomAnalyzer analyzer;
    analyzer.room.reflectance.fill(0.9f);
    for (Room::Bands& bands : analyzer.room.bandReflectance) bands.fill(0.9f);
    const float indoors = analyzer.room.calculateReverbParameters({}).level[0];
    for (int i = 0; i < 2000; ++i) {
        analyzer.updateRoom({100, 2, 100}, 0.05f);
        const Room::ReverbParameters reverb =
            analyzer.room.calculateReverbParameters({100, 2, 100});
        // Neither the distance to the old room nor its growth may make the reverb louder than
        // indoors, at any time in these 100 s.
        ASSERT_THAT(reverb.level, Each(testing::Le(indoors))) << i;
        ASSERT_THAT(reverb.rt60, Each(testing::Ge(0.0f))) << i;
    }
    EXPECT_THAT(analyzer.room.reflectance, Each(testing::Lt(1e-3f)));
}

TEST(RoomAnalyzer, TheNearerWallGivesWayToAListenerWhoLeaves) {
    RoomAnalyzer analyzer;
    // Keeps the measurements from moving the walls, so what changes is due to the listener's
    // position alone.
    analyzer.interpolationSpeed = 0.0f;
    analyzer.room.hasPosition = true; // from -4 to 4 metres
    analyzer.updateRoom({6, 0, 0}, 0.05f);
    const Room& room = analyzer.room;
    EXPECT_NEAR(room.position.x - 0.5f * room.width, -4.0f, 1e-5f);
    EXPECT_GT(room.position.x + 0.5f * room.width, 6.0f);
    // The right wall has moved to just beyond the listener and the left one stayed. At 6.25 m,
    // say, the width would be 10.25 m and the middle at 1.125 m.
    EXPECT_LT(room.position.x + 0.5f * room.width, 6.5f);
    EXPECT_NEAR(room.height, 3.0f, 1e-5f);
}

TEST(RoomAnalyzer, AJumpLeavesTheOldPlaceBehind) {
    World world;
    RoomAnalyzer analyzer = world.analyzer();
    listen(analyzer, {}, 4.0f);
    const Vector jump{0, 0, 20000};
    World::Box& room = world.rooms[0];
    // 20000 cm along the world's z are −200 m for the listener. The callback sees the moved room
    // from the next ray on.
    room = {room.low + jump, room.high + jump};
    for (int i = 0; i < 80; ++i) {
        analyzer.updateRoom({0, 0, -200}, 0.05f);
        // Points remembered from the old place would stretch the room to some 200 m, so they have
        // to be gone from the first block.
        ASSERT_LT(analyzer.room.depth, 12.0f) << i;
        ASSERT_NEAR(analyzer.room.position.z, -201.0f, 2.0f) << i;
    }
    EXPECT_THAT(analyzer.room.reflectance, Each(FloatNear(0.97f, 0.03f)));
}

TEST(RoomAnalyzer, CastsTheRaysThatAreDue) {
    World world;
    RoomAnalyzer analyzer = world.analyzer();
    const auto castsIn = [&](float seconds) {
        // Counts the rays of a single update.
        world.casts = 0;
        analyzer.updateRoom({}, seconds);
        return world.casts;
    };
    // All hit, so they come in pairs.
    EXPECT_EQ(castsIn(0.001f), 0);
    EXPECT_EQ(castsIn(0.05f), 14);
    // One update casts no more rays than the point cache holds, however long the time. NaN counts
    // as no time at all.
    EXPECT_EQ(castsIn(std::numeric_limits<float>::infinity()), 512);
    EXPECT_EQ(castsIn(std::numeric_limits<float>::quiet_NaN()), 0);
    analyzer.setPointCacheSize(64);
    EXPECT_EQ(castsIn(1e9f), 64);
}

TEST(RoomAnalyzer, SurvivesCallbacksThatWriteNonsense) {
    RoomAnalyzer analyzer;
    analyzer.callback = [](qevAudioVector3f_, qevAudioVector3f_ direction, qevAudioVector3f_* point,
                           qevAudioVector3f_* normal, float* bands, void*) {
        // About half of the points and normals contain NaN, depending on the ray's direction. The
        // others are usable, so the nonsense is mixed with hits that do count.
        const float nan = std::numeric_limits<float>::quiet_NaN();
        *point = {direction.x > 0 ? nan : direction.x, direction.y, direction.z};
        *normal = {-direction.x, direction.y > 0 ? nan : -direction.y, -direction.z};
        bands[0] = nan;
        bands[1] = 1e30f;
    };
    listen(analyzer, {}, 1.0f);
    const Room& room = analyzer.room;
    // One NaN or infinity among the three makes the product non-finite.
    EXPECT_TRUE(std::isfinite(room.width * room.height * room.depth));
    for (const Room::Bands& bands : room.bandReflectance) {
        // NaN fails both comparisons, so this also shows that none got through.
        EXPECT_THAT(bands, Each(testing::AllOf(testing::Ge(0.0f), testing::Le(1.0f))));
    }
}

} // namespace
} // namespace QevHQ
