#pragma once

#include <cstdint>

#include "dsp/AudioMedium.h"

namespace qeva {

class AudioContext;

/// What a surface does to the sound that meets it, in fractions of its energy (absorption,
/// scattering, transmission), and what lies behind.
struct AudioMaterial {
    static constexpr float DEFAULT_ABSORPTION = 0.1f;
    static constexpr float DEFAULT_SCATTERING = 0.5f;
    static constexpr float DEFAULT_TRANSMISSION = 0.0f;

    AudioSpectrum absorption;
    AudioSpectrum scattering; ///< the diffuse part of what is reflected
    AudioSpectrum transmission;
    AudioMedium medium; ///< inside the material

    AudioContext* context = nullptr; ///< the owner

    /// Whoever changes a spectrum adds one. Converted copies of a material are out of date when
    /// this differs from the count they were made at.
    uint64_t changeCount = 0;

    /// Takes another's spectra and medium, as an edit. Unlike an assignment it doesn't write the
    /// owner, which other threads read to find the lock.
    void copyCoefficients(const AudioMaterial& other);

    /// Gives the material the default coefficients at every frequency, and fresh water inside. Its
    /// owner stays.
    static void getDefaultMaterial(AudioMaterial& material);
};

} // namespace qeva
