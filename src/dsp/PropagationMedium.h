#pragma once

#include "dsp/AudioMedium.h"
#include "dsp/BandValues.h"
#include "platform/OpaqueObject.h"

namespace qeva {

/// A medium in B bands, as the tracers read it.
template <size_t B>
struct PropagationMedium {
    /// From damping in dB/m to `attenuation`: ln 10 ÷ 40.
    static constexpr float attenuationPerDecibel = 0.057564627f;

    /// A medium that no sound enters.
    PropagationMedium() = default;
    /// Negative damping counts as none.
    PropagationMedium(const AudioMedium& medium, const FrequencyBands& bands);

    BandValues<B> attenuation; ///< at most 0: exp(attenuation × metres) is what remains
    float impedance = 1;       ///< kg/(m²·s)
    float inverseSpeed = 0;    ///< s/m; 0 at a speed of 0
    float speed = 0;           ///< m/s
};

/// Stores the `PropagationMedium` for this number of bands. Allocates only the first time.
void convertMedium(const AudioMedium& medium, const FrequencyBands& bands,
                   OpaqueObject<>& converted);

} // namespace qeva
