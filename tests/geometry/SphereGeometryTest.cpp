/*
 * Sends rays at a sphere of radius 2 around the origin and checks whether, where and with what
 * normal they hit. A hit shortens the ray's tMax to its distance, while a miss leaves it as it
 * was.
 */
#include <gtest/gtest.h>

#include "geometry/SphereGeometry.h"

using namespace qeva::math;

namespace {

TEST(SphereGeometry, IsHitFromOutsideAndInside) {
    constexpr float none = -1.0f;
    // Distances count in lengths of the direction: 3 m in half steps are 6. Both ends of the
    // interval belong to it, so rays restarted on the surface need a small tMin. From 2000 m away,
    // the hit is at 2000 - √(4 - 1.9²) = 1999.3755, where squares near 4 million leave a float
    // little precision for the 0.39.
    struct {
        const char* what;
        Vector4 origin, direction;
        float tMin, tMax, t;
    } const cases[] = {
        {"from outside", {-5, 0, 0}, {1, 0, 0}, 0, 9, 3},
        {"in half steps", {-5, 0, 0}, {0.5f, 0, 0}, 0, 9, 6},
        {"from inside", {1, 0, 0}, {1, 0, 0}, 0, 9, 1},
        {"behind the ray", {5, 0, 0}, {1, 0, 0}, 0, 9, none},
        {"beside the ray", {-5, 2.01f, 0}, {1, 0, 0}, 0, 9, none},
        {"touched", {-5, 2, 0}, {1, 0, 0}, 0, 9, 5},
        {"restarted on the surface, inwards", {-2, 0, 0}, {1, 0, 0}, 0.001f, 9, 4},
        {"restarted on the surface, outwards", {2, 0, 0}, {1, 0, 0}, 0.001f, 9, none},
        {"at the interval's start", {-5, 0, 0}, {1, 0, 0}, 3, 9, 3},
        {"at the interval's end", {-5, 0, 0}, {1, 0, 0}, 0, 3, 3},
        {"beyond the interval's end", {-5, 0, 0}, {1, 0, 0}, 0, 2.9f, none},
        {"from two kilometres away", {-2000, 1.9f, 0}, {1, 0, 0}, 0, 9000, 1999.3755f},
        {"without a direction", {0, 0, 0}, {0, 0, 0}, 0, 9, none},
    };
    SphereGeometry sphere;
    sphere.radius = 2.0f;
    sphere.userData = &sphere;
    for (const auto& c : cases) {
        GeometryRay ray;
        ray.origin = c.origin;
        ray.direction = c.direction;
        ray.tMin = c.tMin;
        ray.tMax = c.tMax;
        sphere.intersectRay(&sphere, &ray);
        ASSERT_EQ(ray.hasHit(), c.t != none) << c.what;
        EXPECT_FLOAT_EQ(ray.tMax, c.t == none ? c.tMax : c.t) << c.what;
        if (!ray.hasHit()) continue;
        EXPECT_EQ(ray.hitGeometry, &sphere);
        // The normal isn't of unit length: it is the vector from the centre to the hit, so its
        // square is 2² and it points outwards even for rays from inside.
        EXPECT_NEAR(dot3(ray.normal, ray.normal), 4.0f, 1e-3f) << c.what;
        EXPECT_NEAR(ray.normal.x(), c.origin.x() + c.t * c.direction.x(), 1e-3f) << c.what;
    }
}

} // namespace
