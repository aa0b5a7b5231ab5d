/*
 * Exercises scenes through the C calls: their lists of objects and sources, the statistics an
 * update leaves in an attached result, and ray queries answered by callbacks. World supplies a
 * scene that already holds one object, one source and one listener, so the expected counts start
 * from one. For the ray queries, Floor plays the application's geometry, and the ray record itself
 * carries the hit from the tracing callback to the material callback.
 */
#include "api/World.h"
#include "engine/AudioContext.h"

namespace {

size_t countSources(qevAudioScene scene) {
    size_t count = 0;
    qevAudio_SceneGetSourceCount(scene, &count);
    return count;
}

TEST(Scenes, ListWhatIsAddedInItsOrder) {
    World world;
    qevAudioObject objects[3] = {world.object};
    for (int i : {1, 2}) {
        qevAudio_CreateObject(world.context, &objects[i], nullptr);
        qevAudio_SceneAddObject(world.scene, objects[i]);
    }
    // Taking out the middle one of three leaves objects 0 and 2, which must close up to indices 0
    // and 1, hence the 2 * i below.
    qevAudio_SceneRemoveObject(world.scene, objects[1]);
    EXPECT_EQ(qevAudio_SceneRemoveObject(world.scene, objects[1]), 0) << "already gone";
    size_t count = 0;
    qevAudio_SceneGetObjectCount(world.scene, &count);
    ASSERT_EQ(count, 2u);
    for (size_t i : {0, 1}) {
        qevAudioObject object;
        qevAudio_SceneGetObject(world.scene, i, &object);
        EXPECT_EQ(object, objects[2 * i]);
    }

    // The source is in the scene already. Adding it again makes a second entry, and removing it
    // takes away just one of the two.
    qevAudio_SceneAddSource(world.scene, world.source);
    EXPECT_EQ(countSources(world.scene), 2u);
    qevAudio_SceneRemoveSource(world.scene, world.source);
    EXPECT_EQ(countSources(world.scene), 1u);
    qevAudio_SceneClearSources(world.scene);
    EXPECT_EQ(countSources(world.scene), 0u);
}

TEST(Scenes, ShowTheLastUpdateInTheirResult) {
    World world;
    qevAudioSceneResult result;
    qevAudio_CreateSceneResult(&result);
    qevAudio_SceneResultSetFlags(result, qevAudioSceneResultFlag_Statistics);
    qevAudio_SceneSetResult(world.scene, result);
    const auto read = [&](uint32_t property) {
        float value = -1;
        EXPECT_EQ(qevAudio_SceneResultGetPropertyf(result, property, &value), 0);
        return value;
    };
    const auto sourceCount = [&] { return read(qevAudioSceneResultProperty_SourceCount); };

    EXPECT_EQ(sourceCount(), 0);
    qevAudio_SceneUpdate(world.scene, 0.1f);
    EXPECT_EQ(sourceCount(), 1);
    EXPECT_EQ(read(qevAudioSceneResultProperty_ListenerCount), 1);
    EXPECT_EQ(read(qevAudioSceneResultProperty_ObjectCount), 1);
    EXPECT_EQ(read(qevAudioSceneResultProperty_ActiveSourceCount), 1);

    // Locks are counted: two locks need two unlocks, and a third unlock is an error. Until the
    // count is back at zero, updates leave the readable numbers alone, so the source added here
    // stays unseen.
    qevAudio_SceneResultLock(result);
    qevAudio_SceneResultLock(result);
    qevAudio_SceneAddSource(world.scene, world.source);
    for (int i = 0; i < 3; ++i) qevAudio_SceneUpdate(world.scene, 0.1f);
    qevAudio_SceneResultUnlock(result);
    qevAudio_SceneUpdate(world.scene, 0.1f);
    EXPECT_EQ(sourceCount(), 1) << "there is still a lock";
    EXPECT_EQ(qevAudio_SceneResultUnlock(result), 0);
    EXPECT_EQ(qevAudio_SceneResultUnlock(result), qevAudioError_Unknown);
    qevAudio_SceneUpdateAsync(world.scene, 0.1f);
    qevAudio_SceneFinishUpdate(world.scene);
    EXPECT_EQ(sourceCount(), 2);

    qevAudio_SceneResultSetFlag(result, qevAudioSceneResultFlag_Statistics, false);
    qevAudio_SceneClearSources(world.scene);
    qevAudio_SceneUpdate(world.scene, 0.1f);
    // The scene has no sources now, so a 0 would mean that the update wrote statistics although
    // the flag was off.
    EXPECT_NE(sourceCount(), 0) << "nobody asked for it";

    float value;
    EXPECT_EQ(qevAudio_SceneResultGetPropertyf(result, 11, &value), qevAudioError_InvalidParam);
    qevAudio_DestroyScene(world.scene);
    qevAudio_DestroySceneResult(result);
}

/// A floor at y = 0, for rays that fall straight down.
struct Floor {
    static void traceFirstHit(const void* floor, qevAudioRay* ray) {
        const float distance = ray->origin[1] / -ray->direction[1];
        // Written as a negation so that a NaN distance, from 0 / 0, counts as a miss too. A miss
        // leaves the ray untouched.
        if (!(distance > ray->tMin && distance < ray->tMax)) return;
        ray->tMax = distance;
        ray->primitiveIndex = 5;
        // The material callback gets nothing but the ray, so the floor has to travel in it.
        ray->hitGeometry = const_cast<void*>(floor);
    }
    // Reports a hit whatever the ray's range is, which tells its answers from those of
    // traceFirstHit.
    static void traceAnyHit(const void*, qevAudioRay* ray) { ray->primitiveIndex = 0; }
    static qevAudioMaterial getMaterial(const qevAudioRay* ray) {
        return static_cast<const Floor*>(ray->hitGeometry)->material;
    }

    qevAudioMaterial material;
};

TEST(Scenes, TraceRaysWithTheApplicationsFunctions) {
    World world;
    const Floor floor{world.context->createMaterial()};
    qevAudioSceneConfiguration rays{Floor::traceFirstHit, Floor::traceAnyHit, Floor::getMaterial,
                                    &floor};
    qevAudioScene scene;
    ASSERT_EQ(qevAudio_CreateScene(world.context, &scene, &rays), 0);

    const qevAudioRay down{{0, 3, 0}, {0, -1, 0}, 0, 100, 0, QEV_AUDIO_NO_PRIMITIVE,
                           {},        0,          0, {},  0};
    qevAudioRay ray = down;
    EXPECT_TRUE(qevAudio_SceneTraceRayFirstHit(scene, &ray));
    EXPECT_EQ(ray.tMax, 3);
    EXPECT_EQ(qevAudio_SceneGetRayMaterial(scene, &ray), floor.material);
    EXPECT_EQ(qevAudio_SceneGetRayInternalMaterial(scene, &ray), floor.material);

    ray.tMax = 1; // the hit of the last query is still in the record
    // The floor at distance 3 is now out of range and the callback writes nothing, so the old
    // primitive index 5 must not pass for a new hit.
    EXPECT_FALSE(qevAudio_SceneTraceRayFirstHit(scene, &ray));
    EXPECT_EQ(qevAudio_SceneGetRayMaterial(scene, &ray), nullptr);
    EXPECT_TRUE(qevAudio_SceneTraceRayAnyHit(scene, &ray));

    rays.traceRayAnyHit = nullptr;
    ASSERT_EQ(qevAudio_CreateScene(world.context, &scene, &rays), 0);
    ray = down;
    EXPECT_FALSE(qevAudio_SceneTraceRayFirstHit(scene, &ray)) << "two functions aren't enough";
}

} // namespace
