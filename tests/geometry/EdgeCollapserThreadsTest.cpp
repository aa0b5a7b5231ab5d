/*
 * Larger meshes are welded and simplified on eight threads, and must come out as sound as from
 * one: consistent, closed where they were closed, and with walls still on their floor. simplify()
 * does the work and leaves the result in the ConnectedMesh passed in, which the tests then
 * examine.
 */
#include <gtest/gtest.h>

#include "geometry/BumpyRoom.h"
#include "geometry/Terrain.h"
#include "geometry/simplification/EdgeCollapser.h"
#include "geometry/simplification/VertexWelder.h"

using namespace qeva;
using namespace qeva::math;

namespace {

/// What an upload does, with all of it on the threads.
void simplify(const SimpleTriangleMesh& mesh, float tolerance, float maxError,
              ConnectedMesh& connected) {
    ThreadPool pool("test", 8);
    VertexWelder::Parameters welding;
    welding.tolerance = tolerance;
    welding.threadPool = &pool;
    welding.parallelThreshold = 100;
    VertexWelder::Remap remap;
    VertexWelder::weld(mesh.vertices, welding, remap);
    connected.buildMesh(mesh, &remap);

    EdgeCollapser::Parameters parameters;
    parameters.maxError = maxError;
    parameters.threadPool = &pool;
    // A low number, so that the work is split up: the 67,800 edges of the floor of 150 × 150
    // squares would fill 68 jobs.
    parameters.edgesPerJob = 1000;
    EdgeCollapser(parameters, connected).collapseEdges();
}

TEST(EdgeCollapserThreads, SimplifyALargeFlatFloor) {
    // 150 m, in centimetres.
    SimpleTriangleMesh ground = floor(150, 15000.0f);
    // With one material no line across the floor has to stay, and areaOf() covers all of it.
    for (uint32_t& material : ground.materials) material = 0;
    ConnectedMesh mesh;
    simplify(ground, 0.1f, 10.0f, mesh);
    EXPECT_TRUE(mesh.isConsistent());
    // The border has 4 · 150 = 600 edges. With all of its vertices left and none inside, that
    // makes 600 - 2 = 598 triangles.
    EXPECT_GE(mesh.getValidFaceCount(), 598u);
    EXPECT_LE(mesh.getValidFaceCount(), 620u);
    SimpleTriangleMesh result;
    ConnectedMesh::Remap remap;
    mesh.getMesh(result, remap);
    EXPECT_NEAR(areaOf(result, 0) / 2.25e8, 1.0, 1e-4);
}

TEST(EdgeCollapserThreads, LeaveAClosedRoomClosed) {
    ConnectedMesh mesh;
    simplify(bumpyRoom(40, 0.1f), 0.001f, 0.1f, mesh);
    EXPECT_TRUE(mesh.isConsistent());
    EXPECT_TRUE(mesh.isClosedManifold());
    // Without this limit a room left untouched would pass.
    EXPECT_LT(mesh.getValidFaceCount(), 6000u);
}

TEST(EdgeCollapserThreads, KeepWallsOnTheirFloor) {
    // Three faces meet where the walls between its rooms stand, and two along its outer walls.
    SimpleTriangleMesh house = floor(40, 40.0f);
    // Taken beforehand, as the loop below makes the list grow.
    const uint32_t corners = house.vertices.size();
    for (uint32_t i = 0; i < corners; ++i)
        house.vertices.addNew(house.vertices[i] + Vector4(0, 1, 0));
    for (uint32_t i = 0; i + 1 < corners; ++i) {
        // The last vertex in a row of 41 has no next one. Walls stand on rows 0, 4, ... 40, of
        // which the 9 between the outer two have floor on both sides, along 40 edges each.
        if (i % 41 == 40 || i / 41 % 4) continue;
        house.triangles.addNew(Vector<uint32_t, 3>{i, i + 1, i + 1 + corners});
        house.triangles.addNew(Vector<uint32_t, 3>{i, i + 1 + corners, i + corners});
    }
    ConnectedMesh mesh;
    simplify(house, 0.001f, 0.1f, mesh);
    EXPECT_TRUE(mesh.isConsistent());
    EXPECT_LT(mesh.getValidFaceCount(), 2500u);
    size_t feet = 0;
    for (const ConnectedMesh::Edge& edge : mesh.edges) feet += edge.faces.size() == 3;
    EXPECT_EQ(feet, 9u * 40u);
}

} // namespace
