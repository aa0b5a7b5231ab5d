/*
 * Checks how the listener's pose, direction vectors and head radius decide what each ear hears.
 * Two tests render a click and read the lag between the ears, one reads the axes of a pose
 * directly, and one compares whole blocks with their reflections. As PlainWorld hears a point
 * alike from everywhere, the lag alone tells the side: it is positive for a sound on the right.
 */
#include "PlainWorld.h"

namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

/// No two terms of this rotation are alike. On paper it turns x, y and z into (2, 14, −5) ÷ 15,
/// (−10, 5, 10) ÷ 15 and (11, 2, 10) ÷ 15.
qevAudioPoseStatef askew() {
    // The quaternion 1, 2, 3, 4 has the length √30. Its real part comes last, as in the pose {0,
    // 0, 0, 1} that turns nothing.
    const float unit = 1 / std::sqrt(30.0f);
    return {{1 * unit, 2 * unit, 3 * unit, 4 * unit}, {10, 20, 30}};
}

TEST(TrackedHeads, HearSoundsAsTheirPoseSays) {
    constexpr int onTheRight = PlainWorld::lagFromTheRight, onTheLeft = -onTheRight;
    // √½ is the sine and cosine of 45°, half of the quarter turn that a quaternion with these two
    // terms makes.
    const float half = std::sqrt(0.5f);
    // A pose counts z the other way round from the sounds' positions, but its own position is
    // taken as it is. So the x axis (2, 14, −5) ÷ 15 puts the sound at 30 + 5, and the y axis puts
    // it at 30 − 10, straight above the head and with no lag.
    const struct {
        const char* what;
        qevAudioPoseStatef pose;
        qevAudioVector3f_ sound;
        int leftLag;
    } cases[] = {
        {"not turned", {{0, 0, 0, 1}, {}}, {5, 0, 0}, onTheRight},
        {"turned round", {{0, 1, 0, 0}, {}}, {5, 0, 0}, onTheLeft},
        {"turned to the right", {{0, half, 0, half}, {}}, {0, 0, -5}, onTheLeft},
        {"the right ear up", {{0, 0, half, half}, {}}, {0, 5, 0}, onTheRight},
        {"askew, on its x axis", askew(), {10 + 2, 20 + 14, 30 + 5}, onTheRight},
        {"askew, on its y axis", askew(), {10 - 10, 20 + 5, 30 - 10}, 0},
    };
    for (const auto& [what, pose, sound, leftLag] : cases) {
        PlainWorld world;
        EXPECT_EQ(qevAudio_SetListenerPoseStatef(world.context, &pose), qevAudioSuccess) << what;
        qevAudio_SetAudioSourcePos(world.context, 0, sound.x, sound.y, sound.z);
        world.click();
        EXPECT_EQ(world.leftLag(), leftLag) << what;
    }
}

TEST(TrackedHeads, HaveTheAxesOfTheirPoseWithZNegated) {
    const qevAudioPoseStatef pose = askew();
    float x[3]{}, y[3]{}, z[3]{}, position[3]{};
    ASSERT_EQ(qevAudio_GetTransformFromPose(&pose, x, y, z, position), qevAudioSuccess);
    const auto rounded = FloatNear(1e-6f);
    EXPECT_THAT(x, Pointwise(rounded, {2 / 15.0f, 14 / 15.0f, 5 / 15.0f}));
    EXPECT_THAT(y, Pointwise(rounded, {-10 / 15.0f, 5 / 15.0f, -10 / 15.0f}));
    EXPECT_THAT(z, Pointwise(rounded, {11 / 15.0f, 2 / 15.0f, -10 / 15.0f}));
    EXPECT_THAT(position, ElementsAre(10, 20, 30));
}

/// Many games give the world's top while the head looks down.
TEST(Heads, HearTheSameWithTheWorldsTopAsWithTheirOwn) {
    const auto ears = [](float down, bool ownTop) {
        SoundWorld world;
        world.enable(qevAudioEnable_EarlyReflections);
        qevAudio_Enable(world.context, qevAudioEnable_ReflectionJitter, 0);
        const float sine = std::sin(down), cosine = std::cos(down);
        // The head's own top is at a right angle to its gaze: −sine · cosine + cosine · sine = 0.
        // The world's top is plainly (0, 1, 0).
        EXPECT_EQ(qevAudio_SetListenerVectors(world.context, 0, 0, 0, 0, -sine, -cosine, 0,
                                              ownTop ? cosine : 1, ownTop ? -sine : 0),
                  qevAudioSuccess);
        qevAudio_SetAudioSourcePos(world.context, 0, 1.5f, 0.5f, -1);
        world.render(0, signals::noise(1024).data());
        world.mixIn();
        return std::pair(world.left, world.right);
    };
    // At π/2 the head looks straight down. The world's top then lies along the gaze, and their
    // cross product gives next to nothing to tell right from left by.
    for (const float down : {std::numbers::pi_v<float> / 3, std::numbers::pi_v<float> / 2}) {
        const auto [left, right] = ears(down, true);
        // The sound is on the right. This keeps two silent or two swapped renderings from passing
        // as alike.
        EXPECT_GT(signals::energy(right), 2 * signals::energy(left));
        const auto [leftToo, rightToo] = ears(down, false);
        EXPECT_THAT(leftToo, Pointwise(FloatNear(PlainWorld::rounding), left)) << down;
        EXPECT_THAT(rightToo, Pointwise(FloatNear(PlainWorld::rounding), right)) << down;
    }
}

/// In Woodworth's model a sound from the side reaches the ears after π and π/2 − 1 radii, at
/// 343 m/s. Each delay is rounded to whole samples.
TEST(Heads, DelayTheFarEarByTheirRadius) {
    // At 48 kHz, 0.04 m are 5.6 samples. The delays are rounded before they are subtracted: 18 − 3
    // = 15, whereas 17.59 − 3.20 would round to 14.
    const struct {
        float radius;
        int leftLag;
    } cases[] = {
        {0.04f, 18 - 3},  // 17.59 and 3.20
        {0.16f, 70 - 13}, // 70.34 and 12.78
    };
    for (const auto& [radius, leftLag] : cases) {
        PlainWorld world;
        EXPECT_EQ(qevAudio_SetHeadRadius(world.context, radius), qevAudioSuccess);
        qevAudio_SetAudioSourcePos(world.context, 0, 5, 0, 0);
        world.click();
        EXPECT_EQ(world.leftLag(), leftLag) << radius;
    }
}

} // namespace
