#include "scene/PropagationScene.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "scene/AudioGeometry.h"

namespace qeva {

PropagationScene::PropagationScene(const SceneConstants& constants, const UpdateSettings& settings,
                                   const qevAudioSceneConfiguration* rays)
    : SceneConstants(constants), settings(settings) {
    if (rays && rays->traceRayFirstHit && rays->traceRayAnyHit && rays->getRayMaterial)
        rays_ = *rays;
    tree_.source = &geometries_;
    setMedium({});
}

bool PropagationScene::hasReflections() const {
    return settings.has(qevAudioContextFlag_IndirectPaths) &&
           (hasRayFunctions() || !objects_.isEmpty()) &&
           std::ranges::any_of(listeners,
                               [](const PropagationListener& listener) {
                                   return listener.flags & qevAudioListenerFlag_IndirectPaths &&
                                          listener.maxIRLength > 0;
                               }) &&
           std::ranges::any_of(sources, [](const PropagationSource& source) {
               return source.flags & qevAudioSourceFlag_IndirectPaths;
           });
}

AudioMaterial* PropagationScene::findUserMaterial(const math::GeometryRay& hit) const {
    const PropagationObject* object = findObject(hit);
    if (object && object->mesh) return object->mesh->getUserMaterial(hit.primitiveIndex);
    return findInternalMaterial(hit);
}

AudioMaterial* PropagationScene::findInternalMaterial(const math::GeometryRay& hit) const {
    if (hasRayFunctions())
        return hit.hasHit() ? rays_.getRayMaterial(&applicationRay(hit)) : nullptr;
    const PropagationObject* object = findObject(hit);
    if (!object) return nullptr;
    return const_cast<GeometricAudioMaterial*>(&object->getMaterial(hit.primitiveIndex));
}

const PropagationObject* PropagationScene::findObject(const math::GeometryRay& hit) const {
    if (hasRayFunctions() || hit.geometryIndex >= objects_.size()) return nullptr;
    const PropagationObject& object = objects_[hit.geometryIndex];
    const size_t primitives = object.mesh ? object.mesh->triangleMesh.getTriangleCount() : 1;
    const bool isSurface = hit.hitGeometry == object.geometry && hit.primitiveIndex < primitives;
    return isSurface ? &object : nullptr;
}

const GeometricAudioMaterial& PropagationScene::getApplicationMaterial(
    const math::GeometryRay& hit) const {
    const AudioMaterial* material = rays_.getRayMaterial(&applicationRay(hit));
    if (!material || material->context != defaultMaterial.context) return defaultMaterial;
    return *static_cast<const GeometricAudioMaterial*>(material);
}

bool PropagationScene::isThin(const math::GeometryRay& applicationHit) {
    const auto* geometry = static_cast<const std::byte*>(applicationHit.hitGeometry);
    if (!geometry) return true;
    uint32_t flags;
    std::memcpy(&flags, geometry + offsetof(AudioGeometry, flags), sizeof(flags));
    return flags & qevAudioGeometryFlag_Thin;
}

void PropagationScene::beginConversion() {
    sources.clear();
    listeners.clear();
    objects_.clear();
    geometries_.geometries.clear();
    geometries_.transforms.clear();
    worldBoxes_.clear();
    spheres_.clear();
    meshes_.restart();
}

void PropagationScene::setUnitScale(float metres) {
    const float inverse = 1 / metres;
    if (!std::isfinite(inverse) || !(inverse > 0)) return;
    unitScale = metres;
    inverseUnitScale = inverse;
}

bool PropagationScene::addObject(const PropagationObject& object, const PropagationSphere& sphere,
                                 const math::AffineTransform& toWorld) {
    const math::Geometry* tree = object.mesh ? &object.mesh->tree : nullptr;
    const math::Range<math::Vector4> box = tree ? tree->getAABB(tree) : sphere.bounds();
    const math::Range<math::Vector4> worldBox = transformBox(toWorld, box);
    const math::AffineTransform toLocal = toWorld.inverse();
    if (isEmpty(box) || !isFinite(worldBox) || !toLocal.isFinite()) return false;

    objects_.addNew(object);
    geometries_.geometries.addNew(math::GeometryArray::GeometryInfo{tree});
    geometries_.transforms.addNew(math::GeometryArray::GeometryTransform{toLocal, toWorld});
    worldBoxes_.addNew(worldBox);
    if (!tree) {
        math::SphereGeometry& geometry = *spheres_.addNew();
        geometry.centre = sphere.center;
        geometry.radius = sphere.radius;
        geometry.userData = object.geometry;
    }
    return true;
}

void PropagationScene::endConversion() {
    meshes_.finish();
    linkSpheres();
}

/// Spheres move while their list grows, and each copy has its own.
void PropagationScene::linkSpheres() {
    for (uint32_t object = 0, sphere = 0; sphere < spheres_.size(); ++object)
        if (!objects_[object].mesh) geometries_.geometries[object].geometry = &spheres_[sphere++];
}

void PropagationScene::handOver(PropagationScene& background) {
    background.sampleRate = sampleRate;
    background.unitScale = unitScale;
    background.inverseUnitScale = inverseUnitScale;
    background.medium_ = medium_;
    background.sources = sources;
    background.listeners = listeners;
    background.pairs = pairs;
    background.clusters = clusters;
    background.clusterMembers = clusterMembers;

    background.meshes_.takeFrom(meshes_);
    background.objects_ = objects_;
    background.geometries_ = geometries_;
    background.worldBoxes_ = worldBoxes_;
    background.spheres_ = spheres_;
    background.linkSpheres();
}

math::Vector4 PropagationScene::shiftSince(const PropagationScene& background) const {
    if (objects_.isEmpty() || background.objects_.isEmpty()) return {};
    const PropagationObject &object = objects_[0], &last = background.objects_[0];
    // Another level's may have the same index.
    if (object.poolIndex != last.poolIndex || object.mesh != last.mesh) return {};
    return geometries_.transforms[0].toWorld.translation -
           background.geometries_.transforms[0].toWorld.translation;
}

void PropagationScene::updateTree() {
    if (hasRayFunctions() || worldBoxes_.isEmpty()) return;
    if (treeBoxes_.size() == worldBoxes_.size() &&
        !std::memcmp(treeBoxes_.data(), worldBoxes_.data(),
                     worldBoxes_.size() * sizeof(worldBoxes_[0])))
        return;
    treeBoxes_ = worldBoxes_;
    tree_.rebuild(treeBoxes_.data());
}

} // namespace qeva
