#pragma once

#include "dsp/FrequencyBands.h"
#include "platform/Atomic.h"
#include "qevAudio.h"

namespace qeva {

/// What an application may change at any time, also while updates run. Each scene's update works
/// with a copy that it takes at its start.
struct UpdateSettings {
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

/// Everything that a context can be tuned by.
class InternalSettings {
public:
    static constexpr qevAudioContextConfiguration defaults{0x49FF, 44100, 4, {}, 3, 1};

    explicit InternalSettings(const qevAudioContextConfiguration& configuration);

    /// Both are false for an unknown property, and setting also for a fixed one or for a value that
    /// isn't a number. Values beyond a limit become the limit.
    bool getProperty(qevAudioContextProperty property, float& value) const;
    bool setProperty(qevAudioContextProperty property, float value);

    /// By the live flags.
    bool isTransmissionOn() const { return live.flags & qevAudioContextFlag_Transmission; }

    const FrequencyBands bands;
    const size_t directSHOrder;
    const size_t reverbSHOrder;
    /// What heads and layouts are kept in, so that they serve both.
    const size_t maxSHOrder;
    Atomic<float> sampleRate; ///< Hz

    UpdateSettings live;
};

} // namespace qeva
