#pragma once

#include "engine/GeometricAudioGeometry.h"
#include "engine/InternalSettings.h"
#include "engine/ObjectPool.h"
#include "scene/SurfaceMesh.h"

namespace qeva {

struct AudioScene;

/// Gives a context's meshes their content, and hands that out.
///
/// New content is built aside and swapped in under the pool lock, so any thread may upload while
/// others trace or write the old. A refusal leaves the mesh as it was.
class MeshPreprocessor {
public:
    using MaterialPool = ObjectPool<GeometricAudioMaterial, 3>;

    MeshPreprocessor(const InternalSettings& settings, Mutex& poolLock,
                     const MaterialPool& materials)
        : settings_(settings), poolLock_(poolLock), materials_(materials) {}

    /// Decodes an application's mesh, and simplifies it if the parameters, which may be null, say
    /// so.
    bool preprocess(GeometricAudioMesh& mesh, const qevAudioMesh& input,
                    const qevAudioMeshSimplificationParameters* parameters);

    /// The mesh file. A mesh without content writes an empty one.
    bool read(GeometricAudioMesh& mesh, const qevAudioSerializer& from);
    bool write(const GeometricAudioMesh& mesh, const qevAudioSerializer& to) const;

    /// Wavefront OBJ text of a mesh, or of a scene's enabled meshes with a marker for each enabled
    /// listener and source. Objects stand where their own transforms put them, without parents.
    bool writeObj(const GeometricAudioMesh& mesh, const qevAudioSerializer& to) const;
    bool writeSceneObj(const AudioScene& scene, const qevAudioSerializer& to) const;

    /// A reference to the mesh's content, or null while it has none. Drop it outside the pool lock.
    Shared<SurfaceMesh> getContent(const GeometricAudioMesh& mesh) const;
    /// The same, with the bands of its materials brought up to date in the same hold of the lock.
    Shared<SurfaceMesh> getRefreshedContent(const GeometricAudioMesh& mesh,
                                            bool transmissionOn) const;
    /// Null leaves the mesh without content. The old one is dropped outside the lock.
    void setContent(GeometricAudioMesh& mesh, Shared<SurfaceMesh> content);

private:
    void takeMaterials(AudioContext& context, const qevAudioMesh& input,
                       SurfaceMesh& content) const;
    bool finish(GeometricAudioMesh& mesh, Shared<SurfaceMesh> content,
                const qevAudioMeshSimplificationParameters* parameters);
    void simplify(math::SimpleTriangleMesh& mesh,
                  const qevAudioMeshSimplificationParameters& parameters);
    Shared<SurfaceMesh> getContentOrEmpty(const GeometricAudioMesh& mesh) const;

    const InternalSettings& settings_;
    Mutex& poolLock_;
    const MaterialPool& materials_;

    Mutex workersLock_; ///< one upload at a time has the workers
    ThreadPool workers_{"QEVA MeshWorker"};
};

} // namespace qeva
