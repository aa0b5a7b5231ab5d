/*
 * Converts a material's spectra to bands at creation, and on refresh only if the source, its
 * change count or the transmission setting differs from the recorded origin.
 */
#include "scene/GeometricAudioMaterial.h"

#include <utility>

namespace qeva {

GeometricAudioMaterial::GeometricAudioMaterial(AudioContext& owner, AudioMaterial material,
                                               const FrequencyBands& bands, bool transmissionOn)
    : AudioMaterial(std::move(material)), origin_{nullptr, changeCount, transmissionOn} {
    context = &owner;
    convertMaterial(*this, bands, transmissionOn, converted_);
}

void GeometricAudioMaterial::refresh(const AudioMaterial& source, const FrequencyBands& bands,
                                     bool transmissionOn) {
    // Null matches what the constructor stored, so refreshing an unedited material from itself
    // converts nothing.
    const Origin origin{&source == this ? nullptr : &source, source.changeCount, transmissionOn};
    if (origin == origin_) return;
    convertMaterial(source, bands, transmissionOn, converted_);
    origin_ = origin;
}

} // namespace qeva
