#pragma once

#include "geometry/boundaries/MeshBoundaryList.h"

namespace qeva::math {

/// Splits boundaries where there are gaps between their edges, and where they bend.
class MeshBoundarySplitter {
public:
    /// In mesh units.
    struct Parameters {
        /// Edges closer than this belong together.
        float maxGap = 0.0f;
        /// A boundary is split at a bend only if it and its cylinder are at least this long, and
        /// the cylinder's radius is at least this share of its length.
        float minLength = 0.0f;
        float minRadiusRatio = 0.0f;
        bool splitGaps = false;
        bool splitCurves = false;
    };

    /// Appends the pieces to the output. Bends also split what it held before. The two lists
    /// mustn't be the same.
    static void splitBoundaries(const ConnectedMesh& mesh, const Parameters& parameters,
                                const MeshBoundaryList& input, MeshBoundaryList& output);
    /// The same for gaps alone.
    static void splitBoundaryGaps(const ConnectedMesh& mesh, const Parameters& parameters,
                                  const MeshBoundaryList& input, MeshBoundaryList& output);
    /// Splits at bends, in place.
    static void splitBoundaryCurves(const ConnectedMesh& mesh, const Parameters& parameters,
                                    MeshBoundaryList& boundaries);
};

} // namespace qeva::math
