#include "scene/pairs/PropagationPair.h"

#include <span>

#include "dsp/BandsAndOrder.h"
#include "scene/pairs/PropagationPathContribution.h"

namespace qeva {

namespace {

template <size_t B, size_t L>
[[gnu::flatten]] void accumulate(std::span<const PropagationPathContribution<B>> contributions,
                                 PropagationPair* const* pairs) {
    for (const PropagationPathContribution<B>& path : contributions) {
        if (!std::isfinite(path.delay)) continue;
        PropagationPair& pair = *pairs[path.pairIndex];
        const float delay = std::max(0.0f, path.delay - pair.baseDelay());
        const DirectionHarmonics<L> direction(path.direction);

        if (path.pathKey != 0) {
            // The histogram is as long as the whole response, early reflections included.
            pair.binnedIR.cover(delay);
            pair.earlyIR.add(path.pathKey, delay, path.energy * pair.binnedIR.weight, direction,
                             pair.updateCount);
            continue;
        }
        if (pair.mode == PropagationPair::Mode::partitioned)
            pair.partitionedIR.add(delay, path.energy, direction);
        pair.binnedIR.add(delay, path.energy, direction);
    }
}

} // namespace

void PropagationPair::setSmoothingWeight(float weight) {
    partitionedIR.setWeight(weight);
    binnedIR.weight = weight;
}

void PropagationPair::resetIndirectIR() {
    partitionedIR.reset();
    binnedIR.reset();
    earlyIR.reset();
}

void outputPathContributions(const OpaqueBuffer<>& contributions, PropagationPair* const* pairs) {
    if (contributions.isEmpty()) return;
    const FatIRFormat& format = pairs[0]->format;
    dispatchBandsAndOrder(format.bandCount, format.shOrder, [&]<size_t B, size_t L>() {
        accumulate<B, L>(
            {contributions.records<PropagationPathContribution<B>>(), contributions.count()},
            pairs);
    });
}

} // namespace qeva
