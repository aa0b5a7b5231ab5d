/*
 * Checks the table of cumulative areas that a sampler builds from a mesh, with triangles made to
 * have given areas.
 */
#include "geometry/MeshSampler.h"

#include <gmock/gmock.h>

#include <vector>

namespace {

using namespace qeva;
using testing::ElementsAre;

// The shared edge is 2 long and the third corner lies at distance area from its line, since 0.6² +
// 0.8² = 1, so the triangle's area is ½ · 2 · area.
MeshSampler samplerOf(const std::vector<float>& areas) {
    math::SimpleTriangleMesh mesh;
    mesh.vertices.addNew(0.0f, 0.0f, 0.0f);
    mesh.vertices.addNew(0.0f, 2.0f, 0.0f);
    for (const float area : areas) {
        // The vertex count is the index of the corner added next.
        mesh.triangles.addNew(math::Vector<uint32_t, 3>{0, 1, mesh.vertices.size()});
        mesh.vertices.addNew(0.6f * area, 0.0f, 0.8f * area);
    }
    MeshSampler sampler;
    sampler.update(mesh);
    return sampler;
}

std::vector<float> tableOf(const MeshSampler& sampler) {
    return {sampler.cumulativeArea.begin(), sampler.cumulativeArea.end()};
}

TEST(MeshSampler, GivesEachTriangleItsShareOfTheArea) {
    const MeshSampler sampler = samplerOf({1, 0, 3});
    EXPECT_FLOAT_EQ(sampler.totalArea, 4);
    EXPECT_THAT(tableOf(sampler),
                ElementsAre(testing::FloatEq(0.25f), sampler.cumulativeArea[0], 1));

    // Without any area, the shares must be 0 and not the NaN of 0 / 0.
    EXPECT_EQ(samplerOf({0, 0}).totalArea, 0);
    EXPECT_THAT(tableOf(samplerOf({0, 0})), ElementsAre(0, 0));
}

TEST(MeshSampler, CountsSmallTrianglesAfterALargeOne) {
    // In float, 1e6 + 0.01 is 1e6.
    std::vector<float> areas(10001, 0.01f);
    areas[0] = 1e6f;
    EXPECT_NEAR(samplerOf(areas).totalArea, 1000100, 0.1);
}

} // namespace
