#pragma once

#include <optional>

#include "platform/HashMap.h"
#include "scene/pairs/FatIRSample.h"

namespace qeva {

/// A pair's early reflections. All the paths that take the same surfaces have one key and add up in
/// one entry, from update to update, so that a reflection can be played as a single echo.
struct EarlyIR {
    struct Entry {
        uint32_t sampleIndex;
        uint32_t pathKey;
        /// The pair's `updateCount` when a path last arrived.
        uint32_t lastUpdate;
        /// Of energy in all bands × seconds after the base delay: divided by the energy it gives
        /// the mean delay.
        float delaySum;
        /// Where it has been played, in seconds after the base delay, once that is settled.
        std::optional<float> lastDelay;
        bool isPlayed = false; ///< as a path, since the last update
    };
    using Entries = HashMap<uint32_t, Entry, uint32_t, uint32_t>;

    struct SortEntry {
        Entry* entry; ///< valid until entries come or go
        float key;
    };

    /// A reflection over all its bands and paths.
    struct Total {
        float energy;
        float meanDelay; ///< seconds after the base delay; 0 below `silentEnergy`
    };

    explicit EarlyIR(const FatIRFormat& format)
        : bandCount(format.bandCount),
          sampleFloats(fatIRSampleFloats(format.bandCount, format.shOrder, true)) {}

    /// The key isn't 0, and the energy has its smoothing weight already.
    template <size_t B, size_t L>
    void add(uint32_t pathKey, float delaySeconds, math::SIMDArray<float, B> energy,
             const DirectionHarmonics<L>& direction, uint32_t updateCount) {
        Entry* entry = entries.find(pathKey, pathKey);
        if (!entry) entry = &addSilentEntry(pathKey);
        entry->lastUpdate = updateCount;
        entry->delaySum += sum(energy) * delaySeconds;
        FatIRSample<B, L, true>::at(sample(*entry), 0).add(energy, direction);
    }

    /// The floats of an entry's sample, which has harmonics for each band.
    float* sample(const Entry& entry) {
        return reinterpret_cast<float*>(samples_.data()) + size_t(entry.sampleIndex) * sampleFloats;
    }
    const float* sample(const Entry& entry) const {
        return const_cast<EarlyIR*>(this)->sample(entry);
    }

    Total total(const Entry& entry) const;
    /// Where to play it, in seconds after the base delay. Each update's rays find the mean delay
    /// anew, and a steady tone would waver: its sum with the direct sound turns with every change.
    /// So a reflection stays where it was while that is true to a tenth, or at rest to 3 ms, and
    /// then moves no farther than it must.
    float playedDelay(const Entry& entry) const;

    /// In a walk over `entries`, which then goes on as ever.
    void remove(const Entries::IteratorOf<Entries>& entry);

    /// Empties the record. It keeps its memory and its allowance.
    void reset();

    /// By path key, which is its own hash.
    Entries entries;

    /// The entries in the order in which they are rendered.
    ArrayList<SortEntry, uint32_t> sortEntries;
    /// So many of the first are played as paths.
    uint32_t selectedCount = 0;
    /// The pair's allowance: its share of the reflections that a scene plays as paths.
    uint32_t maxSelectedCount = 2;

    /// Of its energy, what is left from before the source and the listener came to rest. While that
    /// is much, the delays lag behind.
    float motionShare = 1.0f;

    const uint32_t bandCount;
    const uint32_t sampleFloats;

private:
    Entry& addSilentEntry(uint32_t pathKey);

    ArrayList<math::Vector4, uint32_t, AlignedAllocator<16>> samples_;
    ArrayList<uint32_t, uint32_t> freeSamples_;
};

} // namespace qeva
