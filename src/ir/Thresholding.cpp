#include "ir/Thresholding.h"

#include <algorithm>
#include <numeric>

#include "ir/AudibleEnergy.h"
#include "ir/EarlyReflectionChoice.h"
#include "scene/PropagationScene.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

namespace {

constexpr uint32_t binsPerPartition = PartitionedFatIR::binsPerPartition;

/// Samples for which the band filters and the HRTF ring after a reflection.
constexpr uint32_t filterTailLength = 512;

/// The number of bins up to and including the last audible one.
uint32_t audibleLength(const float* bins, uint32_t count, size_t sampleFloats,
                       const AudibleEnergy& limit) {
    while (count > 0 && !limit.isExceededBy(bins + (count - 1) * sampleFloats)) --count;
    return count;
}

void trim(PartitionedFatIR& ir, const AudibleEnergy& limit) {
    uint32_t kept = ir.partitions.size();
    ir.length = 0;
    for (; kept > 0; --kept) {
        const float* bins = ir.partitions[kept - 1].bins;
        if (!bins) continue;
        if (const uint32_t heard = audibleLength(bins, binsPerPartition, ir.sampleFloats, limit)) {
            ir.length = (kept - 1) * binsPerPartition + heard;
            break;
        }
    }
    ir.shortenTo(kept);
}

/// Early reflections are in no bin, yet the impulse response must be long enough for them: outdoors
/// an echo may be all there is. Its length is also how far rays are followed, and those of a
/// reflection may arrive later than it is played.
void coverAudibleReflections(PartitionedFatIR& ir, const EarlyIR& early,
                             const AudibleEnergy& limit) {
    float latest = -1.0f;
    for (const auto [entry, playedDelay] : early.sortEntries)
        if (limit.isReachedBy(early.sample(*entry)))
            latest = std::max({latest, playedDelay, early.total(*entry).meanDelay});
    if (latest < 0.0f) return;
    ir.length = std::max(ir.length, uint32_t(latest * ir.binsPerSecond) + filterTailLength);
    ir.extendTo((ir.length + binsPerPartition - 1) / binsPerPartition);
}

/// Both return the seconds of sound that are left.
float thresholdPartitioned(PropagationPair& pair, const AudibleEnergy& limit, bool trims) {
    PartitionedFatIR& ir = pair.partitionedIR;
    sortEarlyIRByDelay(pair.earlyIR);
    if (trims) trim(ir, limit);
    coverAudibleReflections(ir, pair.earlyIR, limit);
    return float(ir.length) / ir.binsPerSecond;
}

float thresholdBinned(PropagationPair& pair, const AudibleEnergy& limit, bool trims) {
    BinnedIR& ir = pair.binnedIR;
    const float latestReflection = thresholdEarlyIR(pair.earlyIR, limit);
    if (trims) ir.binCount = audibleLength(ir.bins, ir.binCount, ir.sampleFloats, limit);
    return std::max(float(ir.binCount) / ir.binsPerSecond, latestReflection);
}

float reflectedEnergy(const PropagationPair& pair) {
    const BinnedIR& binned = pair.binnedIR;
    float energy = 0.0f;
    for (uint32_t i = 0; i < binned.binCount; ++i) {
        const float* bands = binned.bins + i * binned.sampleFloats;
        energy = std::accumulate(bands, bands + pair.format.bandCount, energy);
    }
    for (const auto [key, entry] : pair.earlyIR.entries) energy += pair.earlyIR.total(entry).energy;
    return energy;
}

} // namespace

void thresholdIRs(const PropagationScene& scene) {
    const bool trims =
        scene.settings.has(qevAudioContextFlag_AdaptiveIRLength | qevAudioContextFlag_ThresholdIRs);
    for (const PropagationListener& listener : scene.listeners) {
        for (const uint32_t i : listener.pairIndices()) {
            const AudibleEnergy limit(listener.threshold, scene.bandCount(),
                                      scene.clusters[i].soundPower);
            thresholdIR(*scene.pairs[i], limit, trims);
        }
    }
}

void thresholdIR(PropagationPair& pair, const AudibleEnergy& limit, bool trims) {
    const float seconds = pair.mode == PropagationPair::Mode::partitioned
                              ? thresholdPartitioned(pair, limit, trims)
                              : thresholdBinned(pair, limit, trims);
    // The records begin with the direct sound, but the tracers measure a path from its source.
    pair.targetIRLength = trims ? pair.baseDelay() + seconds : 0.0f;
    pair.reflectedEnergy = reflectedEnergy(pair);
}

} // namespace qeva
