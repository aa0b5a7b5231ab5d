/*
 * Two ways of finding boundaries are tried on a table that bends by 45° where its top ends and by
 * 60° at the ridge between its slopes. One follows sharp edges from vertex to vertex, the other
 * looks for edges between clusters of faces. The limits lie around these angles, so that raising
 * them drops first the sides and then the ridge.
 */
#include <gtest/gtest.h>

#include "geometry/Ground.h"
#include "geometry/boundaries/ColinearMeshBoundaryFinder.h"
#include "geometry/boundaries/FaceClusterMeshBoundaryFinder.h"

using namespace qeva::math;

namespace {

TEST(ColinearMeshBoundaryFinder, FindsStraightChainsOfSharpConvexEdges) {
    const ConnectedMesh mesh = ground(table);
    const MeshBoundary side = path(mesh, {{4, 0}, {4, 4}}), front = path(mesh, {{0, 4}, {4, 4}});
    const MeshBoundary ridge = path(mesh, {{4, 4}, {8, 8}});
    const struct {
        float maxTurn, minBend;
        MeshBoundaryList expected;
    } cases[] = {
        {10, 30, listOf({side, front, ridge})},
        {10, 50, listOf({ridge})},
        {10, 70, {}},
        // It is 55° from either edge of the table to the ridge.
        {60, 30, listOf({path(mesh, {{4, 0}, {4, 4}, {8, 8}}), front})},
    };
    // Shared by all cases, so a call must not depend on what the one before left behind.
    ColinearMeshBoundaryFinder finder;
    for (const auto& c : cases) {
        MeshBoundaryList found;
        finder.findBoundaries(mesh, {c.maxTurn, c.minBend}, found);
        EXPECT_EQ(sorted(found), sorted(c.expected)) << c.maxTurn << "°, " << c.minBend << "°";
    }

    // Upside down, the same bends are concave and don't count.
    const ConnectedMesh hollow = ground([](float x, float z) { return -table(x, z); });
    MeshBoundaryList found;
    finder.findBoundaries(hollow, {10, 30}, found);
    finder.findBoundaries(ConnectedMesh(), {10, 30}, found);
    EXPECT_TRUE(found.isEmpty());
}

TEST(FaceClusterMeshBoundaryFinder, FindsWhereClustersMeetAtAnAngle) {
    const ConnectedMesh mesh = ground(table);
    FaceClusterer::Clusters clusters;
    // The flat part, and one slope for each side.
    uint32_t first[3] = {~0u, ~0u, ~0u};
    for (uint32_t i = 0; i < mesh.faces.size(); ++i) {
        const Vector4 normal = mesh.getFaceNormal(i) * 3.0f;
        // Faces are added in order, so a cluster's index is that of its face.
        const uint32_t face = clusters.add({normal});
        uint32_t& root = first[normal.x() > 1.0f ? 0 : normal.z() > 1.0f ? 1 : 2];
        if (root == ~0u) root = face;
        clusters.merge(root, face);
        // The root alone keeps its normal: reading that of a merged cluster without going to its
        // root yields a zero vector. The factor of 3 above means that normals needn't have unit
        // length.
        if (face != root) clusters[face].normal = Vector4();
    }

    const MeshBoundary side = path(mesh, {{4, 0}, {4, 4}}), front = path(mesh, {{0, 4}, {4, 4}});
    const MeshBoundary ridge = path(mesh, {{4, 4}, {8, 8}});
    // At -1 even an angle of 0 would do, yet neither edges inside a cluster nor the outer border,
    // with a face on one side, may appear. 270° is more than two normals can enclose.
    const struct {
        float minAngle;
        MeshBoundaryList expected;
    } cases[] = {{-1, listOf({side, front, ridge})}, {50, listOf({ridge})}, {70, {}}, {270, {}}};
    for (const auto& c : cases) {
        MeshBoundaryList found;
        FaceClusterMeshBoundaryFinder::findBoundaries(mesh, {c.minAngle}, clusters, found);
        EXPECT_EQ(sorted(found), sorted(c.expected)) << c.minAngle << "°";
    }
}

} // namespace
