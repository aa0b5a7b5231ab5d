#pragma once

#include "geometry/Geometry.h"
#include "qevAudio.h"

/// An application's ray is the engine's own record under a C name: both sides may take one for the
/// other.
namespace qeva {

static_assert(sizeof(qevAudioRay) == sizeof(math::GeometryRay) &&
              alignof(qevAudioRay) == alignof(math::GeometryRay));
#define SAME_PLACE(field) \
    static_assert(offsetof(qevAudioRay, field) == offsetof(math::GeometryRay, field))
SAME_PLACE(direction);
SAME_PLACE(tMin);
SAME_PLACE(tMax);
SAME_PLACE(primitiveIndex);
SAME_PLACE(normal);
SAME_PLACE(u);
SAME_PLACE(v);
SAME_PLACE(hitGeometry);
SAME_PLACE(geometryIndex);
#undef SAME_PLACE
static_assert(QEV_AUDIO_NO_PRIMITIVE == math::GeometryRay::noPrimitive);

inline math::GeometryRay& engineRay(qevAudioRay& ray) {
    return reinterpret_cast<math::GeometryRay&>(ray);
}
inline const math::GeometryRay& engineRay(const qevAudioRay& ray) {
    return reinterpret_cast<const math::GeometryRay&>(ray);
}
inline qevAudioRay& applicationRay(math::GeometryRay& ray) {
    return reinterpret_cast<qevAudioRay&>(ray);
}
inline const qevAudioRay& applicationRay(const math::GeometryRay& ray) {
    return reinterpret_cast<const qevAudioRay&>(ray);
}

} // namespace qeva
