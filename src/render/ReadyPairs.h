#pragma once

#include <algorithm>

#include "platform/ArrayList.h"
#include "platform/Shared.h"
#include "scene/Tuning.h"

namespace qeva {

struct RenderPair;

/// A listener's render pairs that wait for sources to start. Most of what a pair costs is the first
/// touch of its memory, so background halves make some ahead for updates on the audio thread. The
/// render lock guards them.
class ReadyPairs {
public:
    using List = ArrayList<Shared<RenderPair>>;

    /// Those beyond the limit go to `removed`.
    void setLimit(uint32_t limit, List& removed) {
        limit_ = std::min(limit, tuning::maxReadyPairs);
        wanted_ = std::clamp(wanted_, std::min(limit_, tuning::minReadyPairs), limit_);
        while (pairs_.size() > wanted_) removed.addNew(pairs_.removeLast());
    }

    /// Null if there is none. One more is kept from then on.
    Shared<RenderPair> take() {
        if (!pairs_.isEmpty()) return pairs_.removeLast();
        wanted_ = std::min(wanted_ + 1, limit_);
        return nullptr;
    }

    bool areMissing() const { return pairs_.size() < wanted_; }
    void add(Shared<RenderPair> pair) { pairs_.addNew(std::move(pair)); }

private:
    List pairs_;
    uint32_t wanted_ = 0;
    uint32_t limit_ = 0;
};

} // namespace qeva
