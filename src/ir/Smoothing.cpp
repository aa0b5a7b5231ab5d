#include "ir/Smoothing.h"

#include <algorithm>

#include "scene/PropagationScene.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

namespace {

using math::Vector4;

/// For so many updates a reflection outlives its last path.
constexpr uint32_t maxReflectionAge = 2;
/// Before that a pair's few rays can miss a reflection's delay by more than it may be off for good.
constexpr uint32_t updatesUntilSettled = 20;

/// The values are aligned, and come in whole groups of four.
void fade(float* values, size_t count, float weight) {
    if (weight == 1.0f) {
        std::fill_n(values, count, 0.0f);
        return;
    }
    const Vector4 factor = 1.0f - weight;
#pragma GCC unroll 4
    for (size_t i = 0; i < count; i += 4) (Vector4::load(values + i) * factor).store(values + i);
}

void fadeEarlyIR(EarlyIR& early, float weight, uint32_t updateCount) {
    if (weight == 1.0f) {
        early.reset();
        return;
    }
    for (auto place = early.entries.begin(); place != early.entries.end(); ++place) {
        EarlyIR::Entry& entry = place.value();
        if (updateCount - entry.lastUpdate > maxReflectionAge) {
            early.remove(place);
        } else {
            if (updateCount > updatesUntilSettled) entry.lastDelay = early.playedDelay(entry);
            fade(early.sample(entry), early.sampleFloats, weight);
            entry.delaySum *= 1.0f - weight;
        }
    }
}

} // namespace

void prepareIRs(const PropagationScene& scene) {
    for (PropagationPair* pair : scene.pairs) prepareIR(*pair);
}

void prepareIR(PropagationPair& pair) {
    for (FatIRPartition& partition : pair.partitionedIR.partitions)
        if (partition.bins)
            fade(partition.bins, pair.partitionedIR.partitionFloats(), partition.weight);

    BinnedIR& histogram = pair.binnedIR;
    fade(histogram.bins, size_t(histogram.binCount) * histogram.sampleFloats, histogram.weight);
    fadeEarlyIR(pair.earlyIR, histogram.weight, pair.updateCount);
}

} // namespace qeva
