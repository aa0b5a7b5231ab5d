#pragma once

#include "platform/ArrayList.h"
#include "platform/Shared.h"

namespace qeva {

struct SurfaceMesh;

/// Keeps alive the meshes that a copy of a scene points to. The thread that renews it may be the
/// audio thread, so a mesh that loses its last reference here is set aside instead of freed.
class MeshReferences {
public:
    /// Renews the list: `restart`, `add` for each mesh, `finish`. A mesh that comes in the same
    /// place as the last time costs a comparison.
    void restart() { count_ = 0; }
    void add(const Shared<SurfaceMesh>& mesh) {
        if (count_ == held_.size() || held_[count_] != mesh) replace(mesh);
        ++count_;
    }
    void finish();

    /// Holds what the other holds, and takes over what that has set aside.
    void takeFrom(MeshReferences& other);

    /// Frees what was set aside.
    void dropRetired() { retired_.clear(); }

private:
    void replace(const Shared<SurfaceMesh>& mesh);
    void retire(Shared<SurfaceMesh> mesh);

    ArrayList<Shared<SurfaceMesh>, uint32_t> held_;
    ArrayList<Shared<SurfaceMesh>, uint32_t> retired_;
    uint32_t count_ = 0;
};

} // namespace qeva
