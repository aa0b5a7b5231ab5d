#include "engine/MeshPreprocessor.h"

namespace qeva {

Shared<SurfaceMesh> MeshPreprocessor::getContent(const GeometricAudioMesh& mesh) const {
    std::lock_guard guard(poolLock_);
    return mesh.surfaceMesh;
}

Shared<SurfaceMesh> MeshPreprocessor::getRefreshedContent(const GeometricAudioMesh& mesh,
                                                          bool transmissionOn) const {
    std::lock_guard guard(poolLock_);
    if (mesh.surfaceMesh) mesh.surfaceMesh->refreshMaterials(settings_.bands, transmissionOn);
    return mesh.surfaceMesh;
}

void MeshPreprocessor::setContent(GeometricAudioMesh& mesh, Shared<SurfaceMesh> content) {
    std::lock_guard guard(poolLock_);
    mesh.surfaceMesh.swap(content);
}

} // namespace qeva
