/*
 * Lets four threads ask one fresh const hull at the same time, sharing the directions but each
 * with corners of its own. Every round makes a new hull, since only the first find() on it meets
 * the case, and 20 rounds give a race more chances to show.
 */
#include <gtest/gtest.h>

#include <thread>

#include "hrtf/DirectionHull.h"

namespace {

using qeva::DirectionHull;

/// The corners of an octahedron; +x, +y and +z are 0, 2 and 4.
qeva::ArrayList<DirectionHull::Direction> octahedron() {
    qeva::ArrayList<DirectionHull::Direction> directions;
    for (size_t axis = 0; axis < 3; ++axis) {
        for (const float sign : {1.0f, -1.0f}) {
            DirectionHull::Direction d{};
            d[axis] = sign;
            directions.addNew(d);
        }
    }
    return directions;
}

TEST(DirectionHullThreads, ManyMayAskFirst) {
    const auto directions = octahedron();
    for (int round = 0; round < 20; ++round) {
        const DirectionHull hull;
        std::vector<std::thread> threads;
        for (int t = 0; t < 4; ++t) {
            threads.emplace_back([&] {
                DirectionHull::Corners corners;
                ASSERT_TRUE(hull.find(directions, {0.2f, 0.3f, 0.5f}, corners));
                for (size_t i = 0; i < 3; ++i) {
                    // Each axis has two directions, the positive one first, so 4 is +z: axis 2,
                    // even, weight 0.5. The corners may come in any order.
                    const size_t axis = corners.samples[i] / 2;
                    EXPECT_EQ(corners.samples[i] % 2, 0u);
                    EXPECT_NEAR(corners.weights[i],
                                axis == 0   ? 0.2f
                                : axis == 1 ? 0.3f
                                            : 0.5f,
                                1e-6f);
                }
            });
        }
        for (std::thread& thread : threads) thread.join();
    }
}

} // namespace
