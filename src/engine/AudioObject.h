#pragma once

#include "math/AffineTransform.h"
#include "qevAudio.h"

namespace qeva {

/// Geometry with its place in a scene, as the application sets it.
struct AudioObject {
    static constexpr qevAudioObjectConfiguration defaults{qevAudioObjectFlag_Enabled};

    AudioObject(AudioContext& context, const qevAudioObjectConfiguration& configuration)
        : context(&context), flags(configuration.flags) {}

    AudioContext* context;
    uint32_t flags;
    void* userData = nullptr;

    math::AffineTransform transform; ///< in the parent's frame
    math::Vector4 centre;            ///< in its own frame
    AudioGeometry* geometry = nullptr;
    AudioObject* parent = nullptr;
};

/// An object with what the engine keeps of it.
struct GeometricAudioObject : AudioObject {
    GeometricAudioObject(AudioContext& context, const qevAudioObjectConfiguration* configuration)
        : AudioObject(context, configuration ? *configuration : defaults) {}

    uint32_t poolIndex = 0;
};

} // namespace qeva
