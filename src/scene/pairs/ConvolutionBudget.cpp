/*
 * Turns a quality into a number of pairs, which under an adaptive quality falls at once and rises
 * after a wait.
 */
#include "scene/pairs/ConvolutionBudget.h"

#include <algorithm>

namespace qeva {

uint32_t ConvolutionBudget::update(const UpdateSettings& settings, float quality, float dt) {
    // Rounded down: a quality of 0.5 gives 2 pairs, and one below 0.2 none.
    const auto affordable = uint32_t(float(tuning::convolvedPairsAtFullQuality) * quality);
    if (settings.has(qevAudioContextFlag_AdaptiveQuality))
        follow(affordable, settings.stepOrInterval(dt));
    else
        count_ = affordable;

    if (!settings.has(qevAudioContextFlag_PartitionedIR)) return 0;
    return settings.has(qevAudioContextFlag_LimitPartitionedIR) ? count_ : UINT32_MAX;
}

void ConvolutionBudget::follow(uint32_t affordable, float dt) {
    secondsSinceRise_ += dt;
    if (affordable < count_) {
        // A fall within 3 s of a rise doubles the wait, from 3 up to 48 s; a later one sets it
        // back to 3 s.
        const bool riseHasFailed = secondsSinceRise_ < tuning::minPromotionDelay;
        delay_ = riseHasFailed ? std::min(2.0f * delay_, tuning::maxPromotionDelay)
                               : tuning::minPromotionDelay;
    }
    if (affordable <= count_) {
        count_ = affordable;
        secondsWithRoom_ = 0.0f;
        return;
    }

    // The least allowed during the wait: 5, then 4, then 6 raises the count to 4.
    nextCount_ = secondsWithRoom_ > 0.0f ? std::min(nextCount_, affordable) : affordable;
    secondsWithRoom_ += dt;
    if (secondsWithRoom_ < delay_) return;
    count_ = nextCount_;
    secondsWithRoom_ = secondsSinceRise_ = 0.0f;
}

} // namespace qeva
