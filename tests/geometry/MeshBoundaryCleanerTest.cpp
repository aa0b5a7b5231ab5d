/*
 * Boundaries are cleaned on small grounds whose bends are known, and what is left is compared
 * regardless of order. cleanBoundaries() changes the list in place: single edges go, and so do
 * boundaries that are then empty or too short.
 */
#include "geometry/boundaries/MeshBoundaryCleaner.h"

#include <gtest/gtest.h>

#include "geometry/Ground.h"

using namespace qeva::math;

namespace {

TEST(MeshBoundaryCleaner, DropsWhatItIsTold) {
    const ConnectedMesh mesh = ground(ridges);
    const MeshBoundary ridge = path(mesh, {{2, 0}, {2, 3}}), valley = path(mesh, {{4, 0}, {4, 5}});
    const MeshBoundary border = path(mesh, {{0, 0}, {0, 4}});
    MeshBoundary both = ridge;
    for (uint32_t edge : valley) both.add(edge);
    const MeshBoundaryList all = listOf({valley, both, border, valley});

    const struct {
        // The first flag turns the length limit on, the second drops edges in valleys, the third
        // edges beside faces without area. So the border of 4 m survives a limit of 4.5 with the
        // flag off, and a valley of exactly 5 m passes a limit of 5.
        MeshBoundaryCleaner::Parameters parameters;
        MeshBoundaryList expected;
    } cases[] = {
        {{4.5f, false, false, false}, all},
        {{0.0f, true, false, true}, all},
        {{5.0f, true, false, false}, listOf({valley, both, valley})},
        {{0.0f, false, true, false}, listOf({ridge, border})},
        // Lengths count when the other edges are gone.
        {{3.5f, true, true, false}, listOf({border})},
    };
    for (const auto& c : cases) {
        MeshBoundaryList boundaries = all;
        MeshBoundaryCleaner::cleanBoundaries(mesh, c.parameters, boundaries);
        EXPECT_EQ(sorted(boundaries), sorted(c.expected)) << "case " << &c - cases;
    }
}

TEST(MeshBoundaryCleaner, DropsEdgesBesideFacesWithoutArea) {
    // All vertices at x ≥ 7 lie on a line.
    ConnectedMesh mesh = ground(ridges);
    for (auto& vertex : mesh.vertices)
        if (vertex.position.x() > 6.5f) vertex.position = Vector4(7, 0, vertex.position.z());
    // Columns 7 and 8 now coincide, so the faces between them have no area. Edges along x = 7
    // touch such a face and go, which empties the first path; the edge from x = 6 has proper faces
    // on both sides.
    MeshBoundaryList boundaries =
        listOf({path(mesh, {{7, 0}, {7, 4}}), path(mesh, {{6, 1}, {7, 1}, {7, 2}})});
    MeshBoundaryCleaner::cleanBoundaries(mesh, {0.0f, false, false, true}, boundaries);
    EXPECT_EQ(sorted(boundaries), sorted(listOf({path(mesh, {{6, 1}, {7, 1}})})));
}

} // namespace
