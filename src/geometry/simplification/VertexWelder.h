#pragma once

#include "geometry/simplification/ConnectedMesh.h"
#include "platform/ThreadPool.h"

namespace qeva::math {

/// Finds the vertices that lie in the same place. Games repeat a vertex for each face that it
/// belongs to, and only common vertices connect the faces to a surface.
class VertexWelder {
public:
    using Vertices = ArrayList<Vector4, uint32_t>;
    using Remap = ConnectedMesh::Remap;

    struct Parameters {
        /// Vertices closer than this are welded; of 0 or less, only those in exactly one place.
        float tolerance = 0.0f;
        ThreadPool* threadPool = nullptr;
        /// The pool helps with more vertices than this.
        uint32_t parallelThreshold = 131072;
    };

    /// Names for each vertex an earlier one that it is welded to, or itself. Earlier ones may be
    /// welded to others in turn.
    static void weld(const Vertices& vertices, const Parameters& parameters, Remap& remap);

    /// Writes each group of welded vertices as one, in the place of its first. Drops triangles that
    /// name a missing vertex, one whose position isn't finite, or one vertex twice; the others stay
    /// wound as they were. Triangles beyond the end of the list of materials have INVALID_ID.
    ///
    /// The remap then leads from the vertices of the input to those of the output.
    static void compactMesh(const SimpleTriangleMesh& input, Remap& remap,
                            SimpleTriangleMesh& output);
};

} // namespace qeva::math
