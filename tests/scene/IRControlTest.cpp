/*
 * Checks two functions that steer how impulse responses change from update to update: the weight
 * of a new result against the older ones, and the length to compute next. Both fall back to a
 * fixed value unless their flag is set.
 */
#include "scene/IRControl.h"

#include <gtest/gtest.h>

namespace {

using namespace qeva;

TEST(IRControl, SmoothsByARunningMeanAndThenOverTheResponseTime) {
    UpdateSettings settings;
    EXPECT_EQ(smoothingWeight(settings, 0.05f, 99), 1) << "switched off";

    settings.flags = qevAudioContextFlag_IRCacheResponseTime;
    const struct {
        float dt;
        // After 3 updates the new result counts for 1 ÷ (3 + 1). The weight doesn't fall below the
        // one for the response time, and adding 1 to the largest count must not wrap round to 0.
        uint32_t updates;
        float weight;
    } cases[] = {
        {0.05f, 0, 1},
        {0.05f, 3, 0.25f},
        {0.05f, 99, 0.14230f}, // 1 − 0.0001^(1/60)
        {0.05f, UINT32_MAX, 0.14230f},
        {0, 99, 0.14230f}, // no time counts as one interval
        {1.5f, 99, 0.99f},
        {3.5f, 99, 1},
    };
    for (const auto& [dt, updates, weight] : cases)
        EXPECT_NEAR(smoothingWeight(settings, dt, updates), weight, 1e-5f) << dt << ", " << updates;
}

TEST(IRControl, KeepsTheLengthOneStepAheadOfWhatIsAudible) {
    UpdateSettings settings;
    EXPECT_EQ(nextIRLength(settings, 0.05f, 2, 0.5f), 10) << "switched off";

    settings.flags = qevAudioContextFlag_AdaptiveIRLength;
    const struct {
        // A length that falls or stays ends 0.05 above its target: 0.5 gives 0.55. A growing one
        // goes straight to the target. The result is at least 0.1 and at most 10.
        float length, target, next;
    } cases[] = {{2, 0.5f, 0.55f}, {0.5f, 2, 2}, {1, 1, 1.05f}, {0, 0, 0.1f}, {9.99f, 10, 10}};
    for (const auto& [length, target, next] : cases)
        for (const float dt : {0.05f, 0.0f}) // no time counts as one interval
            EXPECT_FLOAT_EQ(nextIRLength(settings, dt, length, target), next) << length;
}

} // namespace
