/*
 * Answers the application's ray queries from a scene's `syncCopy`, so moved or new objects don't
 * show until an update has converted them. The material queries go by a ray that a trace has
 * already filled in. For a null scene or another context's, a trace reports no hit and a material
 * query gives null.
 */
#include "engine/GeometricAudioContext.h"

namespace qeva {

namespace {

/// The scene as its last update left it; null for a scene of another context.
const PropagationScene* copyOf(const AudioContext* context, const AudioScene* scene) {
    if (!scene || scene->context != context) return nullptr;
    // Points into the scene without a reference of its own, so the scene must stay alive, and not
    // be converted anew, while the query runs.
    return &static_cast<const GeometricAudioScene*>(scene)->internal->syncCopy;
}

} // namespace

bool GeometricAudioContext::traceRayFirstHit(const AudioScene* scene,
                                             math::GeometryRay& ray) const {
    const PropagationScene* copy = copyOf(this, scene);
    return copy && copy->traceFirstHit(ray);
}

bool GeometricAudioContext::traceRayAnyHit(const AudioScene* scene, math::GeometryRay& ray) const {
    const PropagationScene* copy = copyOf(this, scene);
    return copy && copy->traceAnyHit(ray);
}

AudioMaterial* GeometricAudioContext::getRayMaterial(const AudioScene* scene,
                                                     const math::GeometryRay& ray) const {
    const PropagationScene* copy = copyOf(this, scene);
    return copy ? copy->findUserMaterial(ray) : nullptr;
}

AudioMaterial* GeometricAudioContext::getRayInternalMaterial(const AudioScene* scene,
                                                             const math::GeometryRay& ray) const {
    const PropagationScene* copy = copyOf(this, scene);
    return copy ? copy->findInternalMaterial(ray) : nullptr;
}

} // namespace qeva
