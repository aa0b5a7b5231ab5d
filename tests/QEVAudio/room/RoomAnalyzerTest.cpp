#include "QEVAudio/room/RoomAnalyzer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace QevHQ {
namespace {

using Vector = QEV::Vector3<float>;
using testing::Each;
using testing::FloatNear;

/// A box room in the application's frame and units: centimetres, z to the back.
struct World {
    Vector low{-200, -130, -300};
    Vector high{400, 170, 700};
    bool hasCeiling = true;
    float tilt = 0.0f; ///< Of the walls' normals.
    int casts = 0;

    static void cast(qevAudioVector3f_ from, qevAudioVector3f_ direction, qevAudioVector3f_* point,
                     qevAudioVector3f_* normal, float* bands, void* userData) {
        World& world = *static_cast<World*>(userData);
        ++world.casts;
        const Vector origin{from.x, from.y, from.z}, d{direction.x, direction.y, direction.z};
        int axis = 0;
        float nearest = std::numeric_limits<float>::infinity();
        for (int i = 0; i < 3; ++i) {
            const float t = ((d[i] > 0 ? world.high : world.low)[i] - origin[i]) / d[i];
            if (t < nearest) {
                nearest = t;
                axis = i;
            }
        }
        if (axis == 1 && d.y > 0 && !world.hasCeiling) return;
        const Vector hit = origin + d * nearest;
        Vector n{world.tilt, world.tilt, world.tilt};
        n[axis] = d[axis] > 0 ? -1.0f : 1.0f;
        *point = {hit.x, hit.y, hit.z};
        *normal = {n.x, n.y, n.z};
        for (int b = 0; b < Room::kBands; ++b) bands[b] = 0.2f * float(b);
    }

