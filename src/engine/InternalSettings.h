#pragma once

#include "dsp/FrequencyBands.h"
#include "scene/UpdateSettings.h"

namespace qeva {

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
    /// The larger of the two: HRTFs and layouts have it, so that they serve both.
    const size_t maxSHOrder;
    Atomic<float> sampleRate; ///< Hz

    UpdateSettings live;
};

} // namespace qeva
