/*
 * Checks that a surface's key stays the same wherever its plane is hit, and differs between planes
 * and between objects. One test walks random paths in a box and counts the keys after one and two
 * bounces; the others call surfaceKey with points worked out by hand.
 */
#include "tracing/SurfaceKey.h"

#include <map>

#include "tracing/PathWalk.h"
#include "tracing/ReflectingScene.h"

namespace qeva {
namespace {

using math::AffineTransform;
using math::Vector4;

TEST(SurfaceKey, IsOneForEachWallOfARoomWhoseWallsStandAtRoundDistances) {
    for (float scale : {1.0f, 0.001f}) {
        ReflectingScene t(false);
        AffineTransform place = turnedBy30Degrees({12.3f, 4.5f, -6.7f});
        // Has to come before the basis is scaled: the listener's place is in metres, while the
        // mesh is divided by the scale that the transform multiplies back.
        t.addListener(place.transform({-1.5f, 0.1f, -1.3f}));
        place.basis = {place.basis.x * scale, place.basis.y * scale, place.basis.z * scale};
        t.addMesh(meshes::box({-3 / scale, -1.5f / scale, -2.5f / scale},
                              {3 / scale, 1.5f / scale, 2.5f / scale}))
            ->transform = place;
        t.update();

        const PathTracingRequest request{
            .scene = &t.asyncCopy(), .maxBounces = 2, .maxTime = 10, .rayOffset = 1e-4f};
        math::RandomFloats random(1);
        std::map<uint32_t, int> hits[2];
        for (int i = 0; i < 100000; ++i)
            walkPath<4, false>(request, t.asyncCopy().listeners[0], random,
                               [&](const auto& path) { ++hits[path.bounceCount - 1][path.key]; });

        EXPECT_EQ(hits[0].size(), 6u) << scale;
        int common = 0, ofCommon = 0;
        // Keys with over 100 hits must be the 6 × 5 ÷ 2 = 15 pairs of walls. Stray keys may take
        // up to 100 of the paths.
        for (const auto& [key, count] : hits[1])
            if (count > 100) ++common, ofCommon += count;
        EXPECT_EQ(common, 15) << scale;
        EXPECT_GE(ofCommon, 99900) << scale;
    }
}

TEST(SurfaceKey, TellsPlanesApartInMetresHoweverTheirObjectIsScaled) {
    const auto key = [](float scale, float unit, float metres, uint32_t object = 0) {
        const AffineTransform toLocal{scaledBy(1 / scale, 1 / scale, 1 / scale), {}};
        return surfaceKey(object, toLocal, Vector4(1, metres, 2) / unit, {0, -1, 0}, unit);
    };
    for (const auto& [scale, unit] : {std::pair(0.001f, 1.0f), {50.0f, 1.0f}, {1.0f, 0.01f}}) {
        EXPECT_EQ(key(scale, unit, 3.1f), key(1, 1, 3));
        EXPECT_NE(key(scale, unit, 3.5f), key(1, 1, 3));
    }
    EXPECT_NE(key(1, 1, 3, 1), key(1, 1, 3));
}

// The plane is 0.1x + y = 2. Were its normal taken to local space like a point, the distance would
// drift from 2 at x = 0 to about 0.12 at x = 19.
TEST(SurfaceKey, StaysTheSameAlongASlopeOfAStretchedObject) {
    const AffineTransform toLocal{scaledBy(0.1f, 1, 1), {}};
    const Vector4 normal = normalize(Vector4(0.1f, 1, 0));
    for (float x = 1; x < 20; ++x)
        EXPECT_EQ(surfaceKey(0, toLocal, {x, 2 - 0.1f * x, x}, normal, 1),
                  surfaceKey(0, toLocal, {0, 2, 0}, normal, 1));
}

} // namespace
} // namespace qeva
