/*
 * Checks which boundaries of a mesh survive when rays leaving their edges may be stopped by an
 * obstacle. The edges come from a mesh of the bare ground, while the tree that the rays are tested
 * against holds ground and obstacle together, so an obstacle blocks rays without adding edges. The
 * cases share that one mesh and differ in obstacle, near distance, free fraction and largest
 * number of rays.
 */
#include "geometry/boundaries/MeshBoundarySilhouettes.h"

#include <gtest/gtest.h>

#include "geometry/AABBTree4.h"
#include "geometry/Ground.h"

using namespace qeva::math;

namespace {

TEST(MeshBoundarySilhouettes, KeepBentEdgesOnlyIfNothingIsInTheWay) {
    const SimpleTriangleMesh surface = terrain(8, 8.0f, table);
    ConnectedMesh mesh;
    mesh.buildMesh(surface);
    const MeshBoundary side = path(mesh, {{4, 0}, {4, 4}});
    // Nothing is asked about flat edges and those with only one face.
    const MeshBoundary flat = path(mesh, {{2, 0}, {2, 4}}), border = path(mesh, {{0, 0}, {0, 4}});

    // The corners go behind the existing vertices, so the ground's indices stay valid. The old
    // vertex count is the new triangle's first index and has to be read before the corners are
    // added.
    const auto withObstacle = [&](const Vector<Vector4, 3>& corners) {
        SimpleTriangleMesh both = surface;
        const uint32_t first = both.vertices.size();
        for (const Vector4& corner : corners.elements) both.vertices.addNew(corner);
        both.triangles.addNew(Vector<uint32_t, 3>{first, first + 1, first + 2});
        return both;
    };
    // 7 m from the side, across the table.
    const SimpleTriangleMesh walled =
        withObstacle({Vector4(-3, -99, -99), Vector4(-3, 99, 2), Vector4(-3, -99, 99)});
    // 3 m above the table: in the way of rays that leave it by 31° to 45°.
    const SimpleTriangleMesh covered =
        withObstacle({Vector4(-99, 3, -99), Vector4(99, 3, -99), Vector4(0, 3, 99)});

    // At 6.9 m even a demand for all rays is met, as the wall is 7 m away; at 7.1 m not even a
    // tenth get away. In the last case 9 rays can't reach the minimum of 10, so the side goes
    // although nothing blocks it.
    const struct {
        const char* name;
        const SimpleTriangleMesh& obstacles;
        float nearDistance, freeFraction;
        uint64_t maxRays;
        bool isKept;
    } cases[] = {
        {"in the open", surface, 50.0f, 1.0f, 1000, true},
        {"far from a wall", walled, 6.9f, 1.0f, 1000, true},
        {"near a wall", walled, 7.1f, 0.1f, 1000, false},
        {"below a ceiling, needing half", covered, 5.0f, 0.5f, 1000, true},
        {"below a ceiling, needing most", covered, 5.0f, 0.9f, 1000, false},
        {"with fewer rays than must get away", surface, 50.0f, 1.0f, 9, false},
    };
    for (const auto& c : cases) {
        AABBTree4<SimpleTriangleMesh> tree;
        tree.source = &c.obstacles;
        tree.rebuild();
        const MeshBoundarySilhouettes::Parameters parameters{.nearDistance = c.nearDistance,
                                                             .farDistance = 100.0f,
                                                             .freeFraction = c.freeFraction,
                                                             .lengthStep = 0.01f,
                                                             .angleStep = 10.0f,
                                                             .spread = 1.0f,
                                                             .offset = 0.01f,
                                                             .minRays = 10,
                                                             .maxRays = c.maxRays};
        // The side is listed twice, so both entries must go without taking their neighbours along.
        // Both lists are sorted for the comparison, which leaves the order of the result open.
        MeshBoundaryList boundaries = listOf({side, flat, side, border});
        MeshBoundarySilhouettes::findSilhouettes(mesh, tree, parameters, boundaries);
        EXPECT_EQ(sorted(boundaries),
                  sorted(c.isKept ? listOf({side, flat, side, border}) : listOf({flat, border})))
            << c.name;
    }
}

} // namespace
