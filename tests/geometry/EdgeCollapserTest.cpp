/*
 * Meshes are simplified by collapsing and flipping edges, and the results are compared with
 * surfaces whose shape is known: flat floors, hills from a formula, roofs and closed rooms.
 * Several tests go through simplified(), which builds a ConnectedMesh, collapses its edges, checks
 * its consistency and reads it back as plain triangles. The closed rooms keep their ConnectedMesh
 * instead, so that it can be checked after each pass. Single flips and the grid of cells are
 * tested on their own.
 */
#include "geometry/simplification/EdgeCollapser.h"

#include <gtest/gtest.h>

#include <cmath>

#include "geometry/BumpyRoom.h"
#include "geometry/Terrain.h"
#include "geometry/simplification/CollapseGrid.h"
#include "geometry/simplification/VertexWelder.h"
#include "math/LargestError.h"
#include "math/Random.h"

using namespace qeva;
using namespace qeva::math;

namespace {

EdgeCollapser::Parameters within(float maxError) {
    EdgeCollapser::Parameters parameters;
    parameters.maxError = maxError;
    return parameters;
}

SimpleTriangleMesh simplified(const SimpleTriangleMesh& mesh,
                              const EdgeCollapser::Parameters& parameters) {
    ConnectedMesh connected;
    connected.buildMesh(mesh);
    EdgeCollapser(parameters, connected).collapseEdges();
    EXPECT_TRUE(connected.isConsistent());
    ConnectedMesh::Remap remap;
    SimpleTriangleMesh result;
    connected.getMesh(result, remap);
    return result;
}

TEST(EdgeCollapser, KeepsTheAreaOfEachMaterial) {
    const SimpleTriangleMesh result = simplified(floor(40, 20.0f), within(0.1f));
    EXPECT_LT(result.triangles.size(), 300u);
    // The floor measures 20 · 20 = 400, half of it in either material. Collapses that moved the
    // line between them would shift area from one to the other.
    for (uint32_t material : {0, 1}) EXPECT_NEAR(areaOf(result, material), 200.0, 0.01);
}

TEST(EdgeCollapser, KeepsWindowsOfTwoTriangles) {
    SimpleTriangleMesh wall = floor(9, 9.0f);
    // Two consecutive triangles make up a square, and 4 * 9 + 4 = 40 is the middle one of 9 × 9.
    // So triangles 80 and 81 form a window of 1 × 1.
    for (uint32_t i = 0; i < wall.materials.size(); ++i) wall.materials[i] = i / 2 == 4 * 9 + 4;
    EXPECT_NEAR(areaOf(simplified(wall, within(0.1f)), 1), 1.0, 1e-5);
    EdgeCollapser::Parameters parameters = within(0.1f);
    parameters.preserveMaterials = false;
    // With materials ignored the window holds nothing back. The 4 · 9 = 36 edges of the border
    // around one remaining vertex give 36 triangles.
    EXPECT_EQ(simplified(wall, parameters).triangles.size(), 36u);
}

TEST(EdgeCollapser, StaysWithinTheErrorWhereverTheGroundLies) {
    const auto heightOff = [](const SimpleTriangleMesh& mesh, const Vector4& origin) {
        LargestError most;
        for (const Vector4& vertex : mesh.vertices) {
            const Vector4 p = vertex - origin;
            const float height = 3.0f * std::sin(0.13f * p.x()) * std::cos(0.17f * p.z()) +
                                 0.5f * std::sin(0.3f * p.x() + 0.2f * p.z());
            most.add(height - p.y());
        }
        return most.value();
    };
    uint32_t atOrigin = 0;
    for (float distance : {0.0f, 1000.0f, 20000.0f}) {
        const Vector4 origin(distance, distance, distance);
        const SimpleTriangleMesh result = simplified(hills(60, 60.0f, origin), within(0.1f));
        // The distance of 0 has to come first, as its count is the measure for the others. At
        // 20000 neighbouring floats are about 0.002 apart, but squares of such coordinates, near
        // 4e8, are 32 apart: far too coarse for an error of 0.1.
        if (distance == 0.0f) atOrigin = result.triangles.size();
        EXPECT_LT(result.triangles.size(), 7200u / 2);
        EXPECT_NEAR(result.triangles.size(), atOrigin, 0.05 * atOrigin) << distance;
        EXPECT_LT(heightOff(result, origin), 0.15f) << distance;
    }
}

TEST(EdgeCollapser, StaysWithinTheErrorWhenItFlipsEdges) {
    // A low roof of uneven triangles: an edge that was turned over must not pull its ridge aside.
    const auto height = [](float x) { return -0.2f * std::abs(x - 4.0f); };
    Random<float, Xoroshiro128Plus> random(1);
    for (int attempt = 0; attempt < 200; ++attempt) {
        SimpleTriangleMesh roof = floor(8, 8.0f);
        for (uint32_t i = 0; i < roof.vertices.size(); ++i) {
            Vector4& vertex = roof.vertices[i];
            // Columns 0, 4 and 8 keep their x and rows 0 and 8 their z, so the borders and the
            // ridge stay straight. A random value from 0 to 1 becomes a shift of at most 0.45
            // either way, less than half a square, so neighbours can't trade places.
            if (i % 9 % 4) vertex[0] += 0.9f * random.next() - 0.45f;
            if (i / 9 % 8) vertex[2] += 0.9f * random.next() - 0.45f;
            vertex[1] = height(vertex.x());
        }
        EdgeCollapser::Parameters parameters = within(0.01f);
        parameters.flipEdges = true;
        // The roof bends by 2 · atan(0.2) ≈ 23° at its ridge, well below these limits, so it is
        // the error that has to protect the ridge.
        parameters.flipAngle = parameters.maxNormalAngle = 60.0f;
        parameters.preserveMaterials = false;
        const SimpleTriangleMesh result = simplified(roof, parameters);
        for (uint32_t i = 0; i < result.getTriangleCount(); ++i) {
            const Vector<Vector4, 3> corners = result.getCorners(i);
            // The middle gives away a face that spans the ridge: with corners at x = 3, 5 and 5 it
            // lies at y = -0.2, while the roof is at about -0.07 there.
            const Vector4 middle = (corners[0] + corners[1] + corners[2]) / 3.0f;
            ASSERT_NEAR(middle.y(), height(middle.x()), 0.01f) << "roof " << attempt;
        }
    }
}

TEST(EdgeCollapser, LeavesClosedMeshesClosed) {
    for (uint32_t cells : {2, 5, 12}) {
        for (float bumps : {0.0f, 0.3f, 1.5f}) {
            const SimpleTriangleMesh room = bumpyRoom(cells, bumps);
            VertexWelder::Parameters welding;
            welding.tolerance = 0.001f;
            VertexWelder::Remap remap;
            VertexWelder::weld(room.vertices, welding, remap);
            ConnectedMesh mesh;
            mesh.buildMesh(room, &remap);
            ASSERT_TRUE(mesh.isClosedManifold());

            EdgeCollapser::Parameters parameters = within(0.1f);
            // One pass per call lets the mesh be checked after each. Flips are on in the odd
            // passes, and the error grows by half each time, from 0.1 to about 8.6 in the last.
            parameters.maxPasses = 1;
            parameters.maxNormalAngle = 89.0f;
            for (int pass = 0; pass < 12; ++pass) {
                parameters.flipEdges = pass % 2;
                EdgeCollapser(parameters, mesh).collapseEdges();
                ASSERT_TRUE(mesh.isConsistent()) << cells << " cells, " << bumps << ", " << pass;
                ASSERT_TRUE(mesh.isClosedManifold());
                parameters.maxError *= 1.5f;
            }
            // A closed solid has at least the 4 faces of a tetrahedron.
            EXPECT_GE(mesh.getValidFaceCount(), 4u);
            EXPECT_LT(mesh.getValidFaceCount(), room.triangles.size());
        }
    }
}

TEST(EdgeCollapser, GoesOnToTheFacesWantedAtMost) {
    const SimpleTriangleMesh ground = hills(20, 60.0f);
    EdgeCollapser::Parameters parameters = within(0.0f);
    // With an error of 0 all 20 · 20 · 2 = 800 triangles stay. The wanted count then goes beyond
    // that limit and is met exactly.
    EXPECT_EQ(simplified(ground, parameters).triangles.size(), 800u);
    parameters.targetFaceCount = 500;
    EXPECT_EQ(simplified(ground, parameters).triangles.size(), 500u);
}

TEST(EdgeCollapser, FlipsEdgesOnlyToWidenTriangles) {
    const struct {
        const char* what;
        Vector4 c, d;
        uint32_t materialOfSecond = 0;
        bool flips = false;
    } cases[] = {
        {"a thin triangle", {0, 0.1f, 0}, {0, -1, 0}, 0, true},
        {"no thin triangle", {0, 0.5f, 0}, {0, -1, 0}},
        {"as thin afterwards", {0, 0.1f, 0}, {0, -0.1f, 0}},
        {"a bent surface", {0, 0.1f, 0.05f}, {0, -1, 0}},
        {"different materials", {0, 0.1f, 0}, {0, -1, 0}, 1},
        {"a corner that points inwards", {0, 0.1f, 0}, {3, -0.1f, 0}},
    };
    for (const auto& c : cases) {
        SimpleTriangleMesh quad;
        for (const Vector4& vertex : {Vector4(-1, 0, 0), Vector4(1, 0, 0), c.c, c.d})
            quad.vertices.addNew(vertex);
        quad.triangles.addNew(Vector<uint32_t, 3>{0, 1, 2});
        quad.triangles.addNew(Vector<uint32_t, 3>{1, 0, 3});
        quad.materials.addNew(0u);
        quad.materials.addNew(c.materialOfSecond);
        ConnectedMesh mesh;
        mesh.buildMesh(quad);
        // The triangles share the edge from 0 to 1, which a flip replaces by one from 2 to 3. All
        // five edges are tried, so their order doesn't matter; four of them have a single face.
        // 2.8 is about 160°: a corner at height 0.1 opens to 169° and counts as thin, one at 0.5
        // to 127°.
        for (uint32_t edge = 0; edge < mesh.edges.size(); ++edge)
            EdgeCollapser::tryFlipEdge(mesh, edge, std::cos(2.8f), 0.01f);
        uint32_t edge;
        // In the last case the line from c to d crosses y = 0 at x = 1.5, beyond the end of the
        // shared edge at x = 1, so flipped triangles would overlap.
        EXPECT_EQ(mesh.findEdge(2, 3, edge), c.flips) << c.what;
        EXPECT_TRUE(mesh.isConsistent()) << c.what;
    }
}

TEST(CollapseGrid, HasAReasonableNumberOfCells) {
    // The cells follow the shape of the box: 60 wanted in a cube make 4³ = 64, while 8 in a flat
    // box make 3 · 1 · 3 = 9. The extremes are boxes without volume, one whose volume of 1e60
    // exceeds a float, and a single point, which gets one cell.
    const struct {
        Vector4 size;
        size_t wanted, least, most;
    } cases[] = {
        {{100, 100, 100}, 60, 64, 64},    {{100, 30, 100}, 8, 9, 9},
        {{500, 7, 500}, 45, 49, 49},      {{15000, 0, 15000}, 100, 100, 100},
        {{15000, 0.01f, 15000}, 8, 9, 9}, {{0, 0, 1e9f}, 8, 8, 8},
        {{1e20f, 1e20f, 1e20f}, 7, 8, 8}, {{0, 0, 0}, 8, 1, 1},
    };
    for (const auto& c : cases) {
        const Vector4 origin(-5, 7, 3);
        const CollapseGrid grid({origin, origin + c.size}, c.wanted);
        EXPECT_GE(grid.getCellCount(), c.least) << "case " << &c - cases;
        EXPECT_LE(grid.getCellCount(), c.most) << "case " << &c - cases;
        EXPECT_EQ(grid.getCell(origin), 0u);
        // The far corner lies on the outer side of the last cell and must not yield an index past
        // the end.
        EXPECT_LT(grid.getCell(origin + c.size), grid.getCellCount());
    }
}

} // namespace
