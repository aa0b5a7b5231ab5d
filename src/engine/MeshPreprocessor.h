#pragma once

#include "engine/GeometricAudioGeometry.h"
#include "engine/InternalSettings.h"
#include "engine/ObjectPool.h"
#include "scene/SurfaceMesh.h"

namespace qeva {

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

    /// A reference to the mesh's content, or null while it has none. Drop it outside the pool lock.
    Shared<SurfaceMesh> getContent(const GeometricAudioMesh& mesh) const;
    /// The same, with the bands of its materials brought up to date in the same hold of the lock.
    Shared<SurfaceMesh> getRefreshedContent(const GeometricAudioMesh& mesh,
                                            bool transmissionOn) const;
    /// Null leaves the mesh without content. The old one is dropped outside the lock.
    void setContent(GeometricAudioMesh& mesh, Shared<SurfaceMesh> content);

private:
    const InternalSettings& settings_;
    Mutex& poolLock_;
    const MaterialPool& materials_;
};

} // namespace qeva
