#pragma once

#include <cstddef>
#include <cstdint>

#include "qevAudio.h"

namespace qeva {

/// A mesh or a sphere that reflects and occludes sound, as the application sets it. It stands in no
/// place of its own: objects, sources and listeners carry it.
struct AudioGeometry {
    enum class Type : uint32_t {
        Mesh = qevAudioGeometryType_Mesh,
        Sphere = qevAudioGeometryType_Sphere,
    };

    AudioGeometry(AudioContext& context, Type type) : type(type), context(&context) {}

    Type type;
    uint32_t flags = qevAudioGeometryFlag_Enabled | qevAudioGeometryFlag_Thin;
    AudioContext* context;
    void* userData = nullptr;
};

// Applications with their own ray functions hand in records that begin the same way.
static_assert(offsetof(AudioGeometry, type) == 0 && offsetof(AudioGeometry, flags) == 4);

} // namespace qeva
