/*
 * Creates, edits and reads acoustic materials on behalf of the application. The calls that touch a
 * spectrum go through withSpectrum, which checks the handle and the property, takes the material
 * lock of the owning context and then runs a small function on the chosen spectrum. That function
 * returns false when its own arguments are bad, which becomes the same error code as a bad handle.
 * Edits also raise the material's changeCount while the lock is still held.
 */
#include <mutex>

#include "api/scenes/Accessors.h"
#include "dsp/AudioMaterial.h"
#include "engine/AudioContext.h"
#include "platform/Mutex.h"

using namespace qeva;
using namespace qeva::api;

namespace {

/// By property.
constexpr AudioSpectrum AudioMaterial::*spectra[] = {
    &AudioMaterial::absorption,
    &AudioMaterial::transmission,
    &AudioMaterial::scattering,
};

/// Calls `use` with a property's spectrum while no other thread edits or converts it. It returns
/// whether its arguments were valid.
template <typename Use>
qevAudioResult withSpectrum(AudioMaterial* material, uint32_t property, Use use) {
    // The property is an index into spectra: 0 is absorption, 1 transmission, 2 scattering, and 3
    // or more is refused before the table is read.
    if (!material || property >= std::size(spectra)) return qevAudioError_InvalidParam;
    // The guard starts out empty, so a material without a context is used without a lock. With a
    // context the lock lasts until the return, and so covers the whole of use.
    std::unique_lock<Mutex> guard;
    if (material->context) guard = std::unique_lock(material->context->getMaterialLock());
    return use(material->*spectra[property]) ? qevAudioSuccess : qevAudioError_InvalidParam;
}

} // namespace

qevAudioResult qevAudio_CreateMaterial(qevAudioPropagationContext context,
                                       qevAudioMaterial* material) {
    if (!context || !material) return qevAudioError_InvalidParam;
    return deliver(context->createMaterial(), material);
}

qevAudioResult qevAudio_DestroyMaterial(qevAudioMaterial material) {
    if (!material) return qevAudioError_InvalidParam;
    // Only the context can destroy a material, so one that has none is left as it is.
    if (!material->context) return qevAudioError_Unknown;
    material->context->destroyMaterial(material);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_MaterialSetFrequency(qevAudioMaterial material, uint32_t property,
                                             float frequency, float value) {
    return withSpectrum(material, property, [&](AudioSpectrum& spectrum) {
        // NaN and infinity are refused before addPoint, so a failed call changes neither the
        // spectrum nor the counter.
        if (!std::isfinite(frequency) || !std::isfinite(value)) return false;
        spectrum.addPoint(frequency, value);
        // The counter moves under the same lock as the point, so a thread that holds the lock sees
        // both or neither.
        ++material->changeCount;
        return true;
    });
}

qevAudioResult qevAudio_MaterialGetFrequency(qevAudioMaterial material, uint32_t property,
                                             float frequency, float* value) {
    return withSpectrum(material, property, [&](const AudioSpectrum& spectrum) {
        if (!value) return false;
        *value = spectrum.interpolate(frequency);
        return true;
    });
}

qevAudioResult qevAudio_MaterialReset(qevAudioMaterial material, uint32_t property) {
    return withSpectrum(material, property, [&](AudioSpectrum& spectrum) {
        spectrum.clear();
        // A reset counts as a change even if the spectrum was already empty.
        ++material->changeCount;
        return true;
    });
}

qevAudioResult qevAudio_MaterialGetFrequencyCount(qevAudioMaterial material, uint32_t property,
                                                  size_t* count) {
    // The lock is released on return, so the count may be out of date by the time the application
    // loops over the points.
    return withSpectrum(material, property, [&](const AudioSpectrum& spectrum) {
        if (!count) return false;
        *count = spectrum.size();
        return true;
    });
}

qevAudioResult qevAudio_MaterialGetFrequencyData(qevAudioMaterial material, uint32_t property,
                                                 size_t index, float* frequency, float* value) {
    return withSpectrum(material, property, [&](const AudioSpectrum& spectrum) {
        // The index is compared with the size under the same lock as the read. If the spectrum has
        // shrunk since the count was taken, the call fails instead of reading past the end, and
        // neither output is written.
        if (index >= spectrum.size() || !frequency || !value) return false;
        *frequency = spectrum[index].frequency;
        *value = spectrum[index].value;
        return true;
    });
}
