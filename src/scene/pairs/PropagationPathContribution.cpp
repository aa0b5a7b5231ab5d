/*
 * Adds traced paths to the records of their pairs in one pass, through a loop instantiated for the
 * band count and order of the first pair. A path with a key goes to the early reflections and
 * merely lengthens the histogram. One without goes into the histogram, and for a partitioned pair
 * into the partitions as well.
 */
#include "scene/pairs/PropagationPathContribution.h"

#include <span>

#include "dsp/BandsAndOrder.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

namespace {

/// The bins that a path will be added to are seldom in the processor's cache: there are megabytes
/// of them, and the rays in between have needed it for the geometry.
template <size_t B, size_t L>
void prefetchBins(const PropagationPathContribution<B>& path, const PropagationPair& pair) {
    const float delay = std::max(0.0f, path.delay - pair.baseDelay());
    const auto binAt = [&](float binsPerSecond) {
        // An infinite delay gets here, as finiteness is tested later. This instruction turns it
        // into 2147483648, which the range tests below reject, where a plain cast would be
        // undefined.
        return uint32_t(_mm_cvtt_ss2si(_mm_set_ss(delay * binsPerSecond)));
    };
    const BinnedIR& histogram = pair.binnedIR;
    if (const uint32_t bin = binAt(histogram.binsPerSecond); bin < histogram.binCount) {
        const auto* sample = &FatIRSample<B, L, true>::at(histogram.bins, bin);
        __builtin_prefetch(sample);
        // The sample's last byte, in case it reaches into another cache line.
        __builtin_prefetch(reinterpret_cast<const char*>(sample + 1) - 1);
    }
    const PartitionedFatIR& fine = pair.partitionedIR;
    const uint32_t bin = binAt(fine.binsPerSecond), index = bin / fine.binsPerPartition;
    if (index < fine.partitions.size() && fine.partitions[index].bins)
        __builtin_prefetch(&FatIRSample<B, L, false>::at(fine.partitions[index].bins,
                                                         bin % fine.binsPerPartition));
}

template <size_t B, size_t L>
[[gnu::flatten]] void accumulate(std::span<const PropagationPathContribution<B>> contributions,
                                 PropagationPair* const* pairs) {
    constexpr size_t lookAhead = 24;
    for (size_t i = 0; i < contributions.size(); ++i) {
        // With 100 paths, the first step fetches for path 24 and step 75 for path 99; the last 24
        // steps fetch nothing. `pairIndex` must be valid even for a path that is later skipped,
        // since it is used here first.
        if (i + lookAhead < contributions.size()) {
            const PropagationPathContribution<B>& later = contributions[i + lookAhead];
            prefetchBins<B, L>(later, *pairs[later.pairIndex]);
        }
        const PropagationPathContribution<B>& path = contributions[i];
        if (!std::isfinite(path.delay)) continue;
        PropagationPair& pair = *pairs[path.pairIndex];
        // With a base delay of 0.02 s, a path of 0.05 s lands at 0.03 s, and one of 0.01 s at 0
        // instead of before the first bin.
        const float delay = std::max(0.0f, path.delay - pair.baseDelay());
        const DirectionHarmonics<L> direction(path.direction);

        if (path.pathKey != 0) {
            // The histogram is as long as the whole response, early reflections included.
            pair.binnedIR.cover(delay);
            // The energy is weighted here, whereas `PartitionedFatIR::add` gets it raw and applies
            // its partition's own weight.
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

void outputPathContributions(const OpaqueBuffer<>& contributions, PropagationPair* const* pairs) {
    // Needed before `pairs[0]` is read, as a scene without pairs has no first one.
    if (contributions.isEmpty()) return;
    const FatIRFormat& format = pairs[0]->format;
    dispatchBandsAndOrder(format.bandCount, format.shOrder, [&]<size_t B, size_t L>() {
        accumulate<B, L>(
            {contributions.records<PropagationPathContribution<B>>(), contributions.count()},
            pairs);
    });
}

} // namespace qeva
