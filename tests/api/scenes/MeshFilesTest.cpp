/*
 * Builds mesh files byte by byte, reads them through the public calls and compares what is written
 * back. One valid file with a single triangle is the base, and most cases overwrite a few bytes of
 * it at a known offset or change its length. The offsets are written out as numbers, so a change
 * to the layout has to be carried through all the tests.
 */
#include <cmath>
#include <ctime>

#include "Bytes.h"
#include "api/Meshes.h"
#include "api/World.h"
#include "engine/MeshPreprocessor.h"
#include "platform/CountingAllocator.h"
#include "platform/TemporaryFile.h"

namespace {

using namespace qeva;

// Eight letters and eight bytes, 16 in all. The version is the 16-bit number at byte 10, lowest
// byte first.
const std::string header = "QEVAMESH" + bytesOf<uint8_t>({0, 0, 1, 0, 0, 0, 0, 0});

// A point count, then a frequency and a value for each point: 4 + 8 = 12 bytes with one point.
std::string spectrumOf(float value) { return bytesOf({1u}) + bytesOf({1000.0f, value}); }

// Absorption, scattering and transmission, then speed and density, then one more spectrum. That
// makes 3 × 12 + 8 + 12 = 56 bytes, so the speed is at 80 + 36 = 116 in the file below, and the
// file ends at 80 + 56 = 136.
std::string materialOf(float absorption) {
    return spectrumOf(absorption) + spectrumOf(0.25f) + spectrumOf(0.125f) +
           bytesOf({1500.0f, 1000.0f}) + spectrumOf(2);
}

/// The counts begin at byte 16, the vertices at 28, the triangle at 64 and the material at 80.
const std::string oneTriangle = header + bytesOf({3u, 1u, 1u}) +
                                bytesOf<float>({0, 0, 0, 1, 0, 0, 0, 1, 0}) +
                                bytesOf({0u, 1u, 2u, 0u}) + materialOf(0.75f);

// Overwrites as many bytes as T has, so the type of the argument matters: 3u covers four bytes,
// uint16_t two. It works on a copy, and calls can be nested to change several places.
template <typename T>
std::string with(size_t offset, T value, std::string file = oneTriangle) {
    return file.replace(offset, sizeof(T), bytesOf({value}));
}

struct MeshFiles : testing::Test {
    qevAudioResult read(const std::string& file) {
        return readFrom(file, qevAudio_GeometryReadMeshData, mesh);
    }
    std::string write() { return written(qevAudio_GeometryWriteMeshData, mesh); }
    const SurfaceMesh& content() { return *static_cast<GeometricAudioMesh*>(mesh)->surfaceMesh; }

