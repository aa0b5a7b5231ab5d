/*
 * Copies a material's spectra and medium or sets them to defaults, raising the change count so
 * that converted copies are seen to be out of date.
 */
#include "dsp/AudioMaterial.h"

namespace qeva {

void AudioMaterial::copyCoefficients(const AudioMaterial& other) {
    absorption = other.absorption;
    scattering = other.scattering;
    transmission = other.transmission;
    medium = other.medium;
    ++changeCount;
}

void AudioMaterial::getDefaultMaterial(AudioMaterial& material) {
    const auto setEverywhere = [&](AudioSpectrum& spectrum, float value) {
        spectrum.clear();
        spectrum.addPoint(1000, value);
        // One for the clearing and one for the point: the three calls below add 6.
        material.changeCount += 2;
    };
    setEverywhere(material.absorption, DEFAULT_ABSORPTION);
    setEverywhere(material.scattering, DEFAULT_SCATTERING);
    setEverywhere(material.transmission, DEFAULT_TRANSMISSION);
    material.medium = AudioMedium::getWaterMedium(20, 0, 1, 7, 20, 20000, 32);
}

} // namespace qeva
