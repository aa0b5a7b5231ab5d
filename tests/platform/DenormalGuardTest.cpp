/*
 * Checks that nested guards flush denormals until the outer one ends, and leave the rounding mode
 * alone.
 */
#include "platform/DenormalGuard.h"

#include <gtest/gtest.h>

namespace {

bool flushes() {
    // The product, 2e-39, lies below the smallest normal float, about 1.2e-38. Volatile keeps the
    // compiler from working it out in advance.
    volatile float small = 2e-38f, tenth = 0.1f;
    return small * tenth == 0.0f;
}

TEST(DenormalGuard, EndsWithTheModeInWhichItBegan) {
    EXPECT_FALSE(flushes());
    {
        qeva::DenormalGuard outer;
        { qeva::DenormalGuard inner; }
        EXPECT_TRUE(flushes());
        _MM_SET_ROUNDING_MODE(_MM_ROUND_DOWN);
    }
    EXPECT_FALSE(flushes());
    EXPECT_EQ(_MM_GET_ROUNDING_MODE(), unsigned(_MM_ROUND_DOWN)) << "other modes are not its own";
    _MM_SET_ROUNDING_MODE(_MM_ROUND_NEAREST);
}

} // namespace
