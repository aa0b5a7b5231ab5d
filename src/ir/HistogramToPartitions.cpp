/*
 * Rewrites a pair's coarse energy histogram as finely sampled partitions, summing the harmonics
 * over the bands on the way. Each bin fills a fixed number of partitions with one constant sample.
 */
#include "ir/HistogramToPartitions.h"

#include <algorithm>

#include "dsp/BandsAndOrder.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

namespace {

/// A share of a sample, with one set of harmonics for all its bands.
template <size_t B, size_t L>
FatIRSample<B, L, false> sumOverBands(const FatIRSample<B, L, true>& sample, float share) {
    FatIRSample<B, L, false> result;
    result.energy = sample.energy * share;
    for (size_t k = 0; k < sample.channelCount; ++k)
        result.harmonics[k] = sum(sample.harmonics[k]) * share;
    return result;
}

template <size_t B, size_t L>
void spread(const BinnedIR& histogram, PartitionedFatIR& ir) {
    using Sample = FatIRSample<B, L, false>;
    // At 100 bins and 48000 samples a second, each sample gets 1/480 of its bin's energy, so 480
    // of them add up to the whole.
    const float share = histogram.binsPerSecond / ir.binsPerSecond;
    uint32_t partition = 0;
    for (uint32_t bin = 0; bin < histogram.binCount; ++bin) {
        const Sample sample = sumOverBands(FatIRSample<B, L, true>::at(histogram.bins, bin), share);
        for (size_t i = 0; i < tuning::partitionsPerBin; ++i)
            std::fill_n(&Sample::at(ir.binsToOverwrite(partition++), 0), ir.binsPerPartition,
                        sample);
    }
    // `partition` is now the number written, so the length covers just these; an empty histogram
    // gives 0.
    ir.shortenTo(partition);
    ir.length = partition * ir.binsPerPartition;
}

} // namespace

// Histogram and partitions must both have the format's band count and order, since `spread` reads
// and writes their memory as samples of that type.
void copyBinnedIRToPartitionedIR(PropagationPair& pair) {
    dispatchBandsAndOrder(pair.format.bandCount, pair.format.shOrder, [&]<size_t B, size_t L>() {
        spread<B, L>(pair.binnedIR, pair.partitionedIR);
    });
}

} // namespace qeva
