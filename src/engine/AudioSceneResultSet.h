#pragma once

#include <atomic>

#include "ir/SceneResult.h"

namespace qeva {

/// Carries results from a scene's updates to the application: an update writes one half while the
/// application reads the other.
class AudioSceneResultSet {
public:
    /// Both hold good until the halves change places.
    SceneResult& written() { return halves_[state_ & 1]; }
    const SceneResult& readable() const { return halves_[~state_ & 1]; }

    void setFlags(uint32_t flags);

    /// While locked, the readable half stays as it is.
    void lock() { state_ += oneLock; }
    /// False when it wasn't locked.
    bool unlock();
    /// Hands the written half to the readers, unless they have locked theirs.
    void publish();

private:
    static constexpr uint32_t oneLock = 2;

    SceneResult halves_[2];
    /// Bit 0 is the written half, the rest counts the locks: in one word, so that the halves can't
    /// change places under a reader who has just taken a lock.
    std::atomic<uint32_t> state_ = 0;
};

} // namespace qeva