    RoomAnalyzer analyzer() {
        RoomAnalyzer analyzer;
        analyzer.callback = cast;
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
        world.tilt = tilt;
        RoomAnalyzer analyzer = world.analyzer();
        analyzer.clutter = {0.1f, 0.2f, 0.3f, 0.4f};
        const Room& room = analyzer.room;
        listen(analyzer, {0.1f, -0.2f, 0.3f}, 2.0f);
        EXPECT_NEAR(room.depth, 10.0f, 0.5f) << tilt;

        listen(analyzer, {0.1f, -0.2f, 0.3f}, 6.0f);
        EXPECT_NEAR(room.width, 6.0f, 0.06f) << tilt;
        EXPECT_NEAR(room.height, 3.0f, 0.03f) << tilt;
        EXPECT_NEAR(room.depth, 10.0f, 0.1f) << tilt;
        EXPECT_NEAR(room.position.x, 1.0f, 0.03f) << tilt;
        EXPECT_NEAR(room.position.y, 0.2f, 0.015f) << tilt;
        EXPECT_NEAR(room.position.z, -2.0f, 0.05f) << tilt;
        EXPECT_THAT(room.reflectance, Each(FloatNear(0.97f, 0.03f))) << tilt;
        for (const Room::Bands& bands : room.bandReflectance) {
            for (int b = 0; b < Room::kBands; ++b) EXPECT_NEAR(bands[b], 0.2f * float(b), 1e-4f);
        }
        EXPECT_EQ(room.clutter, analyzer.clutter);
    }
}

TEST(RoomAnalyzer, WallsThatAreMissingReflectNothing) {
    World world;
    world.hasCeiling = false;
    RoomAnalyzer analyzer = world.analyzer();
    listen(analyzer, {2.0f, 0.0f, -3.0f}, 8.0f);
    EXPECT_NEAR(analyzer.room.width, 6.0f, 0.06f);
    EXPECT_NEAR(analyzer.room.depth, 10.0f, 0.1f);
    EXPECT_LT(analyzer.room.reflectance[2], 0.01f);
    EXPECT_GT(analyzer.room.reflectance[3], 0.9f);
}

TEST(RoomAnalyzer, OpenGroundHasNoCeilingToRingUnder) {
    World world;
    world.low = {-1e6f, -170, -1e6f};
    world.high = {1e6f, 1e6f, 1e6f};
    RoomAnalyzer analyzer = world.analyzer();
    listen(analyzer, {}, 4.0f);
    for (int i = 0; i < 200; ++i) {
        analyzer.updateRoom({}, 0.05f);
        ASSERT_NEAR(analyzer.room.height, 1.8f, 0.05f) << i; // from the ground to above the head
        ASSERT_THAT(analyzer.room.calculateReverbParameters({}).rt60, Each(testing::Lt(0.2f))) << i;
    }
}

TEST(RoomAnalyzer, FallsSilentOnTheWayIntoTheOpen) {
    RoomAnalyzer analyzer;
    analyzer.room.reflectance.fill(0.9f);
    for (Room::Bands& bands : analyzer.room.bandReflectance) bands.fill(0.9f);
    const float indoors = analyzer.room.calculateReverbParameters({}).level[0];
    for (int i = 0; i < 2000; ++i) {
        analyzer.updateRoom({100, 2, 100}, 0.05f);
        const Room::ReverbParameters reverb =
            analyzer.room.calculateReverbParameters({100, 2, 100});
        ASSERT_THAT(reverb.level, Each(testing::Le(indoors))) << i;
        ASSERT_THAT(reverb.rt60, Each(testing::Ge(0.0f))) << i;
    }
    EXPECT_THAT(analyzer.room.reflectance, Each(testing::Lt(1e-3f)));
}

TEST(RoomAnalyzer, TheNearerWallGivesWayToAListenerWhoLeaves) {
    RoomAnalyzer analyzer;
    analyzer.interpolationSpeed = 0.0f;
    analyzer.room.hasPosition = true; // from -4 to 4 metres
    analyzer.updateRoom({6, 0, 0}, 0.05f);
    const Room& room = analyzer.room;
    EXPECT_NEAR(room.position.x - 0.5f * room.width, -4.0f, 1e-5f);
    EXPECT_GT(room.position.x + 0.5f * room.width, 6.0f);
    EXPECT_LT(room.position.x + 0.5f * room.width, 6.5f);
    EXPECT_NEAR(room.height, 3.0f, 1e-5f);
}

TEST(RoomAnalyzer, AJumpLeavesTheOldPlaceBehind) {
    World world;
    RoomAnalyzer analyzer = world.analyzer();
    listen(analyzer, {}, 4.0f);
    const Vector jump{0, 0, 20000};
    world.low = world.low + jump;
    world.high = world.high + jump;
    for (int i = 0; i < 80; ++i) {
        analyzer.updateRoom({0, 0, -200}, 0.05f);
        ASSERT_LT(analyzer.room.depth, 12.0f) << i;
        ASSERT_NEAR(analyzer.room.position.z, -201.0f, 2.0f) << i;
    }
    EXPECT_THAT(analyzer.room.reflectance, Each(FloatNear(0.97f, 0.03f)));
}

TEST(RoomAnalyzer, CastsTheRaysThatAreDue) {
    World world;
    RoomAnalyzer analyzer = world.analyzer();
    const auto castsIn = [&](float seconds) {
        world.casts = 0;
        analyzer.updateRoom({}, seconds);
        return world.casts;
    };
    // All hit, so they come in pairs.
    EXPECT_EQ(castsIn(0.001f), 0);
    EXPECT_EQ(castsIn(0.05f), 14);
    EXPECT_EQ(castsIn(std::numeric_limits<float>::infinity()), 512);
    EXPECT_EQ(castsIn(std::numeric_limits<float>::quiet_NaN()), 0);
    analyzer.setPointCacheSize(64);
    EXPECT_EQ(castsIn(1e9f), 64);
}

TEST(RoomAnalyzer, SurvivesCallbacksThatWriteNonsense) {
    RoomAnalyzer analyzer;
    analyzer.callback = [](qevAudioVector3f_, qevAudioVector3f_ direction, qevAudioVector3f_* point,
                           qevAudioVector3f_* normal, float* bands, void*) {
        const float nan = std::numeric_limits<float>::quiet_NaN();
        *point = {direction.x > 0 ? nan : direction.x, direction.y, direction.z};
        *normal = {-direction.x, direction.y > 0 ? nan : -direction.y, -direction.z};
        bands[0] = nan;
        bands[1] = 1e30f;
    };
    listen(analyzer, {}, 1.0f);
    const Room& room = analyzer.room;
    EXPECT_TRUE(std::isfinite(room.width * room.height * room.depth));
    for (const Room::Bands& bands : room.bandReflectance) {
        EXPECT_THAT(bands, Each(testing::AllOf(testing::Ge(0.0f), testing::Le(1.0f))));
    }
}

} // namespace
} // namespace QevHQ
