#pragma once

#include "geometry/boundaries/MeshBoundaryList.h"

namespace qeva::math {

/// Drops what nobody wants from boundaries, and those of which nothing is left.
class MeshBoundaryCleaner {
public:
    struct Parameters {
        /// Shorter boundaries are dropped, if that is wanted. In mesh units.
        float minLength = 0.0f;
        bool dropShort = false;
        /// Edges where the surface bends inwards, such as those between a wall and the floor.
        bool dropReflex = false;
        /// Edges beside a face without an area, whose angle means nothing.
        bool dropDegenerate = false;
    };

    static void cleanBoundaries(const ConnectedMesh& mesh, const Parameters& parameters,
                                MeshBoundaryList& boundaries);
};

} // namespace qeva::math
