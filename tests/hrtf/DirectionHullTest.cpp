/*
 * Asks a hull of directions that all point towards +z: it finds corners on that side, none on the
 * other, and none at all once three directions are left.
 */
#include "hrtf/DirectionHull.h"

#include <gtest/gtest.h>

namespace {

using qeva::DirectionHull;

TEST(DirectionHull, FindsNothingWhereNothingWasMeasured) {
    qeva::ArrayList<DirectionHull::Direction> above;
    for (const DirectionHull::Direction& d :
         {DirectionHull::Direction{0, 0, 1}, {1, 0, 1}, {-1, 1, 1}, {-1, -1, 1}, {0, 0, 2}})
        above.addNew(d);
    DirectionHull hull;
    DirectionHull::Corners corners;
    EXPECT_TRUE(hull.find(above, {0.1f, 0.0f, 1.0f}, corners));
    EXPECT_FALSE(hull.find(above, {0.0f, 0.0f, -1.0f}, corners));

    // Discarded before the directions change, so that the next find() starts anew.
    hull.discard();
    while (above.size() > 3) above.removeLast();
    EXPECT_FALSE(hull.find(above, {0.1f, 0.0f, 1.0f}, corners));
}

} // namespace
