#pragma once

#include "dsp/PropagationMaterial.h"

namespace qeva {

/// A material with its coefficients in the context's bands, which it has from its creation on.
///
/// Its spectra are edited and converted under the context's pool lock. Tracers read the bands
/// without a lock.
struct GeometricAudioMaterial : AudioMaterial {
    GeometricAudioMaterial(AudioContext& owner, AudioMaterial material, const FrequencyBands& bands,
                           bool transmissionOn);

    /// Rewrites the bands in place from `source`, which may be this material, unless they were made
    /// from it as it is now and with the same `transmissionOn`. Allocates nothing.
    void refresh(const AudioMaterial& source, const FrequencyBands& bands, bool transmissionOn);

    /// B is what `withBandCount` gives for the context's bands.
    template <size_t B>
    const PropagationMaterial<B>& inBands() const {
        return converted_.get<PropagationMaterial<B>>();
    }

    uint32_t poolIndex = 0;

private:
    /// All that the bands depend on.
    struct Origin {
        const AudioMaterial* source; ///< null for the material itself, wherever it is moved
        uint64_t changeCount;
        bool transmissionOn;

        bool operator==(const Origin&) const = default;
    };

    OpaqueObject<> converted_;
    Origin origin_;
};

} // namespace qeva
