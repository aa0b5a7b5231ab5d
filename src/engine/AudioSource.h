#pragma once

#include <atomic>
#include <cfloat>

#include "engine/AudioTransducer.h"
#include "engine/HRTFCache.h"
#include "engine/OwnDirectIRs.h"
#include "scene/Directivity.h"

namespace qeva {

/// What the application sets of a source.
struct AudioSource : AudioTransducer {
    static constexpr qevAudioSourceConfiguration defaults{495, 0, qevAudioChannelLayout_Mono, 0, 1};

    using AudioTransducer::AudioTransducer;

    float soundPower = 3.1622778e-6f; ///< W; 65 dB
    /// Sound begins to fade at the first distance and is gone at the second; scene units.
    float rangeMin = 0.0f;
    float rangeMax = FLT_MAX;
    /// In metres. When it lies less deep than this in the ground, it is heard as if it lay on it.
    float maxBurialDepth = 0.0f;
    uint32_t attenuationMode = qevAudioSourceAttenuation_Natural;
    qevAudioAttenuationCurve attenuationCurve = nullptr;

    /// That a reflected path is joined to this source.
    float indirectProbability = 1.0f;
};

/// A source with what the engine keeps of it.
struct GeometricAudioSource : AudioSource {
    GeometricAudioSource(AudioContext& context, const qevAudioSourceConfiguration* configuration,
                         uint32_t id)
        : AudioSource(context, configuration ? *configuration : defaults), id(id) {}

    /// Never given to another source of the context: whatever remembers sources goes by this.
    uint32_t id;
    uint32_t poolIndex = 0;
    uint32_t renderState = ~uint32_t(0); ///< its index in the `Renderer`
    /// Blocks of input that weren't silent. The audio thread counts them, and several scenes may
    /// look.
    mutable std::atomic<uint32_t> soundCount = 0;

    HRTFCache<InternalDTF>::Slot directivitySlot;
    OwnDirectIRs directIRs;
};

} // namespace qeva
