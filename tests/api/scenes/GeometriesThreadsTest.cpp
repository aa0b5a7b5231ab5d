/*
 * Runs edits, uploads, writes and ray queries from several threads at once and then checks what
 * state the geometry and material are left in. The first test keeps three helper threads busy on
 * two meshes and a shared material until two upload threads count a shared atomic down to zero.
 * The second destroys a material on one thread while another updates the scene and traces rays.
 * Both rely on std::jthread joining in its destructor, so the scopes decide when results may be
 * read.
 */
#include <atomic>
#include <thread>

#include "Bytes.h"
#include "api/Meshes.h"
#include "api/World.h"
#include "engine/MeshPreprocessor.h"
#include "engine/TestScene.h"
#include "geometry/BumpyRoom.h"
#include "platform/CountingAllocator.h"

namespace {

TEST(GeometriesThreads, UploadWriteEditAndConvertAtOnce) {
    const CountingAllocator allocator;
    World world;
    const meshes::Faces room = meshes::facesOf(qeva::math::bumpyRoom(37, 0.02f));
    ASSERT_GT(room.indices.size() / 3, 16384u);
    const qevAudioMaterial material = meshes::material(world.context, 0.3f);
    const qevAudioGeometry first = meshes::emptyMesh(world.context);
    const qevAudioGeometry second = meshes::emptyMesh(world.context);
    const qevAudioGeometry copy = meshes::emptyMesh(world.context);

    // Counts the upload threads still at work. Each takes one off as its last step, and the helper
    // threads loop until it reaches zero, so it has to match the number of upload threads started
    // below.
    std::atomic<int> uploading = 2;
    const auto upload = [&](qevAudioGeometry mesh, uint64_t threadCount) {
        const qevAudioMeshSimplificationParameters simplify{1, 1, 0.1f, threadCount};
        for (int i = 0; i < 20; ++i)
            EXPECT_EQ(meshes::upload(mesh, meshes::box({0, 0, 0}, {1, 1, 1}), material), 0);
        EXPECT_EQ(meshes::upload(mesh, room, material, &simplify), qevAudioSuccess);
        --uploading;
    };
    // Calls work with a rising turn number and sleeps for that many microseconds, so the pauses
    // grow from 0 and the calls meet the uploads at shifting moments. The thread keeps its own
    // copy of work.
    const auto meanwhile = [&](auto work) {
        return std::jthread([&uploading, work] {
            for (int turn = 0; uploading > 0; ++turn) {
                work(turn);
                std::this_thread::sleep_for(std::chrono::microseconds(turn));
            }
        });
    };
    {
        // Leaving this block joins all five threads, so the checks after it read the meshes with
        // nobody writing.
        const std::jthread threads[] = {
            // Whatever is written is a whole mesh.
            meanwhile([&](int) {
                EXPECT_EQ(readFrom(written(qevAudio_GeometryWriteMeshData, first),
                                   qevAudio_GeometryReadMeshData, copy),
                          qevAudioSuccess);
            }),
            meanwhile([&](int turn) {
                if (turn % 40 == 0) qevAudio_MaterialReset(material, 0);
                // The frequency falls from 20000 at turn 0 to 10000 at turn 1 and 500 at turn 39.
                // The reset at each 40th turn stops the points piling up.
                qevAudio_MaterialSetFrequency(material, 0, 20000.0f / float(turn + 1), 0.5f);
            }),
            meanwhile([&](int) {
                const auto& mesh = static_cast<qeva::GeometricAudioMesh&>(*second);
                mesh.preprocessor.getRefreshedContent(mesh, true);
            }),
            std::jthread(upload, first, 2),
            std::jthread(upload, second, 3),
        };
    }

    for (const qevAudioGeometry mesh : {first, second}) {
        const auto& content = *static_cast<qeva::GeometricAudioMesh*>(mesh)->surfaceMesh;
        EXPECT_LT(content.triangleMesh.getTriangleCount(), 2000u);
        // 2 × (12 × 4 + 12 × 8 + 4 × 8) = 352.
        EXPECT_NEAR(content.sampler.totalArea, 352, 10); // of a box of 12 × 4 × 8 m
    }
}

TEST(GeometriesThreads, KeepAMaterialThatIsDestroyedUnderUpdatesAndRays) {
    TestScene t;
    t.setProperty(qevAudioContextProperty_ListenerRayCount, 10);
    t.addListener();
    t.addSource({1, 0, 0});
    const qevAudioGeometry room = meshes::emptyMesh(t.context);
    t.addObject(room);
    for (int round = 0; round < 10; ++round) {
        const qevAudioMaterial material = meshes::material(t.context, 0.3f);
        meshes::upload(room, meshes::box({-2, -2, -2}, {2, 2, 2}), material);
        t.update();
        qevAudioRay ray{};
        ray.direction[0] = 1;
        ray.tMax = 10;
        ASSERT_TRUE(qevAudio_SceneTraceRayFirstHit(t.scene, &ray));
        const qevAudioMaterial own = qevAudio_SceneGetRayInternalMaterial(t.scene, &ray);

        std::atomic<bool> isDestroyed = false;
        // Declared after the flag and joined at the end of each round, even when an assertion
        // returns early, so the references it captures stay valid.
        const std::jthread script([&] {
            qevAudio_MaterialSetFrequency(material, qevAudioMaterialProperty_Absorption, 1000,
                                          0.6f);
            qevAudio_DestroyMaterial(material);
            isDestroyed = true;
        });
        t.context->updateAsync(0.05f, t.scene);
        // Asks at least once, even if the script has already finished. The found handle is only
        // compared, since it may be destroyed by then, while the internal one is read through.
        do {
            const qevAudioMaterial found = qevAudio_SceneGetRayMaterial(t.scene, &ray);
            ASSERT_TRUE(found == material || found == own);
            ASSERT_EQ(own->context, t.context); // every call on it reads this before it locks
            std::this_thread::yield();
        } while (!isDestroyed);
        t.update();
        const auto& bands = static_cast<qeva::GeometricAudioMaterial*>(own)->inBands<4>();
        // The last absorption, 0.6, has reached the internal material although its source is gone:
        // 1 - 0.6 = 0.4. The first value would give 0.7.
        ASSERT_FLOAT_EQ(bands.reflection[0], 0.4f);
    }
}

} // namespace
