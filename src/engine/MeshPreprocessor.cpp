/*
 * Turns application meshes and mesh files into the content that rays are traced against, and
 * writes that content out again as mesh files or OBJ text. Both ways in, `preprocess` and `read`,
 * fill a new `SurfaceMesh` aside and end in `finish`, which checks and cleans the triangles,
 * builds the tree and the sampler, and publishes the result last. The ways out first take a shared
 * reference, so an upload that swaps the content meanwhile doesn't disturb them. The pool lock
 * guards a mesh's pointer to its content and the copying of materials, while the worker threads
 * have a lock of their own.
 */
#include "engine/MeshPreprocessor.h"

#include "engine/AudioListener.h"
#include "engine/AudioObject.h"
#include "engine/AudioScene.h"
#include "engine/AudioSource.h"
#include "geometry/MeshDecoding.h"
#include "geometry/WavefrontObj.h"
#include "geometry/simplification/SimplifyMesh.h"
#include "platform/CPU.h"
#include "scene/MeshFile.h"

namespace qeva {

namespace {

/// Up to this many triangles, threads cost more than they save.
constexpr uint32_t maxTrianglesAlone = 16384;

/// Three triangles that reach 20 cm ahead, 10 cm to the right and 5 cm up.
math::SimpleTriangleMesh makeMarker(const math::AffineTransform& pose, float metresPerUnit) {
    // The pose works in scene units, hence the division: at 0.5 metres per unit, the tip 0.2 m
    // ahead becomes a point 0.4 units along -z.
    math::SimpleTriangleMesh marker;
    for (const math::Vector4 metres :
         {math::Vector4(), {0.0f, 0.0f, -0.2f}, {0.1f, 0.0f, 0.0f}, {0.0f, 0.05f, 0.0f}})
        marker.vertices.addNew(pose.transform(metres / metresPerUnit));
    for (const auto& triangle : {math::Vector<uint32_t, 3>{0, 1, 2}, {0, 1, 3}, {0, 2, 3}})
        marker.triangles.addNew(triangle);
    return marker;
}

template <typename Transducers>
bool appendMarkers(WavefrontObj& obj, const Transducers& transducers, uint32_t enabledFlag,
                   float metresPerUnit) {
    for (const AudioTransducer* transducer : transducers)
        if (transducer->flags & enabledFlag &&
            !obj.appendMesh(makeMarker(transducer->transform, metresPerUnit)))
            return false;
    return true;
}

/// Null unless the object and its geometry are enabled, and that is a mesh.
const GeometricAudioMesh* getEnabledMesh(const AudioObject& object) {
    const AudioGeometry* geometry = object.geometry;
    const bool isEnabledMesh = object.flags & qevAudioObjectFlag_Enabled && geometry &&
                               geometry->flags & qevAudioGeometryFlag_Enabled &&
                               geometry->type == AudioGeometry::Type::Mesh;
    return isEnabledMesh ? static_cast<const GeometricAudioMesh*>(geometry) : nullptr;
}

} // namespace

bool MeshPreprocessor::preprocess(GeometricAudioMesh& mesh, const qevAudioMesh& input,
                                  const qevAudioMeshSimplificationParameters* parameters) {
    auto content = makeShared<SurfaceMesh>();
    if (!decodeMesh(input, content->triangleMesh)) return false;
    takeMaterials(*mesh.context, input, *content);
    return finish(mesh, std::move(content), parameters);
}

// Gives each group a record of its own: a copy of the application's material if that belongs to
// this context, else of the default one. The number of records is what `finish` then checks the
// triangles against.
void MeshPreprocessor::takeMaterials(AudioContext& context, const qevAudioMesh& input,
                                     SurfaceMesh& content) const {
    const FrequencyBands& bands = settings_.bands;
    const bool transmissionOn = settings_.isTransmissionOn();
    AudioMaterial standard;
    AudioMaterial::getDefaultMaterial(standard);

    // Makes room before the loop, so that the arrays don't grow while the pool lock is held.
    content.materialRecords.resize(uint32_t(input.groupCount));
    content.userMaterials.resize(uint32_t(input.groupCount));
    for (uint32_t group = 0; group < input.groupCount; ++group) {
        auto* named = static_cast<GeometricAudioMaterial*>(input.groups[group].material);
        const bool isOurs = named && named->context == &context;

        // Copying, the pool check and the refresh share one hold, so `destroyMaterial` can't
        // remove the material between them. Letting go after each group gives other threads a
        // turn.
        std::lock_guard guard(poolLock_);
        GeometricAudioMaterial& record = *content.materialRecords.addNew(
            context, isOurs ? *named : standard, bands, transmissionOn);
        // One that isn't in the pool, as another mesh's record, may go at any time: it is only
        // copied.
        const bool isFollowed = isOurs && materials_.holds(named);
        content.userMaterials.addNew(isFollowed ? named : nullptr);
        // The bands stay the same, but no update will rewrite them under another scene's rays.
        if (isFollowed) record.refresh(*named, bands, transmissionOn);
    }
}

bool MeshPreprocessor::read(GeometricAudioMesh& mesh, const qevAudioSerializer& from) {
    auto content = makeShared<SurfaceMesh>();
    ArrayList<AudioMaterial, uint32_t> materials;
    if (!readMeshFile(from, content->triangleMesh, materials)) return false;

    content->materialRecords.resize(materials.size()); // so that no record moves
    content->userMaterials.resize(materials.size());
    // A file has no application material to follow, so each record is its own user material, and
    // the list keeps a pointer to it.
    for (AudioMaterial& material : materials)
        content->userMaterials.addNew(content->materialRecords.addNew(
            *mesh.context, std::move(material), settings_.bands, settings_.isTransmissionOn()));
    // Without parameters, a mesh from a file is never simplified.
    return finish(mesh, std::move(content), nullptr);
}

// The order matters. Indices are checked before anything follows them, non-finite triangles go
// before the simplification and the tree can meet them, and the tree and the sampler are built
// from the triangles that remain.
bool MeshPreprocessor::finish(GeometricAudioMesh& mesh, Shared<SurfaceMesh> content,
                              const qevAudioMeshSimplificationParameters* parameters) {
    math::SimpleTriangleMesh& triangles = content->triangleMesh;
    if (!hasValidIndices(triangles, content->materialRecords.size())) return false;
    dropNonFiniteTriangles(triangles);
    if (parameters && parameters->flags & qevAudioMeshSimplificationFlag_Simplify)
        simplify(triangles, *parameters);

    // The tree keeps the address of the triangles. It stays valid after the move below, since
    // moving the reference leaves the content itself in place.
    content->tree.source = &triangles;
    content->tree.userData = static_cast<AudioGeometry*>(&mesh);
    content->tree.rebuild();
    content->sampler.update(triangles);
    setContent(mesh, std::move(content));
    return true;
}

// The threads end with the work: uploads are rare, and a game has no use for idle ones.
void MeshPreprocessor::simplify(math::SimpleTriangleMesh& mesh,
                                const qevAudioMeshSimplificationParameters& parameters) {
    // A request of 0 means no limit but the processor's. With 8 processors, a request of 4 gives
    // 4, while 0 and 32 both give 8.
    const size_t threadCount = std::min<size_t>(
        CPU::getCount(), parameters.threadCount ? parameters.threadCount : SIZE_MAX);
    // Decided before the lock is taken, so a small mesh never waits for another upload's
    // simplification.
    if (threadCount < 2 || mesh.getTriangleCount() <= maxTrianglesAlone)
        return math::simplifyMesh(mesh, parameters.maxError, parameters.unitScale, nullptr);

    std::lock_guard guard(workersLock_);
    workers_.setThreadCount(threadCount);
    // The count is read back because it may be lower than what was asked for. With fewer than two
    // threads, the work runs without the pool.
    math::simplifyMesh(mesh, parameters.maxError, parameters.unitScale,
                       workers_.getThreadCount() >= 2 ? &workers_ : nullptr);
    workers_.setThreadCount(0);
}

bool MeshPreprocessor::write(const GeometricAudioMesh& mesh, const qevAudioSerializer& to) const {
    // Keeps this content alive through the whole write, even if an upload replaces it in the mesh.
    const Shared<SurfaceMesh> content = getContentOrEmpty(mesh);
    // Rays hand the records to the application, which may edit one while the file is written.
    ArrayList<AudioMaterial, uint32_t> materials;
    materials.resize(content->materialRecords.size());
    for (const AudioMaterial& record : content->materialRecords) {
        // Held for one copy at a time, and not during the writing below, which calls out to the
        // serializer.
        std::lock_guard guard(poolLock_);
        materials.addNew(record);
    }
    return writeMeshFile(to, content->triangleMesh, materials);
}

bool MeshPreprocessor::writeObj(const GeometricAudioMesh& mesh,
                                const qevAudioSerializer& to) const {
    return WavefrontObj(to).appendMesh(getContentOrEmpty(mesh)->triangleMesh);
}

bool MeshPreprocessor::writeSceneObj(const AudioScene& scene, const qevAudioSerializer& to) const {
    WavefrontObj obj(to);
    if (!to.write || !obj.appendText("# Objects\n")) return false;
    for (const AudioObject* object : scene.objects) {
        const GeometricAudioMesh* mesh = getEnabledMesh(*object);
        if (mesh && !obj.appendMesh(getContentOrEmpty(*mesh)->triangleMesh, object->transform))
            return false;
    }
    // Stops at the first text or marker that fails. What has been written by then stays with the
    // serializer.
    return obj.appendText("# Listeners\n") &&
           appendMarkers(obj, scene.listeners, qevAudioListenerFlag_Enabled, scene.unitScale) &&
           obj.appendText("# Sources\n") &&
           appendMarkers(obj, scene.sources, qevAudioSourceFlag_Enabled, scene.unitScale);
}

// Spares the writers a null check: a mesh without content counts as one with no triangles and no
// materials. The empty content isn't stored in the mesh.
Shared<SurfaceMesh> MeshPreprocessor::getContentOrEmpty(const GeometricAudioMesh& mesh) const {
    const Shared<SurfaceMesh> content = getContent(mesh);
    return content ? content : makeShared<SurfaceMesh>();
}

// The returned reference is made before the guard unlocks, so a swap on another thread can't free
// the content in between.
Shared<SurfaceMesh> MeshPreprocessor::getContent(const GeometricAudioMesh& mesh) const {
    std::lock_guard guard(poolLock_);
    return mesh.surfaceMesh;
}

// The records change in place, so whoever already has a reference to this content sees the new
// bands too.
Shared<SurfaceMesh> MeshPreprocessor::getRefreshedContent(const GeometricAudioMesh& mesh,
                                                          bool transmissionOn) const {
    std::lock_guard guard(poolLock_);
    if (mesh.surfaceMesh) mesh.surfaceMesh->refreshMaterials(settings_.bands, transmissionOn);
    return mesh.surfaceMesh;
}

// After the swap, the parameter holds the old content. It outlives the guard, which is a local, so
// a large mesh is freed only once the lock is open again.
void MeshPreprocessor::setContent(GeometricAudioMesh& mesh, Shared<SurfaceMesh> content) {
    std::lock_guard guard(poolLock_);
    mesh.surfaceMesh.swap(content);
}

} // namespace qeva
