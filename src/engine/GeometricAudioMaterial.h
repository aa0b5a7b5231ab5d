#pragma once

#include <utility>

#include "dsp/AudioMaterial.h"

namespace qeva {

/// A material with what the engine keeps of it.
struct GeometricAudioMaterial : AudioMaterial {
    GeometricAudioMaterial(AudioContext& owner, AudioMaterial material)
        : AudioMaterial(std::move(material)) {
        context = &owner;
    }

    uint32_t poolIndex = 0;
};

} // namespace qeva
