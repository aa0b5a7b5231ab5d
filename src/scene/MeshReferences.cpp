/*
 * Renews a list of counted mesh references place by place, and moves a reference that proves to be
 * the last one to a second list, where the mesh lives on until `dropRetired`.
 */
#include "scene/MeshReferences.h"

namespace qeva {

void MeshReferences::finish() {
    while (held_.size() > count_) retire(held_.removeLast());
    // Makes room ahead of the next pass, in which the held meshes may be retired.
    retired_.resize(held_.capacity());
}

void MeshReferences::takeFrom(MeshReferences& other) {
    restart();
    for (const Shared<SurfaceMesh>& mesh : other.held_) add(mesh);
    finish();
    while (!other.retired_.isEmpty()) retire(other.retired_.removeLast());
}

void MeshReferences::replace(const Shared<SurfaceMesh>& mesh) {
    if (count_ == held_.size())
        held_.addNew(mesh);
    else
        retire(std::exchange(held_[count_], mesh));
}

// A count of 1 means that only the parameter still holds the mesh. With more holders, letting it
// go here frees nothing.
void MeshReferences::retire(Shared<SurfaceMesh> mesh) {
    if (mesh.use_count() == 1) retired_.addNew(std::move(mesh));
}

} // namespace qeva
