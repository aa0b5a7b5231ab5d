#pragma once

#include "geometry/simplification/ConnectedMesh.h"

namespace qeva::math {

/// Edges of a mesh along which its surface bends, such as those around a doorway, in any order.
using MeshBoundary = ConnectedMesh::IdList;
using MeshBoundaryList = ArrayList<MeshBoundary, uint32_t>;

/// Removes edges from a boundary, or boundaries from a list. The last one moves into each free
/// place.
template <typename List, typename Condition>
void removeIf(List& list, Condition condition) {
    for (uint32_t i = 0; i < list.size();) {
        if (condition(list[i]))
            list.removeAt(i);
        else
            ++i;
    }
}

} // namespace qeva::math
