/*
 * Runs one search for silhouettes with several thread and job counts and expects the same
 * boundaries from each. Those that face a wall must go and the others stay; the two kinds
 * alternate, so removals are spread over the whole list. The mesh is built before the wall joins
 * the ground and the tree after it, so the wall only stops rays.
 */
#include <gtest/gtest.h>

#include "geometry/AABBTree4.h"
#include "geometry/Ground.h"
#include "geometry/boundaries/MeshBoundarySilhouettes.h"

using namespace qeva;
using namespace qeva::math;

namespace {

TEST(MeshBoundarySilhouettesThreads, FindTheSameHoweverTheyShareTheWork) {
    SimpleTriangleMesh surface = terrain(8, 8.0f, table);
    ConnectedMesh mesh;
    mesh.buildMesh(surface);
    const MeshBoundary side = path(mesh, {{4, 0}, {4, 4}}), front = path(mesh, {{0, 4}, {4, 4}});
    // A wall that only the side looks at.
    const uint32_t first = surface.vertices.size();
    // This is 5 m from the side at x = 4, half the near distance used below.
    for (const Vector4& corner : {Vector4(-1, -99, -99), Vector4(-1, 99, 2), Vector4(-1, -99, 99)})
        surface.vertices.addNew(corner);
    surface.triangles.addNew(Vector<uint32_t, 3>{first, first + 1, first + 2});
    AABBTree4<SimpleTriangleMesh> tree;
    tree.source = &surface;
    tree.rebuild();

    MeshBoundaryList all, expected;
    for (int i = 0; i < 101; ++i) {
        all.addNew(side);
        expected.addNew(*all.addNew(front));
    }
    // Among the job counts are more than there are boundaries, and 7, which doesn't divide the 202
    // boundaries evenly.
    const struct {
        size_t threads;
        uint64_t jobs;
    } cases[] = {{4, 0}, {4, 7}, {4, ~uint64_t(0)}, {4, 1}, {0, 0}, {0, 7}};
    for (const auto& c : cases) {
        ThreadPool pool("test", c.threads);
        // The search edits its list in place, so each case needs a fresh copy.
        MeshBoundaryList boundaries = all;
        MeshBoundarySilhouettes::findSilhouettes(mesh, tree,
                                                 {.nearDistance = 10.0f,
                                                  .freeFraction = 0.5f,
                                                  .offset = 0.01f,
                                                  .minRays = 10,
                                                  .maxRays = 10,
                                                  .threadPool = &pool,
                                                  .jobCount = c.jobs},
                                                 boundaries);
        EXPECT_EQ(sorted(boundaries), sorted(expected)) << c.threads << ", " << c.jobs;
    }
}

} // namespace
