/*
 * Both functions refill the record's one list of sort entries, so each call replaces what the
 * other left. The list points to the record's own entries, whose `isPlayed` flags carry one
 * selection over to the next `thresholdEarlyIR`.
 */
#include "ir/EarlyReflectionChoice.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "ir/AudibleEnergy.h"
#include "scene/pairs/EarlyIR.h"

namespace qeva {

using SortEntry = EarlyIR::SortEntry;

/// What is played goes on until another reflection is so many times as strong. Among equals the
/// choice would change with each update's rays.
constexpr float lead = 2.0f;

void sortEarlyIRByDelay(EarlyIR& early) {
    auto& list = early.sortEntries;
    list.clear();
    for (auto [key, entry] : early.entries) {
        entry.isPlayed = false;
        list.addNew(SortEntry{&entry, early.playedDelay(entry)});
    }
    std::ranges::sort(list, std::less(), &SortEntry::key);
    early.selectedCount = 0;
}

float thresholdEarlyIR(EarlyIR& early, const AudibleEnergy& limit) {
    auto& list = early.sortEntries;
    list.clear();
    for (auto [key, entry] : early.entries) {
        // The flag is read and cleared in one step, even for an inaudible reflection, which
        // thereby loses its lead. A played one of energy 3 gets the key 6 and stays ahead of a new
        // one of 5.
        const float weight = std::exchange(entry.isPlayed, false) ? lead : 1.0f;
        if (limit.isReachedBy(early.sample(entry)))
            list.addNew(SortEntry{&entry, weight * early.total(entry).energy});
    }

    early.selectedCount = std::min(list.size(), early.maxSelectedCount);
    // Only the selected front is put in order; the audible rest follows in no particular order.
    std::ranges::partial_sort(list, list.begin() + early.selectedCount, std::greater(),
                              &SortEntry::key);

    float latest = 0.0f;
    for (uint32_t i = 0; i < early.selectedCount; ++i) {
        list[i].entry->isPlayed = true;
        latest = std::max(latest, early.total(*list[i].entry).meanDelay);
    }
    return latest;
}

} // namespace qeva
