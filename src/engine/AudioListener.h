#pragma once

#include "dsp/AudioSpectrum.h"
#include "engine/AudioTransducer.h"
#include "engine/HRTFCache.h"
#include "scene/Directivity.h"
#include "scene/InternalHRTF.h"

namespace qeva {

/// What the application sets of a listener.
struct AudioListener : AudioTransducer {
    static constexpr qevAudioListenerConfiguration defaults{63, 0, qevAudioChannelLayout_Binaural,
                                                            0, 2};
    static constexpr float defaultLevel = 40.0f;

    AudioListener(AudioContext& context, const qevAudioListenerConfiguration& configuration,
                  AudioSpectrum hearingThreshold);

    float outputGain() const { return std::pow(10.0f, level / 20); }

    HRTF* hrtf = nullptr;       ///< null stands for the built-in HRTF
    float level = defaultLevel; ///< dB; what is heard gets 10^(level / 20) times as loud
    float rayFactor = 1.0f;     ///< scales the number of its rays
    bool isHeard = true;        ///< else sound is traced for it, but not rendered

    AudioSpectrum hearingThreshold; ///< dB SPL

    /// What people with healthy ears just hear in quiet.
    static AudioSpectrum getThresholdInQuiet();
};

/// A listener with what the engine keeps of it.
struct GeometricAudioListener : AudioListener {
    GeometricAudioListener(AudioContext& context,
                           const qevAudioListenerConfiguration* configuration,
                           AudioSpectrum hearingThreshold, uint32_t id)
        : AudioListener(context, configuration ? *configuration : defaults,
                        std::move(hearingThreshold)),
          id(id) {}

    /// Never given to another listener of the context: whatever remembers listeners goes by this.
    uint32_t id;
    uint32_t poolIndex = 0;
    uint32_t renderState = ~uint32_t(0); ///< its index in the `Renderer`

    HRTFCache<InternalHRTF>::Slot hrtfSlot;
    HRTFCache<InternalDTF>::Slot directivitySlot;
};

} // namespace qeva
