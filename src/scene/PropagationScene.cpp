/*
 * Turns the application's objects into parallel lists of records, and answers ray queries and
 * material lookups over them. A conversion runs from `beginConversion` through `addObject` to
 * `endConversion`, and `updateTree` must follow before rays are traced, which includes
 * `liftOntoGround`. A hit carries its object's index, by which the material and the transform are
 * found again. If the application supplies ray functions, they take the place of the tree, and its
 * own function names the material of a hit. `handOver` copies the lists to the background's copy,
 * which then needs an `updateTree` of its own.
 */
#include "scene/PropagationScene.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "scene/AudioGeometry.h"

namespace qeva {

PropagationScene::PropagationScene(const SceneConstants& constants, const UpdateSettings& settings,
                                   const qevAudioSceneConfiguration* rays)
    : SceneConstants(constants), settings(settings) {
    // With one function missing, `rays_` stays all null, and so `hasRayFunctions` is false and
    // rays go to the tree.
    if (rays && rays->traceRayFirstHit && rays->traceRayAnyHit && rays->getRayMaterial)
        rays_ = *rays;
    // The tree points at a member of this same object, so the scene must stay where it was
    // constructed.
    tree_.source = &geometries_;
    // Gives `medium` something to return before the first conversion.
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
    // A sphere has no mesh to ask and falls through to its single material. So does each hit under
    // ray functions, for which `findObject` gives null.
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

// The ray may be one that the application filled in, so the index, the handle and the primitive
// must all agree with the record. A sphere has one primitive, number 0.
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
    // The cast below relies on this test: the constructor of `GeometricAudioMaterial` sets the
    // context, and a material with another or none gets the default instead.
    if (!material || material->context != defaultMaterial.context) return defaultMaterial;
    return *static_cast<const GeometricAudioMaterial*>(material);
}

bool PropagationScene::isThin(const math::GeometryRay& applicationHit) {
    const auto* geometry = static_cast<const std::byte*>(applicationHit.hitGeometry);
    // A hit that names no geometry counts as a sheet, so one crossing applies its whole
    // transmission. For a solid with a transmission of 0.25 each of the two surfaces lets 0.5
    // through.
    if (!geometry) return true;
    uint32_t flags;
    std::memcpy(&flags, geometry + offsetof(AudioGeometry, flags), sizeof(flags));
    return flags & qevAudioGeometryFlag_Thin;
}

bool PropagationScene::isFree(math::Vector4 from, math::Vector4 to) const {
    math::GeometryRay ray;
    ray.origin = from;
    ray.tMax = distance(from, to);
    // Points that coincide have nothing between them, and the division below would have no
    // direction to give. The negated test catches a NaN as well.
    if (!(ray.tMax > 0.0f)) return true;
    ray.direction = (to - from) / ray.tMax;
    return !traceAnyHit(ray);
}

void PropagationScene::beginConversion() {
    sources.clear();
    listeners.clear();
    objects_.clear();
    geometries_.geometries.clear();
    geometries_.transforms.clear();
    worldBoxes_.clear();
    spheres_.clear();
    // Restarted and not cleared, so that `keepAlive` can compare each mesh with the one that had
    // its place in the last conversion.
    meshes_.restart();
}

void PropagationScene::setUnitScale(float metres) {
    const float inverse = 1 / metres;
    // A scale of 0 gives an infinite reciprocal, an infinite scale gives 0, and a NaN stays one.
    // All three are turned away here, as is a negative scale, and the two members keep matching
    // each other.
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
    // Tested before anything is added, because the lists must stay equally long: a hit's
    // `geometryIndex` is the place in each of them.
    if (isEmpty(box) || !isFinite(worldBox) || !toLocal.isFinite()) return false;

    objects_.addNew(object);
    // For a sphere the pointer is null until `linkSpheres` sets it.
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
    // With the objects mesh, sphere, mesh, sphere, sphere 0 goes to object 1 and sphere 1 to
    // object 3. This needs exactly one sphere for each object without a mesh, in the same order,
    // as `addObject` adds them.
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

    // The object records copied next hold plain pointers to meshes, which these references keep
    // alive.
    background.meshes_.takeFrom(meshes_);
    background.objects_ = objects_;
    background.geometries_ = geometries_;
    background.worldBoxes_ = worldBoxes_;
    background.spheres_ = spheres_;
    // Until this call the copied geometries point at the spheres of this copy, which the next
    // conversion rewrites.
    background.linkSpheres();
}

math::Vector4 PropagationScene::shiftSince(const PropagationScene& background) const {
    if (objects_.isEmpty() || background.objects_.isEmpty()) return {};
    const PropagationObject &object = objects_[0], &last = background.objects_[0];
    // Another level's may have the same index.
    if (object.poolIndex != last.poolIndex || object.mesh != last.mesh) return {};
    // An object that went from x = 1000 to x = 0 gives −1000.
    return geometries_.transforms[0].toWorld.translation -
           background.geometries_.transforms[0].toWorld.translation;
}

void PropagationScene::updateTree() {
    // Without objects the old tree may stay as it is, since `trace` looks at the object list first
    // and never enters it.
    if (hasRayFunctions() || worldBoxes_.isEmpty()) return;
    // Compares bits, not numbers: 0 and −0 count as a change, which costs no more than a rebuild.
    if (treeBoxes_.size() == worldBoxes_.size() &&
        !std::memcmp(treeBoxes_.data(), worldBoxes_.data(),
                     worldBoxes_.size() * sizeof(worldBoxes_[0])))
        return;
    treeBoxes_ = worldBoxes_;
    tree_.rebuild(treeBoxes_.data());
}

/// What hangs below a ceiling stays there, or it would be heard upstairs through half of the floor.
/// Only a floor without thickness passes for ground. A sphere reaches out on both sides: through a
/// carpet, and for `RoomBox` to find the side that is heard. A source that is larger anyway reaches
/// out by itself.
void PropagationScene::liftOntoGround(PropagationSource& source) const {
    // From metres to scene units: with 0.01 m to a unit, a depth of 0.5 m is 50 units, and a
    // source with a radius of 100 or more is left alone.
    const float depth = source.maxBurialDepth * inverseUnitScale;
    if (source.radius >= 2.0f * depth) return;
    math::GeometryRay up;
    up.origin = source.worldCenter();
    up.direction = {0, 1, 0};
    up.tMax = depth;
    const auto seesSource = [&](const PropagationListener& listener) {
        return isFree(up.origin, listener.worldCenter());
    };
    // A hit shortens `up.tMax` to the distance of the ground, which the new centre needs below.
    // Listeners are tested only if there is ground, and from the old centre.
    if (!traceFirstHit(up) || std::ranges::any_of(listeners, seesSource)) return;
    const math::Vector4 aboveCarpets = up.origin + up.direction * depth;
    const float headroom = tuning::leastHeadroom * inverseUnitScale;
    // With a depth of 50 and ground at 20, the space that must be free begins at 50, not at the
    // ground.
    if (!isFree(aboveCarpets, aboveCarpets + up.direction * headroom)) return;
    // Stored in the source's own frame, as `localCenter` is.
    source.localCenter = source.inverseTransform.transform(up.origin + up.direction * up.tMax);
    source.radius = std::max(source.radius, tuning::liftedRadius * inverseUnitScale);
    // Multiplied onto the scale that the source already has, so a second lift of the same record
    // would lower or raise it again.
    source.weightScale *= tuning::liftedEnergy;
}

} // namespace qeva
