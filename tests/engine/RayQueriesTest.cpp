/*
 * Asks a scene what a ray hits, how far away, on which material and on which surface, and checks
 * which state of the scene the answer comes from. Tests place objects, bring the scene up to date
 * and then trace. A full update renews both copies of the scene. A light refresh renews just the
 * one that the caller's queries read, so the background's copy goes on giving the earlier answer.
 * A trace writes its hit into the ray, and the material and surface lookups then work from that
 * ray.
 */
#include <gtest/gtest.h>

#include "engine/TestScene.h"

namespace {

using namespace qeva;
using math::GeometryRay;
using math::Vector4;

const meshes::Faces wall = meshes::quad({-1, -1, -5}, {1, -1, -5}, {1, 1, -5}, {-1, 1, -5});

GeometryRay rayFrom(Vector4 origin, Vector4 direction) {
    GeometryRay ray;
    ray.origin = origin;
    ray.direction = direction;
    return ray;
}

// The hit comes back in the ray itself, so a lookup of the material needs the ray that this call
// has filled in, not the one that was asked with.
bool firstHit(TestScene& t, GeometryRay& ray) {
    return qevAudio_SceneTraceRayFirstHit(t.scene, &applicationRay(ray));
}

qevAudioMaterial materialOf(TestScene& t, const GeometryRay& ray) {
    return qevAudio_SceneGetRayMaterial(t.scene, &applicationRay(ray));
}

TEST(RayQueries, SeeTheSceneAsItsLastUpdateLeftIt) {
    TestScene t;
    const qevAudioMaterial material = meshes::material(t.context, 0.3f);
    const qevAudioGeometry mesh = meshes::mesh(t.context, wall, material);
    const qevAudioObject object = t.addObject(mesh, {0, 0, 1});
    const qevAudioObject parent = t.addObject(nullptr, {1, 0, 0});
    parent->transform.basis = {{0, 0, -2}, {0, 2, 0}, {2, 0, 0}};
    qevAudio_ObjectSetParent(object, parent);

    // The wall's point (0.5, 0.25, -5) goes to (0.5, 0.25, -4) through the object, and the parent
    // takes that to (-7, 0.5, -1). The ray therefore meets it after 7 units, measured in the world
    // although the parent scales by 2. In the first triangle the point is 0.125 of the way along
    // one edge and 0.625 along the other.
    const GeometryRay question = rayFrom({0, 0.5f, -1}, {-1, 0, 0});
    const auto expectHit = [&](bool isThere) {
        // Both traces start from a fresh copy, because a hit shortens tMax and what the first one
        // wrote could decide the second.
        GeometryRay ray = question;
        EXPECT_EQ(qevAudio_SceneTraceRayAnyHit(t.scene, &applicationRay(ray)), isThere);
        ray = question;
        ASSERT_EQ(firstHit(t, ray), isThere);
        EXPECT_EQ(materialOf(t, ray), isThere ? material : nullptr);
        if (!isThere) return;
        EXPECT_EQ(ray.primitiveIndex, 0u);
        EXPECT_EQ(ray.hitGeometry, mesh);
        EXPECT_FLOAT_EQ(ray.tMax, 7);
        EXPECT_FLOAT_EQ(ray.u, 0.125f);
        EXPECT_FLOAT_EQ(ray.v, 0.625f);
        // The internal material is the scene's own copy, at another address than the application's
        // handle but with the same absorption.
        const auto* own = qevAudio_SceneGetRayInternalMaterial(t.scene, &applicationRay(ray));
        ASSERT_TRUE(own && own != material);
        EXPECT_FLOAT_EQ(own->absorption.interpolate(1000), 0.3f);
    };
    expectHit(false);
    t.update();
    expectHit(true);

    qevAudio_SceneRemoveObject(t.scene, object);
    qevAudio_DestroyObject(object);
    qevAudio_DestroyGeometry(mesh);
    // The application has given up the object and the mesh by now, and the count shows that the
    // context no longer lists the geometry. The hit must still be found, from what the last update
    // stored. From here on the mesh handle serves only as an address to compare with.
    t.context->finishUpdate(nullptr);
    ASSERT_EQ(t.context->getGeometryCount(), 0u);
    expectHit(true);
    t.update();
    expectHit(false);
}

TEST(RayQueries, FollowObjectsThroughEveryChangeInBothCopies) {
    TestScene t;
    // A distance of 0 stands for a miss. Both copies are asked after a full update, so a change
    // that reaches only one of them fails here.
    const auto expectDistance = [&](float distance, const char* what) {
        t.update();
        for (const PropagationScene* copy : {&t.syncCopy(), &t.asyncCopy()}) {
            GeometryRay ray = rayFrom({0.5f, 0.25f, 0}, {0, 0, -1});
            EXPECT_FLOAT_EQ(copy->traceFirstHit(ray) ? ray.tMax : 0, distance) << what;
        }
    };
    // More than a list holds at first, so that the spheres move.
    for (int i = 0; i < 20; ++i) t.addObject(meshes::sphere(t.context, {9, float(i), 0}, 1));
    const qevAudioObject object = t.addMesh(wall);
    expectDistance(5, "at first");
    object->transform.translation = {0, 0, -3};
    expectDistance(8, "moved");

    // The box's near face is at z = -4, and the object's shift of -3 puts it at -7.
    meshes::upload(object->geometry, meshes::box({-1, -1, -6}, {1, 1, -4}));
    expectDistance(7, "uploaded anew");
    // The same box, so the tree stays as it is.
    object->geometry = meshes::sphere(t.context, {0, 0, -5}, 1);
    // The ray passes the centre at a squared distance of 0.5² + 0.25² = 0.3125, so it enters √(1 -
    // 0.3125) ≈ 0.83 before the centre's depth of 8, at about 7.17.
    expectDistance(8 - std::sqrt(1 - 0.3125f), "a sphere");

    // The new centre lies on the ray, at a depth of 3 after the object's shift, so the caller's
    // copy answers 3 - 1 = 2. The background still has the sphere at 7.17 until the full update.
    qevAudio_GeometryUploadSphere(object->geometry, 0.5f, 0.25f, 0, 1);
    t.refreshLightly();
    GeometryRay ray = rayFrom({0.5f, 0.25f, 0}, {0, 0, -1}), inBackground = ray;
    ASSERT_TRUE(firstHit(t, ray) && t.asyncCopy().traceFirstHit(inBackground));
    EXPECT_FLOAT_EQ(ray.tMax, 2);
    EXPECT_GT(inBackground.tMax, 7) << "it has a sphere of its own";
    expectDistance(2, "another sphere");

    object->flags = 0;
    expectDistance(0, "disabled");
}

TEST(RayQueries, GiveNoMaterialForAHitThatNamesNoSurface) {
    TestScene t;
    t.addMesh(wall);
    const qevAudioObject ball = t.addObject(meshes::sphere(t.context, {0, 0, 5}, 1));
    t.update();
    GeometryRay onWall = rayFrom({}, {0, 0, -1}), onBall = rayFrom({}, {0, 0, 1});
    ASSERT_TRUE(firstHit(t, onWall) && firstHit(t, onBall));
    ASSERT_TRUE(materialOf(t, onWall) && materialOf(t, onBall));

    // Each entry spoils one field of a valid hit: an index past the two objects, the other
    // object's index, the other object's geometry, a triangle past the wall's two, and a second
    // primitive on a sphere. Index and geometry must agree, so neither is enough by itself.
    GeometryRay wrong[] = {onWall, onWall, onWall, onWall, onBall};
    wrong[0].geometryIndex = 2;
    wrong[1].geometryIndex = onBall.geometryIndex;
    wrong[2].hitGeometry = ball->geometry;
    wrong[3].primitiveIndex = 2;
    wrong[4].primitiveIndex = 1;
    for (const GeometryRay& ray : wrong) {
        EXPECT_EQ(materialOf(t, ray), nullptr) << &ray - wrong;
        EXPECT_EQ(qevAudio_SceneGetRayInternalMaterial(t.scene, &applicationRay(ray)), nullptr);
    }
}

TEST(HitSurface, TellsTheObjectAndItsMaterialAsOfTheLastFullUpdate) {
    TestScene t(TestScene::repeatable(8));
    const qevAudioMaterial material = meshes::material(t.context, 0.6f, 0.5f, 0.3f);
    // An object without geometry still takes index 0, which makes the wall's index 1. Surfaces are
    // numbered by the scene's list, not by what can be hit.
    t.addObject(nullptr);
    const qevAudioObject object = t.addMesh(wall, material);
    object->transform.translation = {0, 0, -1};
    object->geometry->flags &= ~qevAudioGeometryFlag_Thin;
    const auto surface = [&] {
        GeometryRay ray = rayFrom({}, {0, 0, -1});
        // A fatal assertion cannot be used in a lambda that returns a value, so a miss is reported
        // here and the lookup goes on.
        EXPECT_TRUE(t.asyncCopy().traceFirstHit(ray));
        return t.asyncCopy().getSurface<8>(ray);
    };
    t.update();
    EXPECT_EQ(surface().objectIndex, 1u);
    EXPECT_FALSE(surface().isThin);
    EXPECT_EQ(surface().inverseTransform.translation.z(), 1);
    EXPECT_FLOAT_EQ(surface().material.reflection[7], 0.4f);
    EXPECT_FLOAT_EQ(surface().material.transmission[7], 0.3f);

    // The absorption goes from 0.6 to 0.75, so the reflection should fall from 0.4 to 0.25. The
    // light refresh must leave both this and the new flag out of the background's surface.
    qevAudio_MaterialSetFrequency(material, qevAudioMaterialProperty_Absorption, 1000, 0.75f);
    object->geometry->flags |= qevAudioGeometryFlag_Thin;
    t.refreshLightly();
    EXPECT_FLOAT_EQ(surface().material.reflection[7], 0.4f);
    EXPECT_FALSE(surface().isThin);
    t.update();
    EXPECT_FLOAT_EQ(surface().material.reflection[7], 0.25f);
    EXPECT_TRUE(surface().isThin);

    t.setFlag(qevAudioContextFlag_Transmission, false);
    t.update();
    EXPECT_EQ(surface().material.transmission[7], 0);
}

TEST(HitSurface, OfASphereFollowsAnEditOfTheMaterialThatItsHitGives) {
    TestScene t;
    t.addObject(meshes::sphere(t.context, {0, 0, -5}, 1));
    t.update();
    // The same ray serves before and after the edit, since the object keeps its index and its
    // shape.
    GeometryRay ray = rayFrom({}, {0, 0, -1});
    ASSERT_TRUE(firstHit(t, ray));
    qevAudio_MaterialSetFrequency(materialOf(t, ray), qevAudioMaterialProperty_Absorption, 1000,
                                  0.75f);
    t.update();
    EXPECT_FLOAT_EQ(t.asyncCopy().getSurface<4>(ray).material.reflection[0], 0.25f);
}

TEST(HitSurface, TakesWhatTheApplicationsFunctionsReturn) {
    // Static, because a lambda has to be without captures to become one of the plain function
    // pointers below.
    static qevAudioMaterial returned;
    const qevAudioRayFunction nothing = [](const void*, qevAudioRay*) {};
    const qevAudioSceneConfiguration rays{nothing, nothing,
                                          [](const qevAudioRay*) { return returned; }, nullptr};
    TestScene t(TestScene::repeatable(), &rays), other;
    const qevAudioMaterial ours = meshes::material(t.context, 0.25f);
    const qevAudioMaterial foreign = meshes::material(other.context, 0.5f);
    t.update();

    // The geometry is the application's own memory, of which the second word is read as the flags.
    // All bits of the first word are set in the solid case, Thin among them, and must not count.
    uint32_t solid[] = {~0u, qevAudioGeometryFlag_Enabled}, thin[] = {0, qevAudioGeometryFlag_Thin};
    const struct {
        qevAudioMaterial material;
        void* geometry;
        float reflection;
        // A material of another context and a null one both give the default reflection of 0.9,
        // and a null geometry counts as thin.
        bool isThin;
    } cases[] = {{ours, solid, 0.75f, false}, {foreign, thin, 0.9f, true}, {{}, {}, 0.9f, true}};
    for (const auto& each : cases) {
        returned = each.material;
        GeometryRay hit;
        // The scene has no object 7. With the application's own functions the index is not looked
        // up, and the surface gets object 0 and the identity transform.
        hit.primitiveIndex = hit.geometryIndex = 7;
        hit.hitGeometry = each.geometry;
        const HitSurface<4> surface = t.asyncCopy().getSurface<4>(hit);
        EXPECT_FLOAT_EQ(surface.material.reflection[0], each.reflection) << &each - cases;
        EXPECT_EQ(surface.isThin, each.isThin) << &each - cases;
        EXPECT_EQ(surface.objectIndex, 0u);
        EXPECT_EQ(distance(surface.inverseTransform.transform({1, 2, 3}), {1, 2, 3}), 0);
    }

    // No geometry names this material, and yet an edit is heard.
    returned = ours;
    qevAudio_MaterialSetFrequency(ours, qevAudioMaterialProperty_Absorption, 1000, 0.5f);
    t.update();
    EXPECT_FLOAT_EQ(t.asyncCopy().getSurface<4>({}).material.reflection[0], 0.5f);
}

} // namespace
