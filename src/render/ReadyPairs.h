#pragma once

#include "platform/ArrayList.h"
#include "render/RenderPair.h"

namespace qeva {

/// A listener's render pairs that wait for sources to start, or to be freed. Most of what a pair
/// costs is the first touch of its memory, and to free that takes as long. So both happen in the
/// background, for updates on the audio thread. The render lock guards all of it.
class ReadyPairs {
public:
    using List = ArrayList<Shared<RenderPair>>;

    ReadyPairs() { surplus_.resize(maxDiscarded); }

    /// How many there should be.
    void setCount(size_t count, float sampleRate) {
        wanted_ = count;
        const bool areUsable = std::exchange(sampleRate_, sampleRate) == sampleRate;
        while (pairs_.size() > (areUsable ? wanted_ : 0)) surplus_.addNew(pairs_.removeLast());
    }

    /// Null if there is none.
    Shared<RenderPair> take(float sampleRate) {
        if (pairs_.isEmpty() || sampleRate != sampleRate_) return nullptr;
        return pairs_.removeLast();
    }

    /// Takes pairs that have rung out off the caller's hands. It leaves them all while none are
    /// kept ready, since nobody may tend to them then, and some when the background can't keep up.
    void discard(List& removed) {
        if (wanted_ == 0) return;
        while (!removed.isEmpty() && surplus_.size() < maxDiscarded)
            surplus_.addNew(removed.removeLast());
    }

    // For the background.

    bool needWork() const { return areMissing() || !surplus_.isEmpty(); }
    /// One that is to be freed, outside the lock. Null if there is none.
    Shared<RenderPair> takeSurplus() {
        return surplus_.isEmpty() ? nullptr : surplus_.removeLast();
    }
    bool areMissing() const { return pairs_.size() < wanted_; }
    float sampleRate() const { return sampleRate_; }
    void add(Shared<RenderPair> pair) {
        const bool isUsable = areMissing() && pair->sampleRate == sampleRate_;
        (isUsable ? pairs_ : surplus_).addNew(std::move(pair));
    }

private:
    /// Each holds almost 1 MB.
    static constexpr size_t maxDiscarded = 32;

    List pairs_;
    List surplus_; ///< has room for so many, or the audio thread would allocate
    size_t wanted_ = 0;
    float sampleRate_ = 0.0f;
};

} // namespace qeva
