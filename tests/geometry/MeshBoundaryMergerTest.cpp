/*
 * Boundaries that continue each other are joined on grounds of whole metres, where lengths and
 * angles can be worked out by hand. Limits are tested one at a time, just above and just below the
 * value at which a pair should join, while the others stay generous. Further tests cover the order
 * of the input, joints in the middle of a boundary and the weights that choose between two
 * candidates.
 */
#include "geometry/boundaries/MeshBoundaryMerger.h"

#include <gtest/gtest.h>

#include "geometry/Ground.h"

using namespace qeva::math;

namespace {

/// Wide enough for nearly everything.
constexpr MeshBoundaryMerger::Parameters generous{.maxDistance = 0.5f,
                                                  .maxRadiusRatio = 10.0f,
                                                  .maxOverlap = 0.1f,
                                                  .maxNormalAngle = 90.0f,
                                                  .maxRadius = 10.0f};

TEST(MeshBoundaryMerger, JoinsWhatStaysWithinItsLimits) {
    const ConnectedMesh flat = ground([](float, float) { return 0.0f; });
    const ConnectedMesh bent = ground(table);
    // In the corner of 4 m by 4 m, the bend is 2√2 ≈ 2.83 away from the line between the free
    // ends, which is 4√2 long: a ratio of 0.5. The way back retraces 3 m. Either side of the table
    // leans by 22.5° on average, and cos² 22.5° ≈ 0.854 puts 31.4° between them.
    const struct Case {
        const char* name;
        const ConnectedMesh& mesh;
        MeshBoundary a, b;
        /// One with which the two are joined and one with which they aren't.
        float MeshBoundaryMerger::Parameters::*limit;
        float enough, tooLittle;
    } cases[] = {
        {"apart", flat, path(flat, {{0, 0}, {3, 3}}), path(flat, {{3, 5}, {3, 8}}),
         &MeshBoundaryMerger::Parameters::maxDistance, 2.0f, 1.9f},
        {"at a corner", flat, path(flat, {{0, 0}, {4, 0}}), path(flat, {{4, 0}, {4, 4}}),
         &MeshBoundaryMerger::Parameters::maxRadiusRatio, 0.51f, 0.49f},
        {"in a wide corner", flat, path(flat, {{0, 0}, {4, 0}}), path(flat, {{4, 0}, {4, 4}}),
         &MeshBoundaryMerger::Parameters::maxRadius, 2.9f, 2.8f},
        {"back along itself", flat, path(flat, {{0, 0}, {4, 0}}), path(flat, {{4, 0}, {1, 0}}),
         &MeshBoundaryMerger::Parameters::maxOverlap, 3.1f, 2.9f},
        // Half of the table's bend leans either way.
        {"facing elsewhere", bent, path(bent, {{0, 4}, {4, 4}}), path(bent, {{4, 0}, {4, 4}}),
         &MeshBoundaryMerger::Parameters::maxNormalAngle, 32.0f, 31.0f},
    };
    MeshBoundaryMerger merger;
    for (const Case& c : cases) {
        for (bool isEnough : {true, false}) {
            MeshBoundaryMerger::Parameters parameters = generous;
            parameters.*c.limit = isEnough ? c.enough : c.tooLittle;
            MeshBoundaryList merged;
            // The empty boundary in the middle must neither prevent the join nor count in the
            // result.
            merger.mergeBoundaries(c.mesh, parameters, listOf({c.a, {}, c.b}), merged);
            EXPECT_EQ(merged.size(), isEnough ? 1u : 2u) << c.name;
        }
    }
}

TEST(MeshBoundaryMerger, JoinsEdgesOfOneLineWhereverItLies) {
    // Ends that touch do so at a distance of 0, which leaves the search no room.
    for (float offset : {0.0f, 1000.0f}) {
        ConnectedMesh mesh = ground(table);
        mesh.applyTranslation(Vector4(offset, -offset, 0));
        const MeshBoundary ridge = path(mesh, {{4, 4}, {8, 8}}),
                           border = path(mesh, {{0, 0}, {8, 0}});
        MeshBoundaryList input;
        // Each edge of the ridge is a boundary of its own, and out of order: 2 and 0 don't touch
        // until 1 joins them.
        for (uint32_t i : {2, 0, 3, 1}) input.addNew()->add(ridge[i]);
        MeshBoundaryMerger::Parameters parameters = generous;
        parameters.maxDistance = 0.0f;
        // Results are added to what the list holds: the border stays although it isn't in the
        // input, while the empty boundary isn't kept.
        MeshBoundaryList merged = listOf({border, {}});
        MeshBoundaryMerger().mergeBoundaries(mesh, parameters, input, merged);
        EXPECT_EQ(sorted(merged), sorted(listOf({border, ridge}))) << offset;
    }
}

TEST(MeshBoundaryMerger, JoinsWhatMeetsAnyPartOfAJoinedOne) {
    const ConnectedMesh mesh = ground([](float, float) { return 0.0f; });
    const MeshBoundary left = path(mesh, {{1, 4}, {3, 4}}), right = path(mesh, {{3, 4}, {7, 4}});
    // These end in the middle of one of them.
    const MeshBoundary up = path(mesh, {{2, 4}, {2, 7}}), down = path(mesh, {{5, 4}, {5, 1}});
    MeshBoundaryList merged;
    // up starts 1 m from either end of left, and down 2 m from either end of right, more than the
    // 0.5 allowed. They can join because the vertices between the ends count too.
    MeshBoundaryMerger().mergeBoundaries(mesh, generous, listOf({left, right, up, down}), merged);
    EXPECT_EQ(merged.size(), 1u);
}

TEST(MeshBoundaryMerger, PrefersTheBestContinuation) {
    const ConnectedMesh mesh = ground([](float, float) { return 0.0f; });
    // The order of their edges, and with it where their axes point, means nothing.
    const MeshBoundary start = path(mesh, {{3, 3}, {3, 0}}),
                       straight = path(mesh, {{3, 4}, {3, 7}});
    const MeshBoundary turn = path(mesh, {{3, 3}, {6, 6}});
    // There is only room for one of them.
    MeshBoundaryMerger::Parameters parameters = generous;
    // turn touches start, while straight begins 1 m further on and is just within reach.
    parameters.maxDistance = 1.0f;
    // start and turn fit together: their bend is 9 / √45 ≈ 1.34 from the line between the free
    // ends.
    parameters.maxRadius = 1.5f;
    const auto join = [&](const MeshBoundary& a, const MeshBoundary& b) {
        MeshBoundary both = a;
        for (uint32_t edge : b) both.add(edge);
        return both;
    };
    // By distance turn wins, with 0 against 1 m. By ratio or angle straight wins, as it goes on
    // along x = 3 while turn leaves at 45°.
    const struct {
        float MeshBoundaryMerger::Parameters::*weight;
        MeshBoundaryList expected;
    } cases[] = {
        {&MeshBoundaryMerger::Parameters::distanceWeight, listOf({join(start, turn), straight})},
        {&MeshBoundaryMerger::Parameters::ratioWeight, listOf({join(start, straight), turn})},
        {&MeshBoundaryMerger::Parameters::axisAngleWeight, listOf({join(start, straight), turn})},
    };
    for (const auto& c : cases) {
        MeshBoundaryMerger::Parameters weighted = parameters;
        weighted.*c.weight = 1.0f;
        MeshBoundaryList merged;
        MeshBoundaryMerger().mergeBoundaries(mesh, weighted, listOf({start, straight, turn}),
                                             merged);
        EXPECT_EQ(sorted(merged), sorted(c.expected)) << "case " << &c - cases;
    }
}

} // namespace
