/*
 * Renders sound on one thread while another reads a mesh or changes geometry, materials and
 * reflection models. The first test makes the mesh reader wait until the audio thread has finished
 * 100 more blocks, so it shows whether rendering goes on during the read. The second lets a
 * builder and a director work against the main thread's rendering until enough of their rounds
 * have overlapped, and checks the samples for finite values. Atomic counters link the threads, and
 * the std::jthread destructors stop and join them before the world they use is destroyed.
 */
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstring>
#include <thread>

#include "TracedWorld.h"

namespace {

using namespace std::chrono_literals;

TEST(TracedSoundsAndThreads, PlayOnWhileAMeshIsRead) {
    TracedWorld world;
    world.useFewRays();
    world.enable(qevAudioEnable_LateReverberation);
    qevAudioAudioGeometry* const box = world.add(world.room());

    /// Gives its first bytes only when 100 more blocks have been rendered.
    struct SlowFile {
        std::string bytes;
        size_t position = 0;
        std::atomic<int> blocks = 0;
    } file;
    const auto write = [](void* user, const void* from, size_t size) {
        static_cast<SlowFile*>(user)->bytes.append(static_cast<const char*>(from), size);
        return size;
    };
    const auto read = [](void* user, void* to, size_t size) -> size_t {
        SlowFile& file = *static_cast<SlowFile*>(user);
        const auto deadline = std::chrono::steady_clock::now() + 30s;
        // The count to wait for is fixed once, on entry. Later reads don't wait, because position
        // has left 0 by then. If reading kept the audio thread from rendering, blocks would stand
        // still here.
        for (const int awaited = file.blocks + 100; file.position == 0 && file.blocks < awaited;) {
            // Without a deadline, a blocked audio thread would hang the test; giving 0 bytes ends
            // the wait.
            if (std::chrono::steady_clock::now() > deadline) return 0;
            std::this_thread::sleep_for(1ms);
        }
        size = file.bytes.copy(static_cast<char*>(to), size, file.position);
        file.position += size;
        return size;
    };
    const qevAudioSerializer serializer{read, write, nullptr, &file};
    ASSERT_EQ(qevAudio_AudioGeometryWriteMeshData(box, &serializer), qevAudioSuccess);

    // Declared after world and file, so it is stopped and joined before they go.
    std::jthread audio([&](std::stop_token stop) {
        const std::vector<float> input(512, 0.5f);
        for (; !stop.stop_requested(); ++file.blocks) {
            world.render(0, input.data());
            world.mixIn();
        }
    });
    EXPECT_EQ(qevAudio_AudioGeometryReadMeshData(box, &serializer), qevAudioSuccess);
}

TEST(TracedSoundsAndThreads, TakeChangesOfGeometryAndModelsWhileTheyPlay) {
    TracedWorld world;
    qevAudioContext_* const context = world.context;
    world.useFewRays();
    constexpr int leastRounds = 24;
    std::atomic<int> builds = 0, switches = 0;

    const std::jthread builder([&](std::stop_token stop) {
        for (; !stop.stop_requested(); ++builds) {
            const qevAudioMaterial material = world.material(0.3f, 0.1f);
            qevAudioAudioGeometry* const geometries[] = {world.add(world.room(), material),
                                                         world.add(world.wall(), material)};
            for (int i = 0; i < 4; ++i) {
                world.moveSideways(geometries[i % 2], 0.3f * float(i));
                qevAudio_AudioMaterialSetFrequency(material, i % 3, 500.0f * float(i), 0.4f);
                if (i == 3) qevAudio_AudioMaterialReset(material, builds % 3);
                // Replaces the second geometry's mesh while it may be playing: room, wall, room,
                // wall for i from 0 to 3.
                meshes::uploadWith(qevAudio_AudioGeometryUploadMeshArrays, geometries[1],
                                   i % 2 ? world.wall() : world.room(), material);
                std::this_thread::sleep_for(500us);
            }
            for (auto* geometry : geometries) qevAudio_DestroyAudioGeometry(geometry);
            qevAudio_DestroyAudioMaterial(material);
        }
    });
    const std::jthread director([&](std::stop_token stop) {
        for (int i = 0; !stop.stop_requested(); i = ++switches) {
            // Models 0, 1 and 2 get one round in eight and model 3 gets five. The cycles of 8, 3,
            // 5 and 7 rounds share no factor, so a combination of settings comes back only after
            // 840 rounds.
            qevAudio_SetReflectionModel(context, i % 8 < 4 ? i % 8 : 3);
            qevAudio_Enable(context, qevAudioEnable_EarlyReflections, i % 3 == 0);
            qevAudio_Enable(context, qevAudioEnable_LateReverberation, i % 5 > 1);
            qevAudio_Enable(context, qevAudioEnable_GenericReverberation, i % 7 == 0);
            qevAudio_UpdateRoomModelBlocking(context);
            std::this_thread::sleep_for(1ms);
        }
    });

    const std::vector<float> input(512, 0.5f);
    std::vector<float> stereo(2 * 512);
    const auto isFinite = [&] {
        return std::ranges::all_of(stereo, [](float sample) { return std::isfinite(sample); });
    };
    for (int block = 0; block < 100 || builds < leastRounds / 3 || switches < leastRounds;
         ++block) {
        for (int sound = 0; sound < 4; ++sound) {
            // The sounds run 5 blocks apart: in block 0 their ages are 0, 5, 10 and 15. From age
            // 15 a sound gets no input, so in each block one of the four is silent while three
            // play.
            const int age = (block + 5 * sound) % 20;
            if (age == 0) qevAudio_ResetAudioSource(context, sound);
            qevAudio_SetAudioSourcePos(context, sound, float(sound) - 2, 0, -0.2f * float(age));
            ASSERT_EQ(
                qevAudio_SpatializeMonoSourceInterleaved(context, sound, nullptr, stereo.data(),
                                                         age < 15 ? input.data() : nullptr),
                qevAudioSuccess);
            ASSERT_TRUE(isFinite());
        }
        qevAudio_MixInSharedReverbInterleaved(context, nullptr, stereo.data());
        ASSERT_TRUE(isFinite());
        std::this_thread::sleep_for(1ms); // the mutex isn't fair
    }
}

} // namespace
