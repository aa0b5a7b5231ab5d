/*
 * Checks the levels, reverberation times and directions that a Room computes against the acoustic
 * formulas, worked out again here. The tests set a room's size, its reflectances and sometimes its
 * clutter, then ask for the level of a source or the parameters of the reverb and compare the
 * results band by band. Source levels are relative to the level at a reference distance, half the
 * mean of the three sides, which is 2.667 m for the default room of 8 × 3 × 5 m.
 */
#include "QEVAudio/room/Room.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace QevHQ {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;

// The two factors stay separate so that a test can hold one at its neutral value and vary the
// other.
Room roomWith(float reflectance, float bandReflectance) {
    Room room;
    room.reflectance.fill(reflectance);
    for (Room::Bands& bands : room.bandReflectance) bands.fill(bandReflectance);
    return room;
}

TEST(Room, FadesWithTheReferenceDistanceWhereWallsAreSilent) {
    Room room;
    const float reference = (8.0f + 3.0f + 5.0f) / 3.0f / 2.0f;
    EXPECT_THAT(room.calculateSourcePressureLevel(4.0f, Room::kOmniDirectivity),
                Each(FloatNear(reference / 4.0f, 1e-5f)));
    // Sources don't get louder within a metre.
    EXPECT_THAT(room.calculateSourcePressureLevel(0.5f, Room::kOmniDirectivity),
                Each(FloatNear(reference, 1e-5f)));
    EXPECT_THAT(room.calculateReverbParameters({}).rt60, Each(0.0f));
}

TEST(Room, RingsUntilTheAirHasTakenTheSound) {
    // The formula divides the reflectance by 0.97, so walls of 0.97 with bands of 1 give ln 1 = 0
    // and absorb nothing. Only the air is left, and the volume cancels out.
    Room room = roomWith(0.97f, 1.0f);
    // 0.16 ÷ 0.10337186 in the highest band; the others reach the limit.
    EXPECT_THAT(room.calculateReverbParameters({}).rt60,
                ElementsAre(10.0f, 10.0f, 10.0f, FloatNear(1.5478f, 1e-3f)));
}

// Sabine's formula with Eyring's absorption: −S ln ρ = 158 × ln 2 m² for walls that return half.
TEST(Room, LevelsFollowTheAbsorption) {
    Room room = roomWith(0.97f, 0.5f);
    room.clutter = {0.0f, 0.0f, 0.0f, 1.0f};
    const double volume = 120.0, wall = 158.0 * std::log(2.0);
    const double air[] = {0.00013256073, 0.0011510849, 0.0052764416, 0.10337186};
    const Room::ReverbParameters reverb = room.calculateReverbParameters({});
    const Room::Bands near = room.calculateSourcePressureLevel(1.0f, {1, 2, 1, 1});
    for (int b = 0; b < Room::kBands; ++b) {
        const double absorption = wall + volume * air[b];
        EXPECT_NEAR(reverb.rt60[b], 0.16 * volume / absorption, 1e-4);
        // The reverberant part plus the direct part at the reference distance, whose square is (16
        // ÷ 6)² = 64 ÷ 9 m².
        const double reference = 4.0 / absorption + 1.0 / (4.0 * M_PI * 64.0 / 9.0);
        // Full clutter takes 30 dB off its band, here the last one, while the 19 dB apply to every
        // band.
        const double decibels = 10.0 * std::log10(reference) + 19.0 - (b == 3 ? 30.0 : 0.0);
        EXPECT_NEAR(reverb.level[b], std::pow(10.0, decibels / 20.0), 1e-4);
        // At 1 m the direct part is the directivity ÷ 4π. The 2 in the second band doubles that
        // part and leaves the reverberant one alone.
        const double power = 4.0 / absorption + (b == 1 ? 2.0 : 1.0) / (4.0 * M_PI);
        EXPECT_NEAR(near[b], std::sqrt(power / reference), 1e-4);
    }
}

// 0.16 × 240 m³ ÷ (304 m² × −ln((80 × 0.4 + 224 × 0.9) ÷ 304 ÷ 0.97) + 0.03 m² of air) is 0.541 s.
TEST(Room, RingsTheSameHoweverItIsTurned) {
    const struct {
        float width, height, depth;
        int carpet; // a wall of 4 × 20 m
    } cases[] = {{4, 3, 20, 3}, {20, 3, 4, 3}, {3, 4, 20, 0}, {4, 20, 3, 5}};
    for (const auto& [width, height, depth, carpet] : cases) {
        Room room = roomWith(0.9f, 1.0f);
        room.width = width;
        room.height = height;
        room.depth = depth;
        // The index has to follow the turn to stay on the wall of 4 × 20 m: 0 spans height and
        // depth, 3 width and depth, 5 width and height.
        room.reflectance[carpet] = 0.4f;
        EXPECT_NEAR(room.calculateReverbParameters({}).rt60[0], 0.541f, 1e-3f)
            << width << " × " << height;
    }
}

// NaN fails these comparisons as well, so the bounds also catch 0 ÷ 0 and ∞ ÷ ∞ in rooms without
// volume or without end.
TEST(Room, StaysFiniteForAnySize) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    for (const float width : {0.0f, 0.1f, 1.0f, 3.3f, 7.7f, 12.9f, 1000.0f, infinity}) {
        for (const float height : {0.0f, 0.7f, 2.9f, 101.0f, infinity}) {
            for (const float reflectance : {0.0f, 0.97f}) {
                Room room = roomWith(reflectance, 1.0f);
                room.width = width;
                room.height = height;
                EXPECT_THAT(room.calculateSourcePressureLevel(2.0f, Room::kOmniDirectivity),
                            Each(testing::AllOf(testing::Gt(0.0f), testing::Lt(infinity))))
                    << width << " × " << height << " × 5";
                EXPECT_THAT(room.calculateReverbParameters({}).rt60,
                            Each(testing::AllOf(testing::Ge(0.0f), testing::Le(10.0f))));
            }
        }
    }
}

TEST(Room, ReverberationComesFromTheReflectingWalls) {
    Room room;
    // The first index picks the directional component, the second the band. The room is captured
    // by reference, so each call sees the changes made in between.
    const auto directions = [&](QEV::Vector3<float> listener) {
        const auto bands = room.calculateReverbParameters(listener).directions;
        return std::array{bands[0][0], bands[1][0], bands[2][0], bands[3][3]};
    };
    // 1 ÷ (2√π), the spherical harmonic of order zero.
    const float w = 0.282095f;
    EXPECT_THAT(directions({1, 2, 3}), ElementsAre(FloatNear(w, 1e-6f), FloatNear(0, 1e-6f),
                                                   FloatNear(0, 1e-6f), FloatNear(0, 1e-6f)));
    room.reflectance = {0.5f}; // only the wall on the right
    // Without hasPosition the listener's place doesn't count: even from (1, 2, 3) the sound comes
    // straight from the right, which is negative in the second component.
    EXPECT_THAT(directions({1, 2, 3}), ElementsAre(w, -w, 0.0f, 0.0f));

    // From 6 m in front of the centre, the centre's image 8 m to the right lies behind.
    room.hasPosition = true;
    // Seen from the listener, the image lies at (8, 0, −6), 10 m away, hence the factors 0.8 and
    // 0.6.
    EXPECT_THAT(directions({0, 0, 6}),
                ElementsAre(w, FloatNear(-0.8f * w, 1e-6f), 0.0f, FloatNear(-0.6f * w, 1e-6f)));

    room.reflectance = {};
    EXPECT_THAT(directions({}), Each(0.0f));
}

} // namespace
} // namespace QevHQ
