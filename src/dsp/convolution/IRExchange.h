#pragma once

#include "platform/Atomic.h"

namespace qeva {

/// Passes impulse responses from a thread that sets them to the one that plays them. Neither ever
/// waits, as there is room for three: one plays, one fades in, one is written.
template <typename IR>
class IRExchange {
public:
    // The writer's side.

    /// Room for the next response, or null while the last one waits to be taken up.
    IR* beginUpdate() { return pendingUpdates_ != 0 ? nullptr : &versions_[writeVersion_]; }
    void endUpdate() { ++pendingUpdates_; }

    // The player's side.

    /// Makes the next response the incoming one. False if there is none, or while another one is
    /// coming in.
    bool takeUpdate() {
        if (isChanging() || pendingUpdates_ == 0) return false;
        writeVersion_ = (writeVersion_ + 1) % 3;
        --pendingUpdates_; // the writer may read its version from here on
        return true;
    }
    void finishChange() { playingVersion_ = incomingVersion(); }

    bool isChanging() const { return playingVersion_ != incomingVersion(); }
    const IR& playing() const { return versions_[playingVersion_]; }
    const IR& incoming() const { return versions_[incomingVersion()]; }

private:
    /// The one that was taken up last.
    int incomingVersion() const { return (writeVersion_ + 2) % 3; }

    IR versions_[3];
    int playingVersion_ = 0;
    int writeVersion_ = 1;
    Atomic<int> pendingUpdates_ = 0;
};

} // namespace qeva
