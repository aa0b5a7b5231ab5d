/*
 * Checks how nearby vertices are merged and how a mesh is then rebuilt from the result. Welding
 * maps each vertex to the first one of its group, or to itself, by its old index; compacting then
 * drops unsound triangles and renumbers what is left. Compacting therefore needs the remap that
 * welding made for the same vertices.
 */
#include "geometry/simplification/VertexWelder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>
#include <vector>

#include "math/Random.h"

using namespace qeva;
using namespace qeva::math;
using testing::ElementsAre;

namespace {

constexpr float nan = std::numeric_limits<float>::quiet_NaN();
constexpr float infinity = std::numeric_limits<float>::infinity();

std::vector<uint32_t> weld(const VertexWelder::Vertices& vertices, float tolerance) {
    VertexWelder::Parameters parameters;
    parameters.tolerance = tolerance;
    VertexWelder::Remap remap;
    VertexWelder::weld(vertices, parameters, remap);
    return {remap.data(), remap.data() + remap.size()};
}

// Zero, negative and NaN tolerances weld only equal places, as does 1e-25, whose square is 0 in
// float. In the third case 1.8 is within reach of 1.4, but that vertex already belongs to 1.0,
// which is too far away. Places that are NaN or infinite stay alone, even beside their equals.
TEST(VertexWelder, WeldsWhatLiesWithinTheTolerance) {
    const struct {
        float tolerance;
        std::vector<float> places; // along x
        std::vector<uint32_t> remap;
    } cases[] = {
        {0.5f, {}, {}},
        {0.5f, {1.0f, 1.45f, 1.5f}, {0, 0, 2}}, // closer than the tolerance, not at it
        {0.5f, {1.0f, 1.4f, 1.8f}, {0, 0, 2}},  // only the first of a group counts
        {0.5f, {-0.2f, 0.2f}, {0, 0}},
        {0.0f, {1.0f, 1.0f, 1.0000001f, 0.0f, -0.0f}, {0, 0, 2, 3, 3}},
        {-1.0f, {1.0f, 1.0f, 1.5f}, {0, 0, 2}},
        {nan, {1.0f, 1.0f, 1.5f}, {0, 0, 2}},
        {1e-25f, {1.0f, 1.0f, 1.5f}, {0, 0, 2}},
        {1e-3f, {3e30f, 3e30f, 4e30f, 1.0f, 1.0f}, {0, 0, 2, 3, 3}},
        {0.5f, {nan, 1.0f, nan, infinity, 1.0f, infinity}, {0, 1, 2, 3, 1, 5}},
    };
    for (const auto& c : cases) {
        VertexWelder::Vertices vertices;
        for (float x : c.places) vertices.addNew(x, 2.0f, 3.0f);
        EXPECT_EQ(weld(vertices, c.tolerance), c.remap) << "case " << &c - cases;
    }
}

TEST(VertexWelder, MissesNoNeighbour) {
    // A crowd around the origin, on both sides of many borders between the cells of its grid.
    Random<float, Xoroshiro128Plus> random(5);
    VertexWelder::Vertices vertices;
    for (int i = 0; i < 3000; ++i)
        vertices.addNew(4.0f * random.next() - 2.0f, 4.0f * random.next() - 2.0f,
                        4.0f * random.next() - 2.0f);
    const float tolerance = 0.2f;
    const std::vector<uint32_t> remap = weld(vertices, tolerance);
    // The rule in its plainest form: a vertex joins the earliest one before it that stands for
    // itself and is closer than the tolerance, even if a later one is nearer. The inner loop ends
    // with the first match.
    for (uint32_t i = 0; i < vertices.size(); ++i) {
        uint32_t earliest = i;
        for (uint32_t j = 0; j < i && earliest == i; ++j) {
            const Vector4 apart = vertices[i] - vertices[j];
            if (remap[j] == j && dot3(apart, apart) < tolerance * tolerance) earliest = j;
        }
        ASSERT_EQ(remap[i], earliest);
    }
}

// Of seven triangles, one has an index past the last vertex, one collapses as vertices 1 and 3
// coincide, and two have a corner that isn't finite. The other three stay in order.
TEST(VertexWelder, KeepsOnlySoundTriangles) {
    using Triangle = Vector<uint32_t, 3>;
    SimpleTriangleMesh mesh;
    for (const auto& [x, y] : {std::pair(0.0f, 0.0f),
                               {1.0f, 0.0f},
                               {0.0f, 1.0f},
                               {1.0f, 0.0f},
                               {1.0f, 1.0f},
                               {nan, 0.0f},
                               {0.0f, infinity}})
        mesh.vertices.addNew(x, y, 0.0f);
    for (const Triangle& triangle :
         {Triangle{0, 1, 7}, {0, 1, 2}, {1, 3, 2}, {0, 1, 5}, {0, 1, 6}, {3, 4, 2}, {0, 3, 4}})
        mesh.triangles.addNew(triangle);
    // Six materials for seven triangles: the last one has none and must come out with INVALID_ID.
    for (uint32_t material = 10; material < 16; ++material) mesh.materials.addNew(material);

    VertexWelder::Remap remap;
    VertexWelder::weld(mesh.vertices, {}, remap);
    SimpleTriangleMesh welded;
    VertexWelder::compactMesh(mesh, remap, welded);
    // Compacting has rewritten the remap to the new indices: vertex 4 is now 3, as vertex 3 was
    // merged into 1.
    EXPECT_THAT(std::vector(remap.data(), remap.data() + 5), ElementsAre(0, 1, 2, 1, 3));
    EXPECT_THAT(std::vector(welded.triangles.begin(), welded.triangles.end()),
                ElementsAre(Triangle{0, 1, 2}, Triangle{1, 3, 2}, Triangle{0, 1, 3}));
    EXPECT_THAT(std::vector(welded.materials.begin(), welded.materials.end()),
                ElementsAre(11, 15, ConnectedMesh::INVALID_ID));
}

TEST(VertexWelder, NeverTurnsATriangleOver) {
    // Welding carries the tip of this triangle across its opposite side.
    SimpleTriangleMesh mesh;
    // Belongs to no triangle. It comes first so that the tip, 0.08 away and within the tolerance
    // of 0.1, is welded to it and not the other way round.
    mesh.vertices.addNew(0.5f, -0.04f, 0.0f);
    mesh.vertices.addNew(0.0f, 0.0f, 0.0f);
    mesh.vertices.addNew(1.0f, 0.0f, 0.0f);
    mesh.vertices.addNew(0.5f, 0.04f, 0.0f);
    mesh.triangles.addNew(Vector<uint32_t, 3>{1, 2, 3});
    VertexWelder::Parameters parameters;
    parameters.tolerance = 0.1f;
    VertexWelder::Remap remap;
    VertexWelder::weld(mesh.vertices, parameters, remap);
    SimpleTriangleMesh welded;
    VertexWelder::compactMesh(mesh, remap, welded);
    // The tip moves from y = 0.04 to -0.04, which would turn {1, 2, 0} to face -z. Swapping two
    // corners keeps it facing +z.
    EXPECT_THAT(std::vector(welded.triangles.begin(), welded.triangles.end()),
                ElementsAre(Vector<uint32_t, 3>{2, 1, 0}));
}

} // namespace
