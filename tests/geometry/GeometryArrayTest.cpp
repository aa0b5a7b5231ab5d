/*
 * Geometries are placed in a scene with a stretch and a shift, and queries by ray and by range
 * must answer in world coordinates. The fixture's add() stores a geometry with a pair of opposite
 * transforms and rebuilds the tree, so the scene is ready for queries after each call. closest()
 * sends the same ray through both kinds of ray query and compares them. Geometries are held by
 * pointer and have to outlive the queries.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "geometry/AABBTree4.h"
#include "geometry/SimpleTriangleMesh.h"
#include "geometry/SphereGeometry.h"

using namespace qeva::math;

namespace {

/// A scene of geometries that are stretched along the axes and then moved.
class GeometryArrayTest : public testing::Test {
protected:
    void add(const Geometry& geometry, const Vector4& place, const Vector4& scale = 1.0f) {
        GeometryArray::GeometryTransform transform;
        // toWorld stretches and then shifts; toLocal undoes both, so its shift is -place / scale.
        // With a place of 10 and a scale of 4, the world's 8 becomes 8 / 4 - 10 / 4 = -0.5. No
        // part of scale may be 0.
        for (auto [target, size, at] : {std::tuple(&transform.toWorld, scale, place),
                                        {&transform.toLocal, 1.0f / scale, -place / scale}}) {
            target->basis.x = Vector4(size.x(), 0.0f, 0.0f);
            target->basis.y = Vector4(0.0f, size.y(), 0.0f);
            target->basis.z = Vector4(0.0f, 0.0f, size.z());
            target->translation = at;
        }
        array.geometries.addNew(GeometryArray::GeometryInfo{&geometry});
        array.transforms.addNew(transform);
        tree.source = &array;
        tree.rebuild();
    }

    GeometryRay closest(const Vector4& origin, const Vector4& direction) const {
        GeometryRay ray;
        ray.origin = origin;
        ray.direction = direction;
        // Copied before the first query, which writes its hit into ray. The other one tells
        // whether anything is hit and leaves tMax alone.
        GeometryRay any = ray;
        tree.intersectRay(&tree, &ray);
        tree.intersectRayAnyHit(&tree, &any);
        EXPECT_EQ(any.hasHit(), ray.hasHit());
        EXPECT_EQ(any.tMax, FLT_MAX);
        return ray;
    }

    GeometryArray array;
    AABBTree4<GeometryArray> tree;
};

const Vector4 x(1.0f, 0.0f, 0.0f);

TEST_F(GeometryArrayTest, ReportsTheNearestWithItsPlace) {
    SphereGeometry ball;
    // More than a leaf holds.
    for (int i = 0; i < 20; ++i) add(ball, Vector4(20.0f - i, 0.0f, 0.0f));
    const GeometryRay hit = closest(Vector4(), x);
    // The furthest ball went in first, so the nearest, at x = 1, has the last index. Its radius of
    // 0.5 puts the hit at 0.5.
    EXPECT_EQ(hit.geometryIndex, 19u);
    EXPECT_FLOAT_EQ(hit.tMax, 0.5f);
    // The way through local coordinates must not show in the ray afterwards.
    EXPECT_EQ(hit.origin.x(), 0.0f);
    EXPECT_EQ(hit.direction.x(), 1.0f);

    GeometryRay miss = closest(Vector4(0.0f, 1.0f, 0.0f), x);
    EXPECT_FALSE(miss.hasHit());
    EXPECT_EQ(miss.tMax, FLT_MAX);
}

TEST_F(GeometryArrayTest, MeasuresSpheresOnStretchedObjectsInTheWorld) {
    SphereGeometry ball;
    add(ball, Vector4(10.0f, 0.0f, 0.0f), Vector4(4.0f, 1.0f, 1.0f));
    const GeometryRay hit = closest(Vector4(), x);
    // The radius of 0.5 becomes 4 · 0.5 = 2 along x, and 10 - 2 = 8.
    EXPECT_FLOAT_EQ(hit.tMax, 8.0f);
}

TEST_F(GeometryArrayTest, KeepsNormalsAtRightAnglesToStretchedSurfaces) {
    // In the plane x + y = 1, which doubling x turns into x / 2 + y = 1.
    SimpleTriangleMesh mesh;
    for (const Vector4& corner : {Vector4(1, 0, -9), Vector4(0, 1, -9), Vector4(0.5f, 0.5f, 9)})
        mesh.vertices.addNew(corner);
    mesh.triangles.addNew(Vector<uint32_t, 3>{0, 1, 2});
    AABBTree4<SimpleTriangleMesh> meshTree;
    meshTree.source = &mesh;
    meshTree.rebuild();
    add(meshTree, Vector4(), Vector4(2.0f, 1.0f, 1.0f));

    const GeometryRay hit = closest(Vector4(0.0f, 0.5f, 0.0f), x);
    EXPECT_FLOAT_EQ(hit.tMax, 1.0f);
    // Normals take the inverse stretch: (1, 1, 0) becomes (0.5, 1, 0), of length 1.118, and 0.5 /
    // 1.118 ≈ 0.4472. Stretched like the points it would be (2, 1, 0). The test leaves open which
    // way it faces, hence std::abs.
    const Vector4 normal = hit.normal / std::sqrt(dot3(hit.normal, hit.normal));
    EXPECT_NEAR(std::abs(normal.x()), 0.4472f, 1e-4f);
    EXPECT_NEAR(normal.y() / normal.x(), 2.0f, 1e-4f);
    EXPECT_NEAR(normal.z(), 0.0f, 1e-6f);
}

TEST_F(GeometryArrayTest, FindsGeometriesByTheirBoxesInTheWorld) {
    SphereGeometry ball;
    add(ball, Vector4(0.0f, 0.0f, 0.0f));
    add(ball, Vector4(5.0f, 0.0f, 0.0f), Vector4(1.0f, 6.0f, 1.0f));
    Geometry::PrimitiveList found;
    // Just the second ball reaches into this box, thanks to its stretch: 6 · 0.5 = 3 is above 2,
    // while a plain ball ends at 0.5.
    const Range<Vector4> above{Vector4(-1.0f, 2.0f, -1.0f), Vector4(6.0f, 4.0f, 1.0f)};
    tree.queryRange(&tree, above, found);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0], 1u);
    EXPECT_TRUE(tree.testRange(&tree, above));
    // Touching isn't overlapping.
    EXPECT_FALSE(tree.testRange(&tree, {Vector4(-2.0f), Vector4(-0.5f, 1.0f, 1.0f)}));
    EXPECT_FLOAT_EQ(tree.getAABB(&tree).max.x(), 5.5f);
    EXPECT_FLOAT_EQ(tree.getAABB(&tree).max.y(), 3.0f);
}

} // namespace
