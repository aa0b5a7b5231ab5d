/*
 * Casts rays into the propagation engine's scene and turns a hit into the point, normal and four
 * band reflectances of a wall. The room analyser calls `castRayIntoScene`, which `create` in
 * SoundContext.cpp installs with the scene as user data. Reflectances come from the material's own
 * bands when its context has four, otherwise from its absorption at `kBandCentres`. A ray that
 * hits nothing, or a material without sensible absorption, returns early and leaves point and
 * normal as the caller set them.
 */
#include "api/sounds/SceneRays.h"

#include "QEVAudio/signal/Vector.h"
#include "dsp/FrequencyBands.h"
#include "engine/AudioContext.h"
#include "scene/GeometricAudioMaterial.h"

#include <algorithm>
#include <array>
#include <cfloat>

namespace {

using Vector = QEV::Vector3<float>;

qevAudioVector3f_ fromVector(Vector v) { return {v.x, v.y, v.z}; }

/// In Hz. Found when the module is loaded: rays are cast on the audio thread, and bands allocate.
const std::array<float, 4> kBandCentres = [] {
    std::array<float, 4> centres;
    const qeva::FrequencyBands bands(centres.size(), 40, 15000);
    std::transform(bands.begin(), bands.end(), centres.begin(),
                   [](const auto& band) { return band.centre; });
    return centres;
}();

/// A context keeps all its materials in its bands.
bool hasFourBands(qevAudioMaterial material) {
    float bands = 0.0f;
    return material && material->context &&
           material->context->getProperty(qevAudioContextProperty_FrequencyBandCount, &bands) &&
           bands == 4.0f;
}

/// False when a band's absorption makes no sense.
bool getReflectances(qevAudioMaterial material, float* reflectances) {
    if (hasFourBands(material)) {
        // A mesh's spectra are those of its upload. Only its bands follow later edits.
        const auto& inBands = static_cast<qeva::GeometricAudioMaterial*>(material)->inBands<4>();
        for (size_t band = 0; band < 4; ++band) reflectances[band] = inBands.reflection[band];
        return true;
    }
    for (const float centre : kBandCentres) {
        float absorption = 1.0f;
        qevAudio_MaterialGetFrequency(material, qevAudioMaterialProperty_Absorption, centre,
                                      &absorption);
        // Written as a negated range so that a NaN is refused, too. An absorption of 0.3 passes
        // and becomes a reflectance of 0.7.
        if (!(absorption >= 0.0f && absorption <= 1.0f)) return false;
        *reflectances++ = 1.0f - absorption;
    }
    return true;
}

} // namespace

void castRayIntoScene(qevAudioVector3f_ origin, qevAudioVector3f_ direction,
                      qevAudioVector3f_* hitPoint, qevAudioVector3f_* hitNormal,
                      float* bandReflectances, void* userData) {
    const auto scene = static_cast<qevAudioScene>(userData);
    const Vector start{origin.x, origin.y, origin.z}, way{direction.x, direction.y, direction.z};
    qevAudioRay ray{};
    for (int axis = 0; axis < 3; ++axis) {
        ray.origin[axis] = start[axis];
        ray.direction[axis] = way[axis];
    }
    // Goes in as the farthest distance to look and comes back as the distance of the hit, from
    // which the hit point is worked out below.
    ray.tMax = FLT_MAX;
    ray.primitiveIndex = QEV_AUDIO_NO_PRIMITIVE;
    if (!qevAudio_SceneTraceRayFirstHit(scene, &ray)) return;
    const auto material = qevAudio_SceneGetRayInternalMaterial(scene, &ray);
    if (!getReflectances(material, bandReflectances)) return;

    // The normal is handed on facing the ray's origin. For a ray along (0, 0, -1) that meets the
    // normal (0, 0, -1), the dot product is 1, so (0, 0, 1) is returned.
    const Vector normal = Vector{ray.normal[0], ray.normal[1], ray.normal[2]}.normalised();
    *hitPoint = fromVector(start + way * ray.tMax);
    *hitNormal = fromVector(dot(way, normal) > 0 ? normal * -1.0f : normal);
}
