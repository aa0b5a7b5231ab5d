/*
 * Turns a material's spectra into one coefficient per band, each clamped to 0..1. Where sound can
 * pass through, reflection and transmission are then scaled together, and the medium inside is
 * converted with the same bands. The band count, known only at run time, picks the template
 * instance that is stored.
 */
#include "dsp/PropagationMaterial.h"

namespace qeva {

namespace {

template <size_t B>
BandValues<B> getCoefficients(const AudioSpectrum& spectrum, const FrequencyBands& bands,
                              float withoutPoints) {
    if (spectrum.isEmpty()) return withoutPoints;
    return min(max(getBandAverages<B>(spectrum, bands), 0.0f), 1.0f);
}

} // namespace

template <size_t B>
PropagationMaterial<B>::PropagationMaterial(const AudioMaterial& material,
                                            const FrequencyBands& bands, bool transmissionOn)
    : reflection(1.0f -
                 getCoefficients<B>(material.absorption, bands, AudioMaterial::DEFAULT_ABSORPTION)),
      scattering(
          getCoefficients<B>(material.scattering, bands, AudioMaterial::DEFAULT_SCATTERING)) {
    if (!transmissionOn || material.transmission.isEmpty()) return;

    transmission =
        getCoefficients<B>(material.transmission, bands, AudioMaterial::DEFAULT_TRANSMISSION);
    // The divisor is at least 1, so only bands that would give off too much energy are scaled, and
    // their ratio stays: 0.9 and 0.6 become 0.6 and 0.4.
    const BandValues<B> leaving = max(reflection + transmission, 1.0f);
    reflection /= leaving;
    transmission /= leaving;

    // Summed after the scaling, so that the mean fits the fractions that are stored.
    for (size_t band = 0; band < B; ++band) transmissionProbability += transmission[band];
    transmissionProbability /= B;
    interior = PropagationMedium<B>(material.medium, bands);
}

template struct PropagationMaterial<4>;
template struct PropagationMaterial<8>;
template struct PropagationMaterial<12>;

void convertMaterial(const AudioMaterial& material, const FrequencyBands& bands,
                     bool transmissionOn, OpaqueObject<>& converted) {
    withBandCount(bands.size(), [&]<size_t B>() {
        converted.set(PropagationMaterial<B>(material, bands, transmissionOn));
    });
}

} // namespace qeva
