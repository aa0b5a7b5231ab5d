/*
 * Creates, counts and destroys the objects that a context hands out, each kind in a pool of its
 * own, and refuses handles that aren't from this context. A source's or listener's handle leaves
 * its pool at once, but its render state goes to `runAfterUpdates`; a geometry is deferred as a
 * whole. What is reached through a handle, such as cache slots and render states, has to be let go
 * before the pool destroys it. Sources and listeners take their IDs from counters, so a new one
 * isn't mistaken for the one whose place it takes.
 */
#include "engine/GeometricAudioContext.h"

// What is dear to compute comes first, before a pool takes the lock: the audio thread may want it.

namespace qeva {

size_t GeometricAudioContext::getSceneCount() const { return scenes_.size(); }

AudioScene* GeometricAudioContext::createScene(const qevAudioSceneConfiguration* configuration) {
    const SceneConstants constants{
        settings_.bands, settings_.directSHOrder, settings_.reverbSHOrder, settings_.maxSHOrder,
        crossover_,      defaultMaterial_};
    return scenes_.create(*this, AudioMedium::getAirMedium(20, 101.325f, 50, 20, 20000, 32),
                          makeShared<Scene>(*this, constants, configuration));
}

bool GeometricAudioContext::destroyScene(AudioScene* scene) {
    auto* ours = static_cast<GeometricAudioScene*>(scene);
    if (!scenes_.contains(ours)) return false;
    // Must precede the release, since a background half works on the internal state that goes away
    // here.
    finishUpdate(scene);
    const Shared<Scene> internal = ours->internal; // or it would be freed under the lock
    return scenes_.destroy(ours);
}

size_t GeometricAudioContext::getSourceCount() const { return sources_.size(); }

AudioSource* GeometricAudioContext::createSource(const qevAudioSourceConfiguration* configuration) {
    GeometricAudioSource* source = sources_.create(*this, configuration, ++lastSourceID_);
    source->renderState = renderer_.newSourceRenderState(source->id);
    return source;
}

bool GeometricAudioContext::destroySource(AudioSource* source) {
    auto* ours = static_cast<GeometricAudioSource*>(source);
    if (!sources_.contains(ours)) return false;
    // The cache slots and the render state are fields of the handle, so the pool can have it back
    // only after both lines.
    converter_.release(*ours);
    // The records of an update hold the render state as well, so it has to outlive the handle.
    runAfterUpdates(renderer_.sourceDeleter(ours->renderState));
    return sources_.destroy(ours);
}

bool GeometricAudioContext::resetSource(AudioSource* source) {
    auto* ours = static_cast<GeometricAudioSource*>(source);
    if (!sources_.contains(ours)) return false;
    // Entries are looked up by ID, so under a new one the source starts afresh at the next
    // conversion, with nothing carried over from its old entry.
    ours->id = ++lastSourceID_;
    renderer_.resetSourceRenderState(ours->renderState, ours->id);
    return true;
}

size_t GeometricAudioContext::getListenerCount() const { return listeners_.size(); }

AudioListener* GeometricAudioContext::createListener(
    const qevAudioListenerConfiguration* configuration) {
    GeometricAudioListener* listener = listeners_.create(
        *this, configuration, AudioListener::getThresholdInQuiet(), ++lastListenerID_);
    listener->renderState = renderer_.newListenerRenderState(listener->layout, listener->id);
    return listener;
}

bool GeometricAudioContext::destroyListener(AudioListener* listener) {
    auto* ours = static_cast<GeometricAudioListener*>(listener);
    if (!listeners_.contains(ours)) return false;
    converter_.release(*ours);
    // Direct sound is stored under the listener's ID, and would stay behind once the listener is
    // gone.
    dropDirectIRs(*ours);
    runAfterUpdates(renderer_.listenerDeleter(ours->renderState));
    return listeners_.destroy(ours);
}

size_t GeometricAudioContext::getObjectCount() const { return objects_.size(); }

AudioObject* GeometricAudioContext::createObject(const qevAudioObjectConfiguration* configuration) {
    return objects_.create(*this, configuration);
}

bool GeometricAudioContext::destroyObject(AudioObject* object) {
    return objects_.destroy(static_cast<GeometricAudioObject*>(object));
}

size_t GeometricAudioContext::getGeometryCount() const { return meshes_.size() + spheres_.size(); }

AudioGeometry* GeometricAudioContext::createGeometry(AudioGeometry::Type type) {
    switch (type) {
        case AudioGeometry::Type::Mesh:
            return meshes_.create(*this, meshPreprocessor_);
        case AudioGeometry::Type::Sphere:
            return spheres_.create(*this, defaultMaterial_);
    }
    return nullptr;
}

// Reads the geometry directly instead of asking a pool, so the pointer must be null or still point
// to a living geometry.
bool GeometricAudioContext::destroyGeometry(AudioGeometry* geometry) {
    if (!geometry || geometry->context != this) return false;
    auto* ours = static_cast<GeometricAudioGeometry*>(geometry);
    // Lets only the first call through: it finds 0 and queues the deleter. A second call before
    // the deletion has run finds 1 and is refused, so nothing is deleted twice.
    if (ours->deletions++ > 0) return false;
    runAfterUpdates(ours->deleter);
    return true;
}

void GeometricAudioContext::deleteGeometry(AudioGeometry& geometry) {
    if (geometry.type == AudioGeometry::Type::Mesh) {
        auto& mesh = static_cast<GeometricAudioMesh&>(geometry);
        meshPreprocessor_.setContent(mesh, nullptr); // or it would be freed under the lock
        meshes_.destroy(&mesh);
    } else {
        // There are two kinds, as in `createGeometry`, so whatever isn't a mesh is a sphere.
        spheres_.destroy(static_cast<GeometricAudioSphere*>(&geometry));
    }
}

size_t GeometricAudioContext::getMaterialCount() const { return materials_.size(); }

AudioMaterial* GeometricAudioContext::createMaterial() {
    return materials_.create(makeDefaultMaterial());
}

// Returns a finished material, bands included, so that `createMaterial` has done this work before
// the pool locks.
GeometricAudioMaterial GeometricAudioContext::makeDefaultMaterial() {
    AudioMaterial material;
    AudioMaterial::getDefaultMaterial(material);
    return {*this, std::move(material), settings_.bands, settings_.isTransmissionOn()};
}

bool GeometricAudioContext::destroyMaterial(AudioMaterial* material) {
    auto* ours = static_cast<GeometricAudioMaterial*>(material);
    if (!materials_.contains(ours)) return false;
    // The next material is made in its place, and a mesh that still named it would follow that.
    meshes_.forEach([&](GeometricAudioMesh& mesh) {
        // Reads the pointer directly because `forEach` already has the lock, which `getContent`
        // would take a second time. A mesh without content names no material.
        if (mesh.surfaceMesh) mesh.surfaceMesh->keepCopyOf(*ours);
    });
    return materials_.destroy(ours);
}

} // namespace qeva
