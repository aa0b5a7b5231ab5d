#pragma once

#include "dsp/AudioMaterial.h"
#include "dsp/PropagationMedium.h"

namespace qeva {

/// A material in B bands, as the tracers read it. Every coefficient lies in 0..1, and reflection
/// and transmission add up to at most 1: no surface makes energy.
template <size_t B>
struct PropagationMaterial {
    /// A spectrum without points gives the default coefficient.
    PropagationMaterial(const AudioMaterial& material, const FrequencyBands& bands,
                        bool transmissionOn);

    BandValues<B> reflection;          ///< fraction of the energy
    BandValues<B> scattering;          ///< the diffuse part of what is reflected
    BandValues<B> transmission;        ///< fraction of the energy
    PropagationMedium<B> interior;     ///< zeros with an impedance of 1 without transmission
    float transmissionProbability = 0; ///< the mean of `transmission`
};

/// Stores the `PropagationMaterial` for this number of bands. Allocates only the first time.
void convertMaterial(const AudioMaterial& material, const FrequencyBands& bands,
                     bool transmissionOn, OpaqueObject<>& converted);

} // namespace qeva
