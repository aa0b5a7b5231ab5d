/*
 * Tests a bounding box tree over triangles with rays and box queries. A small wrapper builds the
 * tree from a mesh and gives its callbacks value-like methods, so that one ray can be asked
 * repeatedly. Results for a large room are compared with a plain search through all triangles in
 * double precision, while small meshes pin down the ends of intervals, touching boxes, bad numbers
 * and rebuilding. The tree only points to its mesh, which therefore has to outlive it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "geometry/AABBTree4.h"
#include "geometry/BumpyRoom.h"

using namespace qeva::math;
using testing::ElementsAre;

namespace {

using MeshTree = AABBTree4<SimpleTriangleMesh>;

// Triangles get three vertices of their own, even where corners coincide, so a triangle's index is
// its place in the list.
SimpleTriangleMesh meshOf(std::initializer_list<Vector<Vector4, 3>> triangles) {
    SimpleTriangleMesh mesh;
    for (const Vector<Vector4, 3>& triangle : triangles) {
        const uint32_t first = mesh.vertices.size();
        for (const Vector4& corner : triangle.elements) mesh.vertices.addNew(corner);
        mesh.triangles.addNew(Vector<uint32_t, 3>{first, first + 1, first + 2});
    }
    return mesh;
}

/// A triangle across the x axis.
Vector<Vector4, 3> across(float x) {
    // A ray along x at y = 0.1, z = 0.2 passes well inside: the triangle reaches 0.4 to either
    // side at that height.
    return {Vector4(x, -1.0f, -1.0f), Vector4(x, 1.0f, -1.0f), Vector4(x, 0.0f, 1.0f)};
}

// The callbacks receive this object as their userData. A copy would still hold the address of the
// first one, so build it where it is used. The source has to be set before rebuild, which fails
// without one.
struct BuiltTree : MeshTree {
    explicit BuiltTree(const SimpleTriangleMesh& mesh) {
        source = &mesh;
        userData = this;
        rebuild();
    }

    // Takes the ray by value because the search writes the hit into it and shortens tMax; the
    // caller's ray stays as it was asked.
    GeometryRay closest(GeometryRay ray) const {
        intersectRay(this, &ray);
        return ray;
    }
    bool any(GeometryRay ray) const {
        intersectRayAnyHit(this, &ray);
        return ray.hasHit();
    }
    // Sorted, as the order of the tree's nodes is of no interest, but with duplicates left in, so
    // that a triangle reported twice is noticed. Each query also checks that testRange gives the
    // matching yes or no.
    std::vector<uint32_t> query(const Range<Vector4>& range) const {
        PrimitiveList found;
        queryRange(this, range, found);
        EXPECT_EQ(testRange(this, range), !found.isEmpty());
        std::sort(found.begin(), found.end());
        return {found.begin(), found.end()};
    }
};

GeometryRay ray(const Vector4& origin, const Vector4& direction, float tMin = 0.0f,
                float tMax = FLT_MAX) {
    GeometryRay ray;
    ray.origin = origin;
    ray.direction = direction;
    ray.tMin = tMin;
    ray.tMax = tMax;
    return ray;
}

/// The nearest distance among all triangles, in double precision; infinite for none.
double closestOfAll(const SimpleTriangleMesh& mesh, const GeometryRay& ray) {
    using Point = std::array<double, 3>;
    const auto point = [](const Vector4& p) { return Point{p.x(), p.y(), p.z()}; };
    const auto minus = [](const Point& a, const Point& b) {
        return Point{a[0] - b[0], a[1] - b[1], a[2] - b[2]};
    };
    // The triple product a · (b × c), which is the determinant of the three vectors.
    const auto volume = [](const Point& a, const Point& b, const Point& c) {
        return a[0] * (b[1] * c[2] - b[2] * c[1]) + a[1] * (b[2] * c[0] - b[0] * c[2]) +
               a[2] * (b[0] * c[1] - b[1] * c[0]);
    };
    const Point d = point(ray.direction);
    double closest = std::numeric_limits<double>::infinity();
    for (uint32_t i = 0; i < mesh.triangles.size(); ++i) {
        const Vector<Vector4, 3> corners = mesh.getCorners(i);
        const Point a = point(corners[0]), s = minus(point(ray.origin), a);
        const Point e1 = minus(point(corners[1]), a), e2 = minus(point(corners[2]), a);
        // Cramer's rule for s = u e1 + v e2 - t d.
        const double all = -volume(e1, e2, d);
        // For across(1) and a ray along x from (0, 0.1, 0.2), all is -4, which gives u = 0.25, v =
        // 0.6 and t = 1.
        const double u = -volume(s, e2, d) / all, v = -volume(e1, s, d) / all;
        const double t = volume(e1, e2, s) / all;
        // If the ray is parallel to the triangle, all is 0 and the quotients are infinite or NaN,
        // which these comparisons reject. The ray's tMax is not considered.
        if (u >= 0 && v >= 0 && u + v <= 1 && t > ray.tMin) closest = std::min(closest, t);
    }
    return closest;
}

// The reference decides the distance, and then the hit's parts have to agree with each other: the
// point given by u and v must be the one that the ray reaches at tMax.
TEST(TriangleTree, FindsTheClosestOfManyTriangles) {
    const SimpleTriangleMesh mesh = bumpyRoom(71, 0.2f);
    ASSERT_GT(mesh.triangles.size(), 60000u);
    const BuiltTree tree(mesh);
    Random<float, Xoroshiro128Plus> random(7);
    for (int i = 0; i < 1000; ++i) {
        const GeometryRay asked = rayInside(random);
        const double t = closestOfAll(mesh, asked);
        const GeometryRay hit = tree.closest(asked);
        ASSERT_NEAR(hit.tMax, t, 1e-4);

        const Vector<Vector4, 3> corners = mesh.getCorners(hit.primitiveIndex);
        // The weights belong to the corners in their stored order: u to the second, v to the third
        // and the rest to the first.
        const Vector4 place =
            corners[0] * (1 - hit.u - hit.v) + corners[1] * hit.u + corners[2] * hit.v;
        const Vector4 error = asked.origin + asked.direction * hit.tMax - place;
        EXPECT_LT(dot3(error, error), 1e-10f);
        EXPECT_NEAR(dot3(hit.normal, corners[2] - corners[0]), 0.0f, 1e-6f);
        EXPECT_EQ(hit.hitGeometry, tree.userData);

        GeometryRay segment = asked;
        // One part in a thousand beyond the nearest triangle and then short of it: for t = 5, the
        // segments end at 5.005 and 4.995.
        segment.tMax = float(t) * 1.001f;
        EXPECT_TRUE(tree.any(segment));
        segment.tMax = float(t) * 0.999f;
        EXPECT_FALSE(tree.any(segment));
        EXPECT_FALSE(tree.closest(segment).hasHit());
    }
}

TEST(TriangleTree, LetsNothingOutThroughEdgesAndCorners) {
    for (float bumps : {0.0f, 0.2f}) {
        SimpleTriangleMesh mesh = bumpyRoom(40, bumps);
        // Both counts are taken before the mesh grows. They end the loops and are the offset of
        // the outer room's vertices, and later they tell inner triangles from outer ones.
        const uint32_t triangles = mesh.triangles.size(), vertices = mesh.vertices.size();
        // The same room at twice the size around it, where rays that get out would end.
        for (uint32_t i = 0; i < vertices; ++i) mesh.vertices.addNew(mesh.vertices[i] * 2.0f);
        for (uint32_t i = 0; i < triangles; ++i) {
            const auto [a, b, c] = mesh.triangles[i].elements;
            mesh.triangles.addNew(Vector<uint32_t, 3>{a + vertices, b + vertices, c + vertices});
        }
        const BuiltTree tree(mesh);
        Random<float, Xoroshiro128Plus> random(7);
        int leaks = 0;
        for (uint32_t i = 0; i < triangles; ++i) {
            const Vector<Vector4, 3> corners = mesh.getCorners(i);
            // A corner and the middle of an edge, which neighbouring triangles share. If rounding
            // made each of them leave the ray to the other, it would slip through.
            for (const Vector4& target : {corners[0], (corners[0] + corners[1]) * 0.5f}) {
                GeometryRay ray = rayInside(random);
                ray.direction = target - ray.origin;
                leaks += tree.closest(ray).primitiveIndex >= triangles;
                // The direction leads from the origin to the target, so the target is at t = 1 and
                // the ray now ends just behind it.
                ray.tMax = 1.001f;
                leaks += !tree.any(ray);
            }
        }
        EXPECT_EQ(leaks, 0) << "with bumps of " << bumps;
    }
}

// Unlike the sphere's, this interval excludes both ends: from 0 with tMin = 1 the triangle at 1 is
// skipped for the one at 2, and with tMax = 2 that one is missed too. A ray within a triangle's
// plane hits nothing. After a miss tMax is unchanged, so the expected t is then the ray's own
// limit.
TEST(TriangleTree, SeesBothSidesWithinTheRaysInterval) {
    const SimpleTriangleMesh mesh = meshOf({across(1), across(2), across(3)});
    const BuiltTree tree(mesh);
    const Vector4 origin(0.0f, 0.1f, 0.2f), x(1.0f, 0.0f, 0.0f);
    struct {
        GeometryRay ray;
        uint32_t triangle;
        float t;
    } const cases[] = {
        {ray(origin, x), 0, 1.0f},
        {ray(origin, x * 0.5f), 0, 2.0f},
        {ray(Vector4(5.0f, 0.1f, 0.2f), -x), 2, 2.0f},
        {ray(origin, x, 1.0f), 1, 2.0f},
        {ray(origin, x, 1.0f, 2.0f), GeometryRay::noPrimitive, 2.0f},
        {ray(origin, -x), GeometryRay::noPrimitive, FLT_MAX},
        {ray(Vector4(2.0f, -5.0f, 0.0f), Vector4(0.0f, 1.0f, 0.0f)), GeometryRay::noPrimitive,
         FLT_MAX},
        {ray(origin, x * std::numeric_limits<float>::quiet_NaN()), GeometryRay::noPrimitive,
         FLT_MAX},
    };
    for (const auto& c : cases) {
        const GeometryRay hit = tree.closest(c.ray);
        EXPECT_EQ(hit.primitiveIndex, c.triangle) << "case " << &c - cases;
        EXPECT_FLOAT_EQ(hit.tMax, c.t) << "case " << &c - cases;
        EXPECT_EQ(tree.any(c.ray), hit.hasHit()) << "case " << &c - cases;
    }
}

// The reciprocal of 1e-40 overflows a float and that of 0 is infinite, with either sign, so a box
// test that uses reciprocals has to cope with both. The ray starts at z = 0.1 and meets the wall
// at z = 4 after 3.9.
TEST(TriangleTree, FollowsRaysThatHardlyMoveAlongAnAxis) {
    const SimpleTriangleMesh mesh = bumpyRoom(4, 0.0f);
    const BuiltTree tree(mesh);
    for (float tiny : {0.0f, -0.0f, 1e-20f, -1e-20f, 1e-40f, -1e-40f}) {
        const GeometryRay hit =
            tree.closest(ray(Vector4(0.3f, 0.2f, 0.1f), Vector4(tiny, tiny, 1.0f)));
        EXPECT_FLOAT_EQ(hit.tMax, 3.9f) << tiny;
    }
}

TEST(TriangleTree, FindsWhatOverlapsABox) {
    // The second one lies obliquely across the corner of a cube.
    const SimpleTriangleMesh mesh =
        meshOf({across(0),
                {Vector4(3.0f, 0.0f, 0.0f), Vector4(0.0f, 3.0f, 0.0f), Vector4(0.0f, 0.0f, 3.0f)}});
    const BuiltTree tree(mesh);
    const auto cube = [](float x, float y, float z, float half) {
        return Range<Vector4>{Vector4(x - half, y - half, z - half),
                              Vector4(x + half, y + half, z + half)};
    };
    EXPECT_THAT(tree.query(cube(0, 0, 0, 0.1f)), ElementsAre(0u));
    // The oblique triangle lies in the plane x + y + z = 3, which passes through this cube's
    // centre.
    EXPECT_THAT(tree.query(cube(1, 1, 1, 0.1f)), ElementsAre(1u));
    EXPECT_THAT(tree.query(cube(0, 0, 0, 5)), ElementsAre(0u, 1u));
    // Within both boxes, but beside the triangles: off the edge of one, off the plane of the other.
    EXPECT_THAT(tree.query(cube(0, 0.9f, 0.8f, 0.1f)), ElementsAre());
    // Here x + y + z is at most 1.8, short of the plane.
    EXPECT_THAT(tree.query(cube(0.5f, 0.5f, 0.5f, 0.1f)), ElementsAre());
    // Only touching.
    EXPECT_THAT(tree.query(cube(-0.5f, 0, 0, 0.5f)), ElementsAre());
}

// The queries keep duplicates, so the counts reveal missing triangles as well as repeated ones.
// The 8 by 8 squares have two triangles each, which makes 128.
TEST(TriangleTree, FindsEachTriangleInABoxOnce) {
    const SimpleTriangleMesh mesh = bumpyRoom(30, 0.0f);
    const BuiltTree tree(mesh);
    EXPECT_EQ(tree.query({Vector4(-7.0f), Vector4(7.0f)}).size(), mesh.triangles.size());
    // 8 by 8 squares of the wall at x = 6, just inside their outline.
    EXPECT_EQ(tree.query({Vector4(5.9f, -0.52f, -1.05f), Vector4(6.1f, 0.52f, 1.05f)}).size(),
              128u);
}

TEST(TriangleTree, IsRebuiltForWhateverItsMeshHolds) {
    SimpleTriangleMesh mesh;
    MeshTree tree;
    // Without a source there is nothing to build, and the callback stays null, so the result of
    // rebuild has to be checked before use.
    EXPECT_FALSE(tree.rebuild());
    EXPECT_EQ(tree.intersectRay, nullptr);

    tree.source = &mesh;
    const GeometryRay x = ray(Vector4(-1.0f, 0.0f, 0.0f), Vector4(1.0f, 0.0f, 0.0f));
    // Rebuilds for the mesh's present content and asks a fresh copy of the ray, since a hit
    // shortens it. The ray starts at x = -1, so a triangle at x = 2 is 3 away.
    const auto distance = [&] {
        GeometryRay hit = x;
        EXPECT_TRUE(tree.rebuild());
        tree.intersectRay(&tree, &hit);
        return hit.tMax;
    };
    EXPECT_EQ(distance(), FLT_MAX);
    // An empty mesh builds a valid tree whose bounds are reversed, with min above max.
    const Range<Vector4> nothing = tree.getAABB(&tree);
    EXPECT_GT(nothing.min.x(), nothing.max.x());

    // All in one place.
    Vector<Vector4, 3> same = across(2);
    // No split can separate these, so building has to end without one.
    mesh = meshOf({same, same, same, same, same, same, same, same, same, same, same});
    EXPECT_FLOAT_EQ(distance(), 3.0f);

    // Two triangles after eleven: nothing of the larger tree may remain.
    mesh = meshOf({across(4), across(5)});
    EXPECT_FLOAT_EQ(distance(), 5.0f);
    EXPECT_EQ(tree.getAABB(&tree).max.x(), 5.0f);

    // What isn't a number spoils nothing else.
    const float bad = std::numeric_limits<float>::quiet_NaN(), endless = 1.0f / 0.0f;
    // The nearest sound triangle is the last, at 3. Bounds that took in the infinite ones would
    // not end at 7.
    mesh = meshOf({across(bad), across(4), across(endless), across(5), across(-endless), across(6),
                   across(7), across(3)});
    EXPECT_FLOAT_EQ(distance(), 4.0f);
    EXPECT_EQ(tree.getAABB(&tree).max.x(), 7.0f);
}

// The 240 triangles lie at powers of two from 2^-120 to 2^119, so the tree may become very deep
// and lopsided, and the search has to keep its place in it all the way down.
TEST(TriangleTree, FindsTrianglesWhoseDistancesSpanAllMagnitudes) {
    // Each is so much farther away than those before it that it is best split off alone.
    SimpleTriangleMesh mesh;
    for (int i = -120; i < 120; ++i) {
        const uint32_t first = mesh.vertices.size();
        for (const Vector4& corner : across(std::ldexp(1.0f, i)).elements)
            mesh.vertices.addNew(corner);
        mesh.triangles.addNew(Vector<uint32_t, 3>{first, first + 1, first + 2});
    }
    const BuiltTree tree(mesh);
    GeometryRay x = ray(Vector4(), Vector4(1.0f, 0.0f, 0.0f));
    for (uint32_t i = 0; i < mesh.triangles.size(); ++i) {
        const GeometryRay hit = tree.closest(x);
        ASSERT_EQ(hit.primitiveIndex, i);
        // As tMin itself is excluded, the next search passes the triangle just found and must
        // return the one twice as far away.
        x.tMin = hit.tMax;
    }
}

} // namespace
