#pragma once

#include "platform/ArrayList.h"
#include "scene/pairs/DirectIR.h"

namespace qeva {

/// The direct sound of one source, as it was last traced with each listener.
class OwnDirectIRs {
public:
    /// Allocates only for a new listener.
    void store(uint32_t listenerId, const DirectIR& record) {
        const uint32_t place = placeOf(listenerId);
        if (place == entries_.size()) entries_.addNew()->listenerId = listenerId;
        entries_[place].record = record;
    }

    /// Null when the two have never been traced together.
    const DirectIR* find(uint32_t listenerId) const {
        const uint32_t place = placeOf(listenerId);
        return place < entries_.size() ? &entries_[place].record : nullptr;
    }

    void remove(uint32_t listenerId) {
        const uint32_t place = placeOf(listenerId);
        if (place < entries_.size()) entries_.removeAt(place);
    }

private:
    struct Entry {
        uint32_t listenerId = 0;
        DirectIR record;
    };

    uint32_t placeOf(uint32_t listenerId) const {
        return uint32_t(std::ranges::find(entries_, listenerId, &Entry::listenerId) -
                        entries_.begin());
    }

    ArrayList<Entry, uint32_t, AlignedAllocator<16>> entries_;
};

} // namespace qeva
