#include "scene/pairs/EarlyIR.h"

#include <algorithm>

namespace qeva {

EarlyIR::Entry& EarlyIR::addSilentEntry(uint32_t pathKey) {
    if (freeSamples_.isEmpty()) {
        const uint32_t groups = sampleFloats / 4;
        freeSamples_.addNew(samples_.size() / groups);
        for (uint32_t g = 0; g < groups; ++g) samples_.addNew();
    }
    Entry& entry =
        *entries.add(pathKey, pathKey, {freeSamples_.removeLast(), pathKey, 0, 0.0f, {}});
    std::fill_n(sample(entry), sampleFloats, 0.0f);
    return entry;
}

EarlyIR::Total EarlyIR::total(const Entry& entry) const {
    math::SIMDArray<float, 4> lanes;
    for (uint32_t b = 0; b < bandCount; b += 4)
        lanes.groups[0] += math::Vector4::load(sample(entry) + b);
    const float energy = sum(lanes);
    return {energy, energy >= silentEnergy ? entry.delaySum / energy : 0.0f};
}

float EarlyIR::playedDelay(const Entry& entry) const {
    const float mean = total(entry).meanDelay;
    // Near walls the mean of a few rays strays by 1 to 2 ms. But a delay that is so wrong colours
    // the sound, and would stay wrong after each step towards a wall.
    const bool isAtRest = motionShare < 0.05f;
    const float tolerance = std::clamp(isAtRest ? 0.003f : 0.0f, 0.1f * mean, 0.3f * mean);
    return std::clamp(entry.lastDelay.value_or(mean), mean - tolerance, mean + tolerance);
}

void EarlyIR::remove(const Entries::IteratorOf<Entries>& entry) {
    freeSamples_.addNew(entry.value().sampleIndex);
    entries.remove(entry);
}

void EarlyIR::reset() {
    entries.clear();
    samples_.clear();
    freeSamples_.clear();
    sortEntries.clear();
    selectedCount = 0;
}

} // namespace qeva
