/*
 * Hulls are built from measured directions, a cube and degenerate point sets, then judged by what
 * a closed surface must satisfy: triangle counts, paired edges, volume and winding. Hull wraps one
 * call of buildConvexHull() and copies the points, so that the triangles' indices stay meaningful
 * after the caller's list is gone. It also serves as the source of an AABBTree4, which lets rays
 * be sent at a finished hull.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <set>
#include <vector>

#include "geometry/AABBTree4.h"
#include "geometry/ConvexHull.h"

using namespace qeva;
using namespace qeva::math;
using testing::ElementsAre;

namespace {

using Points = std::vector<Vector<float, 3>>;

struct Hull {
    explicit Hull(const Points& points, float epsilon = 0.0f) : points(points) {
        isBuilt = buildConvexHull(points.data(), points.size(), epsilon, triangles, &vertices);
    }

    /// Each edge once in each direction: nothing is missing and nothing overlaps.
    bool isClosed() const {
        // Two triangles that run along an edge in the same direction fail at the insertion, an
        // edge without its reverse in the second loop. No triangles at all count as closed, so the
        // tests also check a number of triangles or a volume.
        std::set<std::pair<size_t, size_t>> edges;
        for (const auto& t : triangles)
            for (size_t i = 0; i < 3; ++i)
                if (!edges.emplace(t[i], t[(i + 1) % 3]).second) return false;
        for (const auto& [from, to] : edges)
            if (!edges.count({to, from})) return false;
        return true;
    }

    uint32_t getTriangleCount() const { return uint32_t(triangles.size()); }
    Vector<Vector4, 3> getCorners(uint32_t triangle) const {
        Vector<Vector4, 3> corners;
        for (size_t i = 0; i < 3; ++i) {
            const Vector<float, 3>& p = points[triangles[triangle][i]];
            corners[i] = Vector4(p[0], p[1], p[2]);
        }
        return corners;
    }

    Points points;
    ArrayList<Vector<size_t, 3>> triangles;
    ArrayList<size_t> vertices;
    bool isBuilt;
};

/// As HRTFs are measured: rings from -85° to 85° and the poles.
Points measuredDirections(int degrees) {
    const double radius = 2.06, unit = std::acos(-1.0) / 180.0;
    Points points;
    // Starting at degrees - 90 leaves out the pole, where a whole ring would fall on one point.
    // The step must divide 90 for the last ring to mirror the first: with 2 they run from -88° to
    // 88°.
    for (int elevation = degrees - 90; elevation < 90; elevation += degrees) {
        for (int azimuth = 0; azimuth < 360; azimuth += degrees) {
            const double ring = radius * std::cos(elevation * unit);
            points.push_back({float(ring * std::cos(azimuth * unit)),
                              float(ring * std::sin(azimuth * unit)),
                              float(radius * std::sin(elevation * unit))});
        }
    }
    points.push_back({0.0f, 0.0f, float(radius)});
    points.push_back({0.0f, 0.0f, float(-radius)});
    return points;
}

TEST(ConvexHull, KeepsEveryMeasuredDirection) {
    const Points points = measuredDirections(5);
    const Hull hull(points);
    // 35 rings of 72 points and 2 poles make 2522. A closed surface over n points has 2n - 4
    // triangles, here 5040, so no point may be dropped, although the corners of a patch between
    // two rings lie in one plane but for rounding.
    EXPECT_EQ(points.size(), 2522u);
    EXPECT_EQ(hull.triangles.size(), 5040u);
    EXPECT_EQ(hull.vertices.size(), 2522u);
    EXPECT_TRUE(hull.isClosed());
}

TEST(ConvexHull, LetsEachMeasuredDirectionFindItself) {
    for (int degrees : {15, 5, 2}) {
        const Points points = measuredDirections(degrees);
        const Hull hull(points);
        AABBTree4<Hull> tree;
        tree.source = &hull;
        tree.rebuild();
        for (size_t i = 0; i < points.size(); ++i) {
            GeometryRay ray;
            ray.direction = Vector4(points[i][0], points[i][1], points[i][2]);
            tree.intersectRay(&tree, &ray);
            ASSERT_TRUE(ray.hasHit()) << "direction " << i << " of " << degrees << "°";
            // u and v weigh the second and third corner, which leaves the rest for the first. The
            // ray aims at point i, so that corner must carry all the weight; own stays 0 if the
            // triangle hit doesn't have it.
            const float weights[] = {1.0f - ray.u - ray.v, ray.u, ray.v};
            float own = 0.0f;
            for (size_t k = 0; k < 3; ++k)
                if (hull.triangles[ray.primitiveIndex][k] == i) own = weights[k];
            EXPECT_NEAR(own, 1.0f, 1e-4f) << "direction " << i << " of " << degrees << "°";
        }
    }
}

TEST(ConvexHull, WindsTrianglesOutwards) {
    const Hull hull({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0.1f, 0.1f, 0.1f}});
    using Triangle = Vector<size_t, 3>;
    // Seen from outside the corners run counterclockwise: (2, 1, 0) has the normal (0, 0, -1). The
    // fifth point is inside, so index 4 appears neither here nor among the vertices.
    EXPECT_THAT(
        std::vector(hull.triangles.begin(), hull.triangles.end()),
        ElementsAre(Triangle{2, 1, 0}, Triangle{0, 1, 3}, Triangle{3, 1, 2}, Triangle{0, 3, 2}));
    EXPECT_THAT(std::vector(hull.vertices.begin(), hull.vertices.end()), ElementsAre(0, 1, 2, 3));
}

TEST(ConvexHull, ClosesOverPointsInOnePlane) {
    // A cube with the middles of its sides and edges.
    Points points;
    for (float x : {-1.0f, 0.0f, 1.0f})
        for (float y : {-1.0f, 0.0f, 1.0f})
            for (float z : {-1.0f, 0.0f, 1.0f}) points.push_back({x, y, z});
    const Hull hull(points);
    EXPECT_TRUE(hull.isClosed());
    double volume = 0.0;
    for (uint32_t i = 0; i < hull.getTriangleCount(); ++i) {
        const auto corners = hull.getCorners(i);
        // Each triangle spans a tetrahedron with the origin, whose volume is positive if the
        // triangle winds outwards. Holes or triangles turned inwards would change the sum of 2³ =
        // 8.
        volume += dot3(corners[0], cross(corners[1], corners[2])) / 6.0;
    }
    EXPECT_NEAR(volume, 8.0, 1e-5);

    // The first three points found by their extremes would lie on one line.
    const Hull tilted({{-1, -1, -1}, {1, 1, 1}, {0, 0, 0}, {0.5f, -0.5f, 0}, {0, 0.5f, -0.5f}});
    EXPECT_EQ(tilted.triangles.size(), 4u);
    EXPECT_TRUE(tilted.isClosed());
}

TEST(ConvexHull, LeavesOutPointsWithinItsTolerance) {
    const Points points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0.34f, 0.34f, 0.34f}};
    // The last point is 0.02 / √3 ≈ 0.012 above the slanted face. Without a tolerance it replaces
    // that face by three, 4 - 1 + 3 = 6; a tolerance of 0.1 swallows it.
    EXPECT_EQ(Hull(points).triangles.size(), 6u);
    EXPECT_EQ(Hull(points, 0.1f).triangles.size(), 4u);
}

TEST(ConvexHull, RefusesFewerThanFourPointsOrPlaces) {
    const Vector<float, 3> place{1, 2, 3};
    for (const Points& points : {Points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, Points(5, place)}) {
        ArrayList<Vector<size_t, 3>> triangles;
        // A triangle that is there beforehand shows that a refused call neither clears the list
        // nor adds to it.
        triangles.addNew(Vector<size_t, 3>{7, 8, 9});
        EXPECT_FALSE(buildConvexHull(points.data(), points.size(), 0.0f, triangles));
        EXPECT_EQ(triangles.size(), 1u);
    }
    // A line is wrapped in two triangles that nothing ever hits.
    const Hull line({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}});
    using Triangle = Vector<size_t, 3>;
    EXPECT_THAT(std::vector(line.triangles.begin(), line.triangles.end()),
                ElementsAre(Triangle{0, 4, 1}, Triangle{1, 4, 0}));
}

} // namespace
