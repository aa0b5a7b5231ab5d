#pragma once

#include <cstdint>

#include "platform/Atomic.h"
#include "qevAudio.h"

namespace qeva {

/// What an application may change at any time, also while updates run. Each scene's update works
/// with a copy that it takes at its start.
struct UpdateSettings {
    /// Whether any of these flags is set.
    bool has(uint32_t anyOf) const { return flags & anyOf; }
    /// For what has to move on with each update, also when the application gives those no time.
    float stepOrInterval(float seconds) const {
        return seconds > 0 ? seconds : float(updateInterval);
    }

    Atomic<float> qualityScale = 1.0f; ///< of every number of rays
    Atomic<uint64_t> directRayCount = 500;
    Atomic<uint64_t> listenerRayCount = 500;
    Atomic<uint64_t> listenerMaxPathSegments = 200;
    Atomic<uint64_t> sourceRayCount = 100;
    Atomic<uint64_t> sourceMaxPathSegments = 10;

    Atomic<uint64_t> threadCount = 1;
    Atomic<float> timeBudgetFraction = 1.0f;
    Atomic<float> syncTimeBudget = 0.0005f; ///< seconds
    Atomic<float> updateInterval = 0.05f;   ///< seconds

    Atomic<float> gainScale = 1.0f; ///< rendering reads the live one
    Atomic<uint32_t> flags = 0;     ///< qevAudioContextFlag_*
};

} // namespace qeva
