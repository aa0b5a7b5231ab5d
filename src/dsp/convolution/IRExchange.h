#pragma once

#include <atomic>

namespace qeva {

/// Passes impulse responses from a thread that sets them to the one that plays them. Neither ever
/// waits, as there is room for three: one plays, one fades in, and the spare one is written.
template <typename IR>
class IRExchange {
public:
    // The writer's side.

    struct Update {
        IR& ir;
        bool wasWaiting; ///< it holds a response that was never played
    };
    /// Room for the next response. One that still waits to be taken up is taken back for that.
    Update beginUpdate() {
        const int spare = spare_.fetch_and(~waiting);
        return {versions_[spare & ~waiting], bool(spare & waiting)};
    }
    void endUpdate() { spare_ |= waiting; }

    // The player's side.

    /// Makes the response that waits the incoming one. False if there is none, or while another one
    /// is coming in.
    bool takeUpdate() {
        if (isChanging()) return false;
        const int next = after(incomingVersion_);
        int expected = next | waiting;
        if (!spare_.compare_exchange_strong(expected, after(next))) return false;
        incomingVersion_ = next;
        return true;
    }
    void finishChange() { playingVersion_ = incomingVersion_; }

    bool isChanging() const { return playingVersion_ != incomingVersion_; }
    const IR& playing() const { return versions_[playingVersion_]; }
    const IR& incoming() const { return versions_[incomingVersion_]; }

private:
    static constexpr int waiting = 4;
    static int after(int version) { return (version + 1) % 3; }

    IR versions_[3];
    int playingVersion_ = 0;
    int incomingVersion_ = 0; ///< the one that was taken up last
    /// The version after that, with the bit `waiting` while it holds a response for the player.
    /// Whichever side clears the bit has it.
    std::atomic<int> spare_ = 1;
};

} // namespace qeva
