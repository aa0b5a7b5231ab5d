#include "scene/pairs/ConvolutionBudget.h"

#include <gtest/gtest.h>

namespace qeva {
namespace {

TEST(ConvolutionBudget, FallsAtOnceAndRisesLate) {
    // A digit for each second: how many pairs the quality allows, and how many the budget does.
    const struct {
        std::string affordable, budget;
        bool isAdaptive = true;
        float timeStep = 1;
    } cases[] = {
        {"2121212121", "2111111111"},
        {"1525555", "1112225"},                         // the least of three seconds counts
        {"011101111111", "000100000011"},               // a rise that fails doubles the wait,
        {"0111011111111110111", "0001000000111110001"}, // one that lasts restores it
        {"2151", "2151", false},
        {"15555", "11155", true, 0}, // a step of no time counts as the update interval
    };
    for (const auto& each : cases) {
        UpdateSettings settings;
        settings.flags = qevAudioContextFlag_PartitionedIR |
                         qevAudioContextFlag_LimitPartitionedIR |
                         (each.isAdaptive ? qevAudioContextFlag_AdaptiveQuality : 0);
        settings.updateInterval = 1;
        ConvolutionBudget budget;
        std::string counts;
        for (const char digit : each.affordable)
            counts += std::to_string(
                budget.update(settings, (float(digit - '0') + 0.5f) / 5, each.timeStep));
        EXPECT_EQ(counts, each.budget) << each.affordable;
    }
}

} // namespace
} // namespace qeva
