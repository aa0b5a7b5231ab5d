/*
 * Tests geometries from upload to traced ray, mostly meshes. An upload goes through the exported
 * functions, and the result is then examined from three sides: as OBJ text, as serialized mesh
 * data, and as the surface content that the preprocessor holds. Each successful upload replaces
 * that content with a new shared object, so a reference taken earlier still shows the old state.
 * Materials are either followed in the context's pool or copied into the content, and a refresh
 * brings the followed ones up to date.
 */
#include <cmath>
#include <functional>

#include "Bytes.h"
#include "api/Meshes.h"
#include "api/World.h"
#include "engine/AudioContext.h"
#include "engine/MeshPreprocessor.h"
#include "geometry/BumpyRoom.h"
#include "platform/CountingAllocator.h"
#include "platform/TemporaryFile.h"

namespace {

using namespace qeva;
using testing::ElementsAre;

// The cast is unchecked, so the handle must be that of a mesh and not of a sphere.
GeometricAudioMesh& inside(qevAudioGeometry mesh) {
    return static_cast<GeometricAudioMesh&>(*mesh);
}

// The returned reference keeps this content alive even after another upload or the end of the
// mesh.
Shared<SurfaceMesh> contentOf(qevAudioGeometry mesh) {
    return inside(mesh).preprocessor.getContent(inside(mesh));
}

std::string objOf(qevAudioGeometry mesh) {
    // The file must last until its bytes have been read back, which happens before this local is
    // destroyed.
    const TemporaryFile file;
    EXPECT_EQ(qevAudio_GeometryWriteMeshFileObj(mesh, file.path()), qevAudioSuccess);
    return file.bytes();
}

math::GeometryRay traceAhead(const SurfaceMesh& mesh) {
    math::GeometryRay ray;
    // Off the centre, so that the ray misses the diagonal between the two triangles of a quad and
    // the hit is unambiguous. After the trace, tMax is the distance of the hit.
    ray.origin = {0.5f, 0.25f, 0.0f};
    ray.direction = {0.0f, 0.0f, -1.0f};
    mesh.tree.intersectRay(&mesh.tree, &ray);
    return ray;
}

// Lies 5 in front of the ray's origin and measures 2 × 2, hence the distance of 5 and the area of
// 4 in the tests.
const meshes::Faces quadAhead = meshes::quad({-1, -1, -5}, {1, -1, -5}, {1, 1, -5}, {-1, 1, -5});

// The three numbers are parameters because half floats have no type here and must come as bit
// patterns.
template <typename T>
std::string quadVertices(T one = 1, T minusOne = -1, T minusFive = -5) {
    return bytesOf<T>({minusOne, minusOne, minusFive, one, minusOne, minusFive, one, one, minusFive,
                       minusOne, one, minusFive});
}

/// Behind six that name no vertex.
template <typename T>
std::string quadIndices(T high = 0) {
    // With four vertices a 9 is out of range, so a reader that ignored the group's first index
    // would not get this quad. The casts undo the promotion to int, which braces would refuse to
    // narrow.
    return bytesOf<T>({9, 9, 9, 9, 9, 9, high, T(high + 1), T(high + 2), T(high + 3)});
}

TEST(Geometries, KeepWhatTheApplicationSets) {
    World world;
    const qevAudioGeometry sphere = meshes::sphere(world.context, {1, 2, 3}, 4);
    const auto& ours = static_cast<const GeometricAudioSphere&>(*sphere);
    EXPECT_THAT((std::array{ours.centre.x(), ours.centre.y(), ours.centre.z(), ours.radius}),
                ElementsAre(1, 2, 3, 4));
    // No material was given, so this is the default one, with an absorption of 0.1.
    EXPECT_FLOAT_EQ(ours.material->inBands<4>().reflection[0], 0.9f);

    uint32_t flags;
    qevAudio_GeometrySetFlag(sphere, qevAudioGeometryFlag_Thin, false);
    qevAudio_GeometryGetFlags(sphere, &flags);
    EXPECT_EQ(flags, qevAudioGeometryFlag_Enabled);
    qevAudio_GeometrySetFlags(sphere, 0x12);
    qevAudio_GeometryGetFlags(sphere, &flags);
    EXPECT_EQ(flags, 0x12u);

    void* userData;
    qevAudio_GeometrySetUserData(sphere, &world);
    qevAudio_GeometryGetUserData(sphere, &userData);
    EXPECT_EQ(userData, &world);
}

TEST(MeshUpload, TakesEveryNumberFormatAtAnyAddress) {
    // For half floats, 0x3C00 is 1, 0xBC00 is −1 and 0xC500 is −5.
    const std::pair<qevAudioScalarType, std::string> vertexForms[] = {
        {qevAudioScalarType_Int8, quadVertices<int8_t>()},
        {qevAudioScalarType_Int16, quadVertices<int16_t>()},
        {qevAudioScalarType_Int32, quadVertices<int32_t>()},
        {qevAudioScalarType_Int64, quadVertices<int64_t>()},
        {qevAudioScalarType_Float16, quadVertices<uint16_t>(0x3C00, 0xBC00, 0xC500)},
        {qevAudioScalarType_Float32, quadVertices<float>()},
        {qevAudioScalarType_Float64, quadVertices<double>()},
    };
    // Ordered by the value of the scalar type, since the loop below uses that value as the index.
    // The 64-bit forms add 2^32 or 2^63 to each index, which vanishes in the low 32 bits.
    const std::string indexForms[] = {
        quadIndices<int8_t>(),          quadIndices<uint8_t>(),           quadIndices<int16_t>(),
        quadIndices<uint16_t>(),        quadIndices<int32_t>(),           quadIndices<uint32_t>(),
        quadIndices<int64_t>(1l << 32), quadIndices<uint64_t>(1ul << 63), // the low half counts
    };
    World world;
    for (const auto& [vertexType, packed] : vertexForms) {
        for (qevAudioScalarType indexType = 0; indexType < 8; ++indexType) {
            SCOPED_TRACE(testing::Message() << "types " << vertexType << " and " << indexType);
            // Odd index types get 5 bytes between vertices and even ones none, so both an explicit
            // stride and the 0 for tightly packed data are used. Bytes of three Int8 make a stride
            // of 8, for example.
            const size_t gap = indexType % 2 * 5, vertexSize = packed.size() / 4;
            // Three bytes in front of the vertices and one in front of the indices put the wider
            // numbers at odd addresses, so they can't be read through a plain typed pointer.
            std::string vertices = "...";
            for (size_t i = 0; i < 4; ++i)
                vertices += packed.substr(i * vertexSize, vertexSize) + std::string(gap, '.');
            const std::string indices = "." + indexForms[indexType];
            // The first number counts indices, not faces, and skips the six nines.
            const qevAudioMeshGroup group{6, 1, qevAudioFaceType_Quads, nullptr};

            const qevAudioGeometry mesh = meshes::emptyMesh(world.context);
            // The index count is 0, yet the quad arrives: the group says which indices are read.
            ASSERT_EQ(qevAudio_GeometryUploadMeshArrays(
                          mesh, vertices.data(), 3, 4, gap ? vertexSize + gap : 0, vertexType,
                          indices.data(), 1, 0, indexType, &group, 1, nullptr),
                      qevAudioSuccess);
            EXPECT_EQ(objOf(mesh),
                      "# Vertex Count: 4\n# Triangle Count: 2\n"
                      "v -1.000000 -1.000000 -5.000000 \nv 1.000000 -1.000000 -5.000000 \n"
                      "v 1.000000 1.000000 -5.000000 \nv -1.000000 1.000000 -5.000000 \n"
                      "f 1 2 3 \nf 3 4 1 \n");

            // The ray meets the quad at (0.5, 0.25), in the triangle a, b, c. There b weighs 0.125
            // and c 0.625, which are u and v.
            const math::GeometryRay ray = traceAhead(*contentOf(mesh));
            EXPECT_EQ(ray.primitiveIndex, 0u);
            EXPECT_FLOAT_EQ(ray.tMax, 5);
            EXPECT_FLOAT_EQ(ray.u, 0.125f);
            EXPECT_FLOAT_EQ(ray.v, 0.625f);
            EXPECT_EQ(ray.hitGeometry, mesh);
            EXPECT_EQ(contentOf(mesh)->sampler.totalArea, 4);
        }
    }
}

TEST(MeshUpload, DropsTrianglesThatArentFiniteAndFacesOfUnknownTypes) {
    // Five vertices of three halves. The fourth has a NaN (0x7E00) and the fifth a negative
    // infinity (0xFC00).
    const uint16_t halves[] = {0, 0, 0, 0x3C00, 0, 0, 0, 0x3C00, 0, 0, 0, 0x7E00, 0xFC00, 0, 0};
    const uint8_t indices[] = {0, 1, 3, 0, 1, 2, 4, 1, 2, 2, 1, 0};
    // The first group loses its triangle to the NaN. The second has an unknown type and is
    // skipped, so its huge face count does no harm. The third keeps 0, 1, 2 and loses 4, 1, 2, and
    // the last keeps 2, 1, 0.
    const qevAudioMeshGroup groups[] = {{0, 1, qevAudioFaceType_Triangles, nullptr},
                                        {0, ~0ul, 2, nullptr},
                                        {3, 2, qevAudioFaceType_Triangles, nullptr},
                                        {9, 1, qevAudioFaceType_Triangles, nullptr}};
    World world;
    const qevAudioGeometry mesh = meshes::emptyMesh(world.context);
    ASSERT_EQ(qevAudio_GeometryUploadMeshArrays(mesh, halves, 0, 5, 0, qevAudioScalarType_Float16,
                                                indices, 0, 0, qevAudioScalarType_UInt8, groups, 4,
                                                nullptr),
              qevAudioSuccess);
    // The leading end of a vertex line makes sure that no other face comes first.
    EXPECT_THAT(objOf(mesh), testing::EndsWith(" \nf 1 2 3 \nf 3 2 1 \n"));
    const auto& materials = contentOf(mesh)->triangleMesh.materials;
    // Triangles keep the number of their group, even if the groups before it left none.
    EXPECT_THAT(std::vector(materials.begin(), materials.end()), ElementsAre(2, 3));
}

TEST(MeshUpload, RefusalsLeaveTheMeshAsItWas) {
    // A valid upload for each fault to spoil. The mesh points into the other members, so it has to
    // be declared after them, and a copy of the struct would still point to the original.
    struct Upload {
        // With 256 vertices, an index of −1 misread as the unsigned byte 255 would pass the range
        // check, so the test shows that the sign is respected.
        std::vector<float> vertices = std::vector<float>(3 * 256);
        int8_t indices[4] = {0, 1, 2, 3};
        qevAudioMeshGroup groups[2] = {{0, 1, qevAudioFaceType_Quads, nullptr},
                                       {0, 1, qevAudioFaceType_Triangles, nullptr}};
        qevAudioMesh mesh{
            vertices.data(),         0,      256, 0, qevAudioScalarType_Float32, indices, 0, 4,
            qevAudioScalarType_Int8, groups, 2};
    };
    // Several counts are chosen to look harmless after an overflow. Cut to 32 bits, 2^32 groups
    // are none; 2^63 quads make 2^64 triangles, which wrap to 0; and the two triangles of the quad
    // plus 2^64 − 1 wrap to 1. The last case makes 89,478,486 triangles, whose 268,435,458 indices
    // pass 2^28, while one triangle fewer would stay below it.
    const std::pair<const char*, std::function<void(Upload&)>> faults[] = {
        {"no vertices", [](Upload& u) { u.mesh.vertexData = nullptr; }},
        {"no indices", [](Upload& u) { u.mesh.indexData = nullptr; }},
        {"no groups", [](Upload& u) { u.mesh.groups = nullptr; }},
        {"vertex type", [](Upload& u) { u.mesh.vertexType = 11; }},
        {"index type", [](Upload& u) { u.mesh.indexType = qevAudioScalarType_Float16; }},
        {"index at the count", [](Upload& u) { u.mesh.vertexCount = 3; }},
        {"negative index", [](Upload& u) { u.indices[1] = -1; }},
        {"2^28 vertices", [](Upload& u) { u.mesh.vertexCount = 1 << 28; }},
        {"2^32 groups", [](Upload& u) { u.mesh.groupCount = 1ul << 32; }},
        {"2^63 quads", [](Upload& u) { u.groups[0].faceCount = 1ul << 63; }},
        {"a sum that wraps", [](Upload& u) { u.groups[1].faceCount = ~0ul; }},
        {"one triangle too many", [](Upload& u) { u.groups[1].faceCount = 89'478'484; }},
    };
    const CountingAllocator allocator;
    World world;
    const qevAudioGeometry mesh = meshes::mesh(world.context, quadAhead);
    const Shared<SurfaceMesh> before = contentOf(mesh);
    for (const auto& [name, spoil] : faults) {
        Upload upload;
        spoil(upload);
        EXPECT_EQ(qevAudio_GeometryUploadMesh(mesh, &upload.mesh, nullptr),
                  qevAudioError_OperationFailed)
            << name;
        // Compares the pointers: the mesh must still hold the same content, not an equal one.
        EXPECT_EQ(contentOf(mesh), before) << name;
    }
    // The counts must be checked before memory is taken for them, or the larger faults would show
    // up in this peak.
    EXPECT_LT(allocator.peakBytes, 4'000'000u);

    // Without a fault the same upload succeeds, so the refusals above come from the faults alone.
    const Upload sound;
    EXPECT_EQ(qevAudio_GeometryUploadMesh(mesh, &sound.mesh, nullptr), qevAudioSuccess);
}

TEST(MeshUpload, OfNothingEmptiesTheMesh) {
    // Null arrays are accepted here because there are no groups, whereas the test above has them
    // refused when groups refer to them.
    const qevAudioMesh nothing{};
    const qevAudioMeshSimplificationParameters simplify{1, 1, 0.1f, 1};
    World world;
    const qevAudioGeometry mesh = meshes::emptyMesh(world.context);
    for (const auto* parameters :
         {(const qevAudioMeshSimplificationParameters*)nullptr, &simplify}) {
        // Filled anew in each round, so that there is something to empty both with and without
        // simplification.
        ASSERT_EQ(meshes::upload(mesh, quadAhead), qevAudioSuccess);
        EXPECT_EQ(qevAudio_GeometryUploadMesh(mesh, &nothing, parameters), qevAudioSuccess);
        EXPECT_EQ(contentOf(mesh)->triangleMesh.getTriangleCount(), 0u);
    }
}

TEST(MeshUpload, OldContentLivesAsLongAsItsReferences) {
    const CountingAllocator allocator;
    World world;
    const qevAudioGeometry mesh = meshes::mesh(world.context, quadAhead);
    const Shared<SurfaceMesh> first = contentOf(mesh);
    ASSERT_EQ(meshes::upload(mesh, meshes::box({-2, -2, -2}, {2, 2, 2})), qevAudioSuccess);
    // The origin lies inside the box, so the ray now meets the side at z = −2.
    EXPECT_FLOAT_EQ(traceAhead(*contentOf(mesh)).tMax, 2);

    // A weak reference sees the content go without keeping it alive.
    const Weak<SurfaceMesh> second = contentOf(mesh);
    EXPECT_EQ(qevAudio_DestroyGeometry(mesh), qevAudioSuccess);
    // The content need not go with the destroy call itself, but it must be gone after this.
    world.context->finishUpdate(nullptr);
    EXPECT_TRUE(second.expired());
    EXPECT_FLOAT_EQ(traceAhead(*first).tMax, 5);
}

TEST(MeshUpload, KeepsLittleMemory) {
    const CountingAllocator allocator;
    World world;
    // Gives 12 × 74² = 65712 triangles, the number in the bound below: 104 bytes for each triangle
    // and 16 for each vertex.
    const meshes::Faces room = meshes::facesOf(math::bumpyRoom(74, 0.02f));
    const qevAudioGeometry mesh = meshes::emptyMesh(world.context);
    const size_t before = allocator.liveBytes;
    ASSERT_EQ(meshes::upload(mesh, room), qevAudioSuccess);
    EXPECT_LE(allocator.liveBytes - before, 104 * 65712 + 16 * room.vertices.size());

    // Nor does a simplified mesh keep the room of what it was.
    const qevAudioMeshSimplificationParameters simplify{1, 1, 0.1f, 1};
    ASSERT_EQ(meshes::upload(mesh, meshes::facesOf(math::bumpyRoom(20, 0)), nullptr, &simplify),
              qevAudioSuccess);
    // The flat room has 4800 triangles before simplification, and at 104 bytes each they would
    // take about 499,000 bytes. The bound holds only if the storage shrinks with the mesh.
    EXPECT_LT(allocator.liveBytes - before, 10'000u);
}

TEST(MeshMaterials, FollowOnlyThoseOfTheContextsPool) {
    World world, foreign;
    const qevAudioMaterial named = meshes::material(world.context, 0.2f, 0.5f, 0.5f);
    const qevAudioGeometry other =
        meshes::mesh(world.context, quadAhead, meshes::material(world.context, 0.7f));
    // Four origins: the context's pool, none, another context's pool, and a record inside another
    // mesh's content.
    const qevAudioMaterial materials[] = {named, nullptr, meshes::material(foreign.context, 0.4f),
                                          &contentOf(other)->materialRecords[0]};
    std::vector<qevAudioMeshGroup> groups;
    for (const qevAudioMaterial material : materials)
        groups.push_back({0, 1, qevAudioFaceType_Triangles, material});
    const qevAudioGeometry mesh = meshes::emptyMesh(world.context);
    ASSERT_EQ(
        qevAudio_GeometryUploadMeshArrays(mesh, quadAhead.vertices.data(), 0, 4, 0,
                                          qevAudioScalarType_Float32, quadAhead.indices.data(), 0,
                                          4, qevAudioScalarType_UInt32, groups.data(), 4, nullptr),
        qevAudioSuccess);
    // The last material dies with this mesh, so the new mesh must hold its values itself.
    qevAudio_DestroyGeometry(other);
    world.context->finishUpdate(nullptr);

    const Shared<SurfaceMesh> content = contentOf(mesh);
    // Just the pool's material is linked. For the others the content names its own record.
    EXPECT_EQ(content->getUserMaterial(0), named);
    for (uint32_t i = 1; i < 4; ++i)
        EXPECT_EQ(content->getUserMaterial(i), &content->getMaterial(i));

    // Reads the content fetched above, so the refreshes have to update it in place. The foreign
    // material would reflect 0.6, but 0.9 is expected: the default stands in for it. The record of
    // the other mesh is copied, with 1 − 0.7 = 0.3.
    const auto expectReflections = [&](std::array<float, 4> expected) {
        for (uint32_t i = 0; i < 4; ++i)
            EXPECT_NEAR(content->getMaterial(i).inBands<4>().reflection[1], expected[i], 1e-5f)
                << i;
    };
    const auto refresh = [&](bool transmissionOn) {
        inside(mesh).preprocessor.getRefreshedContent(inside(mesh), transmissionOn);
    };
    // Reflection and transmission together are 0.8 + 0.5 = 1.3, so they are scaled down to 1. With
    // transmission off, the reflection keeps its 0.8.
    expectReflections({0.61538f, 0.9f, 0.9f, 0.3f}); // 0.8 of 1.3: transmission is on at first
    refresh(false);
    expectReflections({0.8f, 0.9f, 0.9f, 0.3f});

    const std::string file = written(qevAudio_GeometryWriteMeshData, mesh);
    qevAudio_MaterialSetFrequency(named, qevAudioMaterialProperty_Absorption, 1000, 0.6f);
    refresh(false);
    expectReflections({0.4f, 0.9f, 0.9f, 0.3f});
    qevAudio_MaterialReset(named, qevAudioMaterialProperty_Absorption);
    refresh(false);
    expectReflections({0.9f, 0.9f, 0.9f, 0.3f});
    // The saved data keeps the values of the upload, although the material has changed twice since
    // and the refreshed bands followed it.
    EXPECT_EQ(written(qevAudio_GeometryWriteMeshData, mesh), file);
}

TEST(MeshMaterials, AreCopiedByEveryMeshWhenTheyAreDestroyed) {
    World world;
    const qevAudioMaterial going = meshes::material(world.context, 0.2f);
    const qevAudioMaterial staying = meshes::material(world.context, 0.3f);
    // An empty mesh and one with another material stand between the two users, so a search that
    // stopped early would miss the last.
    const qevAudioGeometry walls[] = {meshes::mesh(world.context, quadAhead, going),
                                      meshes::emptyMesh(world.context),
                                      meshes::mesh(world.context, quadAhead, staying),
                                      meshes::mesh(world.context, quadAhead, going)};
    // Changed after the uploads and without a refresh: the copies must take the values at the time
    // of destruction, not those of the upload.
    qevAudio_MaterialSetFrequency(going, qevAudioMaterialProperty_Absorption, 1000, 0.6f);
    ASSERT_EQ(qevAudio_DestroyMaterial(going), qevAudioSuccess);

    const qevAudioGeometry likeTheCopy =
        meshes::mesh(world.context, quadAhead, meshes::material(world.context, 0.6f));
    for (const qevAudioGeometry wall : {walls[0], walls[3]}) {
        const Shared<SurfaceMesh> content = contentOf(wall);
        // The link to the pool is cut, so the content names its own record.
        EXPECT_EQ(content->getUserMaterial(0), &content->getMaterial(0));
        EXPECT_EQ(written(qevAudio_GeometryWriteMeshData, wall),
                  written(qevAudio_GeometryWriteMeshData, likeTheCopy));
    }
    EXPECT_EQ(contentOf(walls[2])->getUserMaterial(0), staying);
}

/// A cube of 10 m, each side its own 20 × 20 quads and moved outwards by 0.3 mm.
meshes::Faces looseCube(float unitsPerMetre) {
    meshes::Faces cube{{}, {}, qevAudioFaceType_Quads};
    for (int side = 0; side < 6; ++side) {
        // Even sides lie at the negative end of their axis and odd ones at the positive end.
        const float sign = side % 2 ? 1 : -1;
        const uint32_t first = uint32_t(cube.vertices.size());
        for (uint32_t i = 0; i < 21 * 21; ++i) {
            meshes::Point& vertex = cube.vertices.emplace_back();
            vertex[side / 2] = sign * 5.0003f * unitsPerMetre;
            // The sign also mirrors this direction, which keeps the faces of opposite sides turned
            // outwards.
            vertex[(side / 2 + 1) % 3] = sign * (0.5f * float(i % 21) - 5) * unitsPerMetre;
            vertex[(side / 2 + 2) % 3] = (0.5f * float(i / 21) - 5) * unitsPerMetre;
            // The last row and column start no quad. The others join i with its neighbours 1, 22
            // and 21 further on, as a row has 21 vertices.
            if (i % 21 < 20 && i / 21 < 20)
                for (uint32_t corner : {0, 1, 22, 21}) cube.indices.push_back(first + i + corner);
        }
    }
    return cube;
}

TEST(MeshSimplification, WeldsAndCollapsesInMetres) {
    // The first three must end as a plain cube: in metres, in centimetres with a scale of 0.01,
    // and with a scale of 0, which has to work like 1. The last doesn't ask for simplification and
    // keeps its 2646 vertices and 4800 triangles.
    const struct {
        float unitsPerMetre, unitScale;
        uint32_t flags, vertices, triangles;
    } cases[] = {
        {1, 1, qevAudioMeshSimplificationFlag_Simplify, 8, 12},
        {100, 0.01f, qevAudioMeshSimplificationFlag_Simplify, 8, 12},
        {1, 0, qevAudioMeshSimplificationFlag_Simplify, 8, 12},
        {1, 1, 0, 6 * 21 * 21, 6 * 20 * 20 * 2},
    };
    World world;
    const qevAudioGeometry mesh = meshes::emptyMesh(world.context);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        qevAudioMeshSimplificationParameters parameters;
        ASSERT_EQ(qevAudio_GeometryInitializeMeshSimplificationParameters(&parameters), 0);
        parameters.flags |= c.flags;
        parameters.unitScale *= c.unitScale;
        ASSERT_EQ(meshes::upload(mesh, looseCube(c.unitsPerMetre), nullptr, &parameters), 0);
        // After the first 16 bytes come the numbers of vertices, triangles and materials.
        EXPECT_EQ(written(qevAudio_GeometryWriteMeshData, mesh).substr(16, 12),
                  bytesOf<uint32_t>({c.vertices, c.triangles, 1}));
        // The sides may move back by their 0.3 mm or stay, but not go further than a millimetre
        // from 5 m.
        EXPECT_NEAR(traceAhead(*contentOf(mesh)).tMax / c.unitsPerMetre, 5, 0.001);
    }
}

TEST(MeshSimplification, SurvivesBoundsAtTheEndsOfTheRange) {
    World world;
    const qevAudioGeometry mesh = meshes::emptyMesh(world.context);
    // The reciprocal of 1e-44 and the square of 3e38 both overflow a float, so the bounds derived
    // from them may become infinite.
    for (const float unitScale : {1e-44f, -1.0f, 3e38f}) {
        for (const float maxError : {-1.0f, 0.0f, 3e38f}) {
            const qevAudioMeshSimplificationParameters parameters{1, unitScale, maxError, 0};
            ASSERT_EQ(meshes::upload(mesh, meshes::box({0, 0, 0}, {1, 1, 1}), nullptr, &parameters),
                      qevAudioSuccess);
            // A huge permitted error may remove anything, so there only success counts. With none
            // permitted, the unit cube keeps its area of 6.
            if (maxError > 0) continue;
            EXPECT_EQ(contentOf(mesh)->sampler.totalArea, 6) << unitScale;
        }
    }
}

TEST(SceneObj, NumbersEnabledMeshesAndMarkersInTurn) {
    World world;
    const qevAudioGeometry triangle =
        meshes::mesh(world.context, {{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {0, 1, 2}});
    const qevAudioGeometry hidden = meshes::mesh(world.context, quadAhead);
    qevAudio_GeometrySetFlag(hidden, qevAudioGeometryFlag_Enabled, false);
    const auto add = [&](qevAudioGeometry geometry) {
        return meshes::addObject(world.context, world.scene, geometry);
    };
    // The first three objects must not appear: a disabled geometry, a sphere, which isn't a mesh,
    // and a disabled object.
    add(hidden);
    add(meshes::sphere(world.context, {0, 0, 0}, 1));
    qevAudio_ObjectSetFlags(add(triangle), 0);
    // Column by column: x turns to −z, z to x, and the origin moves to (5, 6, 7), so the vertex
    // (1, 0, 0) lands at (5, 6, 6). The last element is 0 and makes no difference.
    const float pose[] = {0, 0, -1, 0, 0, 1, 0, 0, 1, 0, 0, 0, 5, 6, 7, 0};
    qevAudio_ObjectSetTransform(add(triangle), pose);
    qevAudio_ListenerSetTransform(world.listener, pose);
    qevAudio_SourceSetFlag(world.source, qevAudioSourceFlag_Enabled, false);
    qevAudio_SceneSetPropertyf(world.scene, qevAudioSceneProperty_UnitScale, 0.5f);

    std::string text;
    ASSERT_TRUE(inside(triangle).preprocessor.writeSceneObj(*world.scene, appendingTo(text)));
    // Face numbers run on from one section to the next, so the listener's begin at 4. Its marker
    // reaches 0.2 along its x, 0.1 along its y and 0.4 along its −z, which the pose turns to −x.
    // The disabled source leaves just the heading.
    EXPECT_EQ(text,
              "# Objects\n# Vertex Count: 3\n# Triangle Count: 1\n"
              "v 5.000000 6.000000 7.000000 \nv 5.000000 6.000000 6.000000 \n"
              "v 5.000000 7.000000 7.000000 \nf 1 2 3 \n"
              "# Listeners\n# Vertex Count: 4\n# Triangle Count: 3\n"
              "v 5.000000 6.000000 7.000000 \nv 4.600000 6.000000 7.000000 \n"
              "v 5.000000 6.000000 6.800000 \nv 5.000000 6.100000 7.000000 \n"
              "f 4 5 6 \nf 4 5 7 \nf 4 6 7 \n"
              "# Sources\n");
}

} // namespace
