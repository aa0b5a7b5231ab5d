/*
 * Casts rays through the callbacks of an application's scene and checks the point, the normal and
 * the reflectances of the wall they meet.
 */
#include "api/sounds/SceneRays.h"

#include <gmock/gmock.h>

#include "dsp/AudioMaterial.h"

namespace {

using testing::Each;
using testing::FloatEq;

/// A ceiling 3 above the origin, whose normals point up.
void hitCeiling(const void*, qevAudioRay* ray) {
    const float distance = (3 - ray->origin[1]) / ray->direction[1];
    // Straight down from a height of 1, the distance is 2 ÷ −1 = −2, so the ceiling isn't hit.
    if (!(distance >= ray->tMin && distance < ray->tMax)) return;
    ray->tMax = distance;
    // Neither of unit length nor turned to the listener below; the cast has to mend both, as −1 is
    // expected.
    ray->normal[1] = 2;
    ray->primitiveIndex = 0;
}

qevAudioMaterial getWood(const qevAudioRay*) {
    static qeva::AudioMaterial wood;
    wood.absorption = qeva::AudioSpectrum(0.25f);
    return &wood;
}

TEST(SceneRays, FindTheSideOfAWallThatTheListenerSees) {
    qevAudioPropagationContext context;
    ASSERT_EQ(qevAudio_CreateContext2(&context, nullptr), qevAudioSuccess);
    const qevAudioSceneConfiguration rays{hitCeiling, hitCeiling, getWood, nullptr};
    qevAudioScene scene;
    ASSERT_EQ(qevAudio_CreateScene(context, &scene, &rays), qevAudioSuccess);

    qevAudioVector3f_ point{}, normal{};
    float reflectances[4] = {};
    castRayIntoScene({1, 1, 0}, {0, -1, 0}, &point, &normal, reflectances, scene);
    EXPECT_EQ(normal.y, 0) << "a miss writes nothing";
    EXPECT_THAT(reflectances, Each(0));

    // The distance is (3 − 1) ÷ 0.8 = 2.5, so x is 1 + 0.6 × 2.5 = 2.5.
    castRayIntoScene({1, 1, 0}, {0.6f, 0.8f, 0}, &point, &normal, reflectances, scene);
    EXPECT_FLOAT_EQ(point.x, 2.5f);
    EXPECT_FLOAT_EQ(point.y, 3);
    EXPECT_FLOAT_EQ(normal.y, -1);
    EXPECT_THAT(reflectances, Each(FloatEq(0.75f)));
    qevAudio_DestroyContext2(context);
}

} // namespace