    const CountingAllocator allocator;
    World world;
    const qevAudioGeometry mesh = meshes::emptyMesh(world.context);
};

TEST_F(MeshFiles, AreReadAndWrittenBackTheSame) {
    const std::string empty = header + bytesOf({0u, 0u, 0u});
    EXPECT_EQ(write(), empty);

    ASSERT_EQ(oneTriangle.size(), 136u);
    const TemporaryFile file(oneTriangle);
    ASSERT_EQ(qevAudio_GeometryReadMeshFile(mesh, file.path()), qevAudioSuccess);
    EXPECT_EQ(write(), oneTriangle);
    // The triangle has two sides of length 1 at a right angle, so its area is 0.5.
    EXPECT_EQ(content().sampler.totalArea, 0.5f);
    const auto& bands = content().getMaterial(0).inBands<4>();
    EXPECT_EQ(bands.reflection[0], 0.25f);
    EXPECT_EQ(bands.scattering[0], 0.25f);
    EXPECT_EQ(bands.transmission[0], 0.125f);
    EXPECT_EQ(bands.interior.speed, 1500);

    ASSERT_EQ(read(empty), qevAudioSuccess);
    ASSERT_EQ(qevAudio_GeometryWriteMeshFile(mesh, file.path()), qevAudioSuccess);
    EXPECT_EQ(file.bytes(), empty);
}

TEST_F(MeshFiles, AreReadToTheirLastByteAndNoFurther) {
    // The second copy gives a reader that goes too far something to consume. Without it, running
    // into the end could hide the mistake.
    std::string two = oneTriangle + oneTriangle;
    MemoryStream stream{reinterpret_cast<uint8_t*>(two.data()), two.size()};
    const qevAudioSerializer from{memoryReadCallback, nullptr, nullptr, &stream};
    EXPECT_EQ(qevAudio_GeometryReadMeshData(mesh, &from), qevAudioSuccess);
    EXPECT_EQ(stream.position, 136u);
}

TEST_F(MeshFiles, GiveAMeshMaterialsOfItsOwn) {
    // Sets the material count to 20 and points the triangle at the last one, index 19. The loop
    // then appends the 19 further materials.
    std::string file = with(76, 19u, with(24, 20u));
    for (int i = 1; i < 20; ++i) file += materialOf(0.5f);
    ASSERT_EQ(read(file), qevAudioSuccess);
    for (uint32_t i = 0; i < 20; ++i)
        EXPECT_EQ(content().userMaterials[i], &content().materialRecords[i]);
    // This looks a material up by triangle. Triangle 0 uses material 19 with absorption 0.5;
    // material 0 would give 1 - 0.75 = 0.25.
    EXPECT_EQ(content().getMaterial(0).inBands<4>().reflection[0], 0.5f);
}

TEST_F(MeshFiles, AreTidiedWhereTheyAreOdd) {
    // Each pair holds a file and what is written after reading it. Negative speed and density
    // become 0. A triangle with an infinite vertex is dropped, so its count becomes 0 and its 16
    // bytes go, but the vertices stay.
    const std::pair<std::string, std::string> cases[] = {
        {with(12, 7u, with<uint16_t>(8, 0xFFFF)), oneTriangle}, // the flag and the reserved bytes
        {with(116, -1.0f, with(120, -1.0f)), with(116, 0.0f, with(120, 0.0f))},
        {with(32, INFINITY), with(20, 0u, with(32, INFINITY)).erase(64, 16)},
    };
    for (const auto& [odd, tidy] : cases) {
        ASSERT_EQ(read(odd), qevAudioSuccess);
        EXPECT_EQ(write(), tidy);
    }
}

// In quadratic time this would take a quarter of a minute.
TEST_F(MeshFiles, SortALongSpectrumQuicklyAndKeepTheLastOfEqualFrequencies) {
    constexpr uint32_t count = 300'000;
    // The falling spectrum has each frequency twice, first with 0.25 and then with 0.5, so 600,000
    // points must shrink to 300,000. The frequencies are whole numbers below 2^24, which a float
    // holds exactly.
    std::string falling = bytesOf({2 * count}), rising = bytesOf({count});
    for (uint32_t i = 0; i < count; ++i) {
        falling += bytesOf({float(count - i), 0.25f, float(count - i), 0.5f});
        rising += bytesOf({float(i + 1), 0.5f});
    }
    const auto withAbsorption = [](const std::string& spectrum) {
        return std::string(oneTriangle).replace(80, spectrumOf(0).size(), spectrum);
    };
    // std::clock counts processor time, so waiting for other processes doesn't add to it.
    const std::clock_t start = std::clock();
    ASSERT_EQ(read(withAbsorption(falling)), qevAudioSuccess);
    EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
    EXPECT_TRUE(write() == withAbsorption(rising));
}

TEST_F(MeshFiles, ThatAreDamagedCostLittleAndChangeNothing) {
    std::vector<std::string> damaged = {
        with(7, 'X'),           with<uint16_t>(10, 2), // the magic, the version
        with(72, 3u),           with(76, 1u),          // a vertex index, the material index
        with(84, INFINITY),     with(88, NAN),         // the absorption's point
        with(116, NAN),         with(120, INFINITY),   // speed and density
        with(16, 200'000'000u), with(16, 0xFFFFFFFFu), // vertices
        with(20, 80'000'000u),  with(20, 0xFFFFFFFFu), // triangles
        with(24, 0xFFFFFFFFu),  with(80, 0xFFFFFFFFu), // materials, points
    };
    // Adds each prefix of the file, from 0 to 135 bytes.
    for (size_t size = 0; size < oneTriangle.size(); ++size)
        damaged.push_back(oneTriangle.substr(0, size));

    // The mesh is filled first, so that a failed read which empties or alters it shows in the next
    // write.
    ASSERT_EQ(read(oneTriangle), qevAudioSuccess);
    for (size_t i = 0; i < damaged.size(); ++i) {
        EXPECT_EQ(read(damaged[i]), qevAudioError_OperationFailed) << i;
        EXPECT_EQ(write(), oneTriangle) << i;
    }
    // 200,000,000 vertices of 12 bytes would be 2.4 GB, so a count in the file must not be trusted
    // for an allocation before the data is there.
    EXPECT_LT(allocator.peakBytes, 4'000'000u);
}

TEST_F(MeshFiles, FailAtAShortWrite) {
    ASSERT_EQ(read(oneTriangle), qevAudioSuccess);
    uint8_t room[136];
    // Sizes 1 to 135 stop the write at each place short of the full 136 bytes.
    for (size_t size = 1; size < sizeof(room); ++size) {
        MemoryStream stream{room, size};
        const qevAudioSerializer to{nullptr, memoryWriteCallback, nullptr, &stream};
        EXPECT_EQ(qevAudio_GeometryWriteMeshData(mesh, &to), qevAudioError_OperationFailed) << size;
    }
}

TEST_F(MeshFiles, ArentEmptiedForASphere) {
    const qevAudioGeometry sphere = meshes::sphere(world.context, {0, 0, 0}, 1);
    // Opening a file for writing normally empties it, so the kind of geometry has to be checked
    // before the file is opened.
    const TemporaryFile file("0123456789");
    EXPECT_EQ(qevAudio_GeometryWriteMeshFile(sphere, file.path()), qevAudioError_InvalidParam);
    EXPECT_EQ(qevAudio_GeometryWriteMeshFileObj(sphere, file.path()), qevAudioError_InvalidParam);
    EXPECT_EQ(file.bytes(), "0123456789");
}

} // namespace
