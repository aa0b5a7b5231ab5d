#include "engine/GeometricAudioContext.h"
#include "scene/RayRecord.h"

namespace qeva {

namespace {

/// Null for a scene of another context.
const qevAudioSceneConfiguration* raysOf(const AudioContext* context, const AudioScene* scene) {
    if (!scene || scene->context != context) return nullptr;
    return &static_cast<const GeometricAudioScene*>(scene)->internal.rays;
}

bool trace(qevAudioRayFunction function, const void* userData, math::GeometryRay& ray) {
    ray.primitiveIndex = math::GeometryRay::noPrimitive;
    if (function) function(userData, &applicationRay(ray));
    return ray.hasHit();
}

} // namespace

bool GeometricAudioContext::traceRayFirstHit(const AudioScene* scene,
                                             math::GeometryRay& ray) const {
    const qevAudioSceneConfiguration* rays = raysOf(this, scene);
    return rays && trace(rays->traceRayFirstHit, rays->userData, ray);
}

bool GeometricAudioContext::traceRayAnyHit(const AudioScene* scene, math::GeometryRay& ray) const {
    const qevAudioSceneConfiguration* rays = raysOf(this, scene);
    return rays && trace(rays->traceRayAnyHit, rays->userData, ray);
}

AudioMaterial* GeometricAudioContext::getRayMaterial(const AudioScene* scene,
                                                     const math::GeometryRay& ray) const {
    const qevAudioSceneConfiguration* rays = raysOf(this, scene);
    if (!rays || !rays->getRayMaterial || !ray.hasHit()) return nullptr;
    return rays->getRayMaterial(&applicationRay(ray));
}

AudioMaterial* GeometricAudioContext::getRayInternalMaterial(const AudioScene* scene,
                                                             const math::GeometryRay& ray) const {
    return getRayMaterial(scene, ray);
}

} // namespace qeva
