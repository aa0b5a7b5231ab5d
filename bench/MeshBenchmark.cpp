/*
 * Times two ways to fill a mesh geometry: uploading arrays, and reading back serialized mesh data
 * from memory. Both pass through Room::compareToTree, whose floor builds just a bounding-volume
 * tree over the same triangles. The ratio thus shows what checking, copying and parsing add to the
 * tree.
 */
#include <benchmark/benchmark.h>

#include <vector>

#include "Floor.h"
#include "geometry/AABBTree4.h"
#include "geometry/BumpyRoom.h"
#include "platform/Serializer.h"

using namespace qeva;

namespace {

/// A room of 65,712 triangles, and a mesh geometry to put it into.
struct Room {
    Room() {
        qevAudio_CreateContext2(&context, nullptr);
        qevAudio_CreateGeometry(context, qevAudioGeometryType_Mesh, &geometry);
    }
    ~Room() { qevAudio_DestroyContext2(context); }

    qevAudioResult upload() const {
        // A single group covers the whole mesh, starting at triangle 0.
        const qevAudioMeshGroup group{0, mesh.triangles.size(), qevAudioFaceType_Triangles,
                                      nullptr};
        return qevAudio_GeometryUploadMeshArrays(
            geometry, mesh.vertices.data(), 0, mesh.vertices.size(), sizeof(math::Vector4),
            qevAudioScalarType_Float32, mesh.triangles.data(), 0, 3 * mesh.triangles.size(),
            qevAudioScalarType_UInt32, &group, 1, nullptr);
    }

    /// The floor: nothing but building the tree.
    template <typename Work>
    void compareToTree(benchmark::State& state, Work work) const {
        compareToFloor(
            state,
            [&] {
                // Marks the run as failed, so that a quick refusal can't pass for a fast result.
                if (work() != qevAudioSuccess) state.SkipWithError("refused");
            },
            [&] {
                // A new tree for each turn, so that no memory is reused from the last; freeing it
                // is timed as well.
                math::AABBTree4<math::SimpleTriangleMesh> tree;
                tree.source = &mesh;
                tree.rebuild();
            });
    }

    const math::SimpleTriangleMesh mesh = math::bumpyRoom(74, 0.02f);
    qevAudioPropagationContext context;
    qevAudioGeometry geometry;
};

void uploadMesh(benchmark::State& state) {
    const Room room;
    room.compareToTree(state, [&] { return room.upload(); });
}

void readMeshFromMemory(benchmark::State& state) {
    const Room room;
    room.upload();
    MemoryStream stream{nullptr, 0};
    // Keeps the address of the stream, so the stream can be given a new buffer below without
    // making a new serializer.
    const qevAudioSerializer memory{memoryReadCallback, memoryWriteCallback, nullptr, &stream};
    qevAudio_GeometryWriteMeshData(room.geometry, &memory); // only counts
    // The pass without a buffer has moved the position to the size needed, which now sets the size
    // of the real one. Assigning the stream anew also puts the position back to the start for the
    // second write.
    std::vector<uint8_t> file(stream.position);
    stream = {file.data(), file.size()};
    qevAudio_GeometryWriteMeshData(room.geometry, &memory);

    room.compareToTree(state, [&] {
        // Each read leaves the position at the end of the data, so it must be rewound for the
        // next.
        stream.position = 0;
        return qevAudio_GeometryReadMeshData(room.geometry, &memory);
    });
}

BENCHMARK(uploadMesh)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(readMeshFromMemory)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
