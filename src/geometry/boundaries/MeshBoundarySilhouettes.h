#pragma once

#include "geometry/Geometry.h"
#include "geometry/boundaries/MeshBoundaryList.h"
#include "math/Random.h"
#include "platform/ThreadPool.h"

namespace qeva::math {

/// Keeps those edges of boundaries that sound bends around (diffraction edges): from both faces of
/// such an edge the way out is free.
///
/// Random rays tell. They start all along the edge and leave each face anywhere between along it
/// and, by as much as the surface bends, away from it. They tell nothing of edges where it bends
/// inwards, which `MeshBoundaryCleaner` drops.
class MeshBoundarySilhouettes {
public:
    /// Lengths are in mesh units and angles in degrees.
    struct Parameters {
        /// How far a ray along its face looks for obstacles. One that turns away from the face
        /// looks farther: to the same distance along the face, but no farther than the far
        /// distance.
        float nearDistance = 0.0f;
        float farDistance = 0.0f;
        /// Of the rays at each face, the share that must get away.
        float freeFraction = 0.0f;
        /// There is one ray for each such piece of the edge and of its bend.
        float lengthStep = 0.0f;
        float angleStep = 0.0f;
        /// Between the rays that lean farthest towards one end of the edge and the other.
        float spread = 0.0f;
        /// Between a face and where its rays start.
        float offset = 0.0f;
        /// For each face.
        uint64_t minRays = 0;
        uint64_t maxRays = 0;

        /// Helps with 100 boundaries or more.
        ThreadPool* threadPool = nullptr;
        /// 0 for one on each thread.
        uint64_t jobCount = 0;
    };

    /// What each job has of its own. It always starts from the same state, so that results repeat.
    struct ThreadLocalData {
        Random<float, Xoroshiro128Plus> random{42};
    };

    /// Also removes the boundaries of which nothing is left.
    static void findSilhouettes(const ConnectedMesh& mesh, const Geometry& geometry,
                                const Parameters& parameters, MeshBoundaryList& boundaries);
    static void removeNonSilhouetteEdges(const ConnectedMesh& mesh, const Geometry& geometry,
                                         const Parameters& parameters, MeshBoundary& boundary,
                                         ThreadLocalData& local);
};

} // namespace qeva::math
