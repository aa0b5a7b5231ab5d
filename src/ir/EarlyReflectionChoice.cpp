#include "ir/EarlyReflectionChoice.h"

#include <algorithm>
#include <functional>

#include "ir/AudibleEnergy.h"
#include "scene/pairs/EarlyIR.h"

namespace qeva {

using SortEntry = EarlyIR::SortEntry;

void sortEarlyIRByDelay(EarlyIR& early) {
    auto& list = early.sortEntries;
    list.clear();
    for (auto [key, entry] : early.entries)
        list.addNew(SortEntry{&entry, early.playedDelay(entry)});
    std::ranges::sort(list, std::less(), &SortEntry::key);
    early.selectedCount = 0;
}

float thresholdEarlyIR(EarlyIR& early, const AudibleEnergy& limit) {
    auto& list = early.sortEntries;
    list.clear();
    for (auto [key, entry] : early.entries)
        if (limit.isReachedBy(early.sample(entry)))
            list.addNew(SortEntry{&entry, early.total(entry).energy});

    early.selectedCount = std::min(list.size(), early.maxSelectedCount);
    std::ranges::partial_sort(list, list.begin() + early.selectedCount, std::greater(),
                              &SortEntry::key);

    float latest = 0.0f;
    for (uint32_t i = 0; i < early.selectedCount; ++i)
        latest = std::max(latest, early.total(*list[i].entry).meanDelay);
    return latest;
}

} // namespace qeva
