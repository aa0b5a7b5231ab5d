/*
 * Checks how boundaries are cut into pieces, first at gaps between their edges and then at bends.
 * The gap tests build pairs of loose edges at known distances or mix edges from two distant paths;
 * the bend tests take paths over flat ground. Pieces are appended to the output list, so a count
 * is only right if the list starts out empty.
 */
#include "geometry/boundaries/MeshBoundarySplitter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "geometry/Ground.h"

using namespace qeva::math;
using testing::ElementsAre;

namespace {

// Each pair is tried with a largest gap just above and just below its true distance. The pairs
// include edges that cross, skew edges whose nearest points lie inside both, and edges without
// length. For a gap of 0 the lower try is negative, so even touching edges must come apart.
TEST(MeshBoundarySplitter, SplitsWhereEdgesAreFartherApartThanTheLargestGap) {
    using Edge = std::pair<Vector4, Vector4>;
    const struct {
        Edge a, b;
        float gap;
    } cases[] = {
        {{{0, 0, 0}, {1, 0, 0}}, {{1.5, 0, 0}, {2, 0, 0}}, 0.5},
        {{{0, 0, 0}, {1, 0, 0}}, {{1, 0, 0}, {1, 1, 0}}, 0},
        {{{0, 0, 0}, {1, 0, 0}}, {{0.7f, -1, 0}, {0.7f, 1, 0}}, 0},
        {{{0, 0, 0}, {1, 0, 0}}, {{0.5, 0.25, -1}, {0.5, 0.25, 1}}, 0.25},
        {{{0, 0, 0}, {1, 0, 0}}, {{2, 0.5, 0}, {0.5, 0.5, 0}}, 0.5},
        {{{0, 0, 0}, {1, 0, 0}}, {{0.5, 0.5, 0}, {0.5, 0.5, 0}}, 0.5},
        {{{0.5, 0.5, 0}, {0.5, 0.5, 0}}, {{0, 0, 0}, {1, 0, 0}}, 0.5},
        {{{0, 0, 0}, {0, 0, 0}}, {{0, 0.5, 0}, {0, 0.5, 0}}, 0.5},
    };
    // Edges of any length count as what they are, those of a fine mesh too.
    for (float scale : {1.0f, 0.05f, 0.001f}) {
        for (const auto& c : cases) {
            SimpleTriangleMesh points;
            for (const Vector4& point : {c.a.first, c.a.second, c.b.first, c.b.second})
                points.vertices.addNew(point * scale);
            // There are no triangles to take edges from, so the two are added by hand: vertices 0
            // and 1 are the ends of a, 2 and 3 those of b.
            ConnectedMesh mesh;
            mesh.buildMesh(points);
            MeshBoundary both;
            both.add(mesh.addEdge(0, 1));
            both.add(mesh.addEdge(2, 3));
            MeshBoundaryList input = listOf({both});
            // An empty boundary, which must not add a piece to the counts below.
            input.addNew();
            const auto countPieces = [&](float maxGap) {
                MeshBoundaryList pieces;
                MeshBoundarySplitter::splitBoundaries(mesh, {.maxGap = maxGap, .splitGaps = true},
                                                      input, pieces);
                return pieces.size();
            };
            // The margin is scaled as well: a gap of 0.5 at scale 0.001 is tried with 0.00051 and
            // 0.00049.
            EXPECT_EQ(countPieces((c.gap + 0.01f) * scale), 1u) << &c - cases << " × " << scale;
            EXPECT_EQ(countPieces((c.gap - 0.01f) * scale), 2u) << &c - cases << " × " << scale;
        }
    }
}

// The edges of two distant paths are interleaved. The left piece comes first because its edge
// opens the mixture, and each piece keeps its edges in the order they had there, so the right one
// starts with right[1].
TEST(MeshBoundarySplitter, KeepsPiecesInTheOrderOfTheirFirstEdges) {
    const ConnectedMesh mesh = ground(table);
    const MeshBoundary left = path(mesh, {{0, 0}, {0, 2}}), right = path(mesh, {{5, 0}, {5, 2}});
    MeshBoundary mixed;
    for (uint32_t edge : {left[0], right[1], left[1], right[0]}) mixed.add(edge);
    // Already holds a boundary, which has to stay in front of the new pieces.
    MeshBoundaryList pieces = listOf({left});
    MeshBoundarySplitter::splitBoundaries(mesh, {.maxGap = 0.1f, .splitGaps = true},
                                          listOf({mixed}), pieces);
    ASSERT_EQ(pieces.size(), 3u);
    EXPECT_THAT(std::vector(pieces[1].begin(), pieces[1].end()), ElementsAre(left[0], left[1]));
    EXPECT_THAT(std::vector(pieces[2].begin(), pieces[2].end()), ElementsAre(right[1], right[0]));
}

// The corner is split with a ratio of 0.49 but not 0.51, and no longer when the least length rises
// from 1 to 1.5. A straight path stays whole even with both limits at 0. The square is closed and
// starts at a corner, so it yields exactly its four sides.
TEST(MeshBoundarySplitter, SplitsAtBends) {
    const ConnectedMesh mesh = ground([](float, float) { return 0.0f; });
    const MeshBoundary corner = path(mesh, {{1, 0}, {0, 0}, {0, 1}});
    const MeshBoundary straight = path(mesh, {{0, 0}, {7, 7}});
    const MeshBoundary square = path(mesh, {{2, 2}, {6, 2}, {6, 6}, {2, 6}, {2, 2}});
    const struct {
        MeshBoundary boundary;
        float minLength, minRatio;
        MeshBoundaryList expected;
    } cases[] = {
        {corner, 1.0f, 0.49f, listOf({path(mesh, {{1, 0}, {0, 0}}), path(mesh, {{0, 0}, {0, 1}})})},
        {corner, 1.0f, 0.51f, listOf({corner})},
        {corner, 1.5f, 0.1f, listOf({corner})},
        {straight, 0.0f, 0.0f, listOf({straight})},
        {square, 1.0f, 0.1f,
         listOf({path(mesh, {{2, 2}, {6, 2}}), path(mesh, {{6, 2}, {6, 6}}),
                 path(mesh, {{6, 6}, {2, 6}}), path(mesh, {{2, 6}, {2, 2}})})},
        {{}, 0.0f, 0.0f, listOf({{}})},
    };
    for (const auto& c : cases) {
        MeshBoundaryList pieces;
        const MeshBoundarySplitter::Parameters parameters{
            .minLength = c.minLength, .minRadiusRatio = c.minRatio, .splitCurves = true};
        MeshBoundarySplitter::splitBoundaries(mesh, parameters, listOf({c.boundary}), pieces);
        EXPECT_EQ(sorted(pieces), sorted(c.expected)) << "case " << &c - cases;
    }
}

} // namespace
