#include <iterator>

#include "dsp/AudioMaterial.h"
#include "qevAudio.h"

using namespace qeva;

namespace {

/// By property.
constexpr AudioSpectrum AudioMaterial::*spectra[] = {
    &AudioMaterial::absorption,
    &AudioMaterial::transmission,
    &AudioMaterial::scattering,
};

} // namespace

qevAudioResult qevAudio_MaterialGetFrequency(qevAudioMaterial material, uint32_t property,
                                             float frequency, float* value) {
    if (!material || property >= std::size(spectra) || !value) return qevAudioError_InvalidParam;
    *value = (material->*spectra[property]).interpolate(frequency);
    return qevAudioSuccess;
}
