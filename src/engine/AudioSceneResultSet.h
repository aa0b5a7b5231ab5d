#pragma once

#include <atomic>

#include "engine/IntensityIR.h"
#include "platform/Atomic.h"
#include "qevAudio.h"

namespace qeva {

/// What an update found out about a source and a listener.
struct TransducerPairResult {
    AudioListener* listener;
    AudioSource* source;
    IntensityIR intensityIR{};
};

/// What one update found out about its scene.
struct SceneResult {
    Atomic<uint32_t> flags; ///< what the application asks for; the same in both halves

    ArrayList<TransducerPairResult> pairs; ///< may be longer, to keep its memory
    uint64_t pairCount = 0;                ///< how many of them are this update's

    // Statistics
    uint64_t listenerCount = 0; ///< on the scene's list
    uint64_t activeListenerCount = 0;
    uint64_t sourceCount = 0;
    uint64_t activeSourceCount = 0;
    uint64_t objectCount = 0;
    uint64_t activeObjectCount = 0;
    float syncTime = 0;  ///< seconds of the update's first half
    float asyncTime = 0; ///< and of its second
    float renderLoad = 0;
    float spare = 0;

    FrequencyBands bands; ///< of the pairs
};
static_assert(sizeof(SceneResult) == 128 && offsetof(SceneResult, pairs) == 8 &&
              offsetof(SceneResult, pairCount) == 32 && offsetof(SceneResult, syncTime) == 88 &&
              offsetof(SceneResult, bands) == 104);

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
