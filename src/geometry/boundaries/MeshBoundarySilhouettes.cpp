/*
 * Decides with random rays which edges stay in their boundaries, and edits the boundaries in
 * place. For one edge, Surroundings measures how far the surface bends, derives a number of rays
 * from that and the edge's length, and counts the rays that get away from each face.
 * findSilhouettes divides the boundaries among jobs, each with its own range and random state, so
 * that they need no locks. Mesh and geometry are only read.
 */
#include "geometry/boundaries/MeshBoundarySilhouettes.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numbers>

#include "platform/ParallelFor.h"

namespace qeva::math {

namespace {

constexpr float radiansPerDegree = std::numbers::pi_v<float> / 180.0f;

/// Looks around one edge.
class Surroundings {
public:
    Surroundings(const ConnectedMesh& mesh, const Geometry& geometry,
                 const MeshBoundarySilhouettes::Parameters& parameters, uint32_t edge)
        : geometry_(geometry),
          parameters_(parameters),
          start_(mesh.vertices[mesh.edges[edge].vertex0].position),
          edge_(mesh.getManifoldEdgeVectors(edge)) {
        // Tangents that point in opposite directions give a bend of 0, and those at a right angle
        // one of 90 degrees. The clamp keeps rounding from pushing the cosine out of the range of
        // acos.
        const float cosine = -dot3(edge_.tangents[0], edge_.tangents[1]);
        bend_ = std::acos(std::clamp(cosine, -1.0f, 1.0f));
        // When both faces lie in one plane, their tangents may point the same way or opposite ones.
        isFlat_ = cosine > 0.999999f || bend_ >= 3.1415923f;
    }

    bool isSilhouette(Random<float, Xoroshiro128Plus>& random) const {
        if (isFlat_) return true;
        // In doubles, which hold any count.
        const double fewest = std::max<double>(parameters_.minRays, 1.0);
        const double most = std::max<double>(parameters_.maxRays, 1.0);
        const float angleStep = std::clamp(parameters_.angleStep, FLT_EPSILON, 180.0f);
        // Steps along the bend times steps along the edge: a bend of 90 degrees in steps of 30, on
        // an edge of length 2 in steps of 0.5, wants 3 * 4 = 12 rays. Steps of 0 are raised to a
        // tiny value, and the huge count that follows is capped by the maximum.
        const double wanted = double(bend_) / (angleStep * radiansPerDegree) * edge_.length /
                              std::max(parameters_.lengthStep, FLT_EPSILON);
        const double rays = std::ceil(std::min(std::max(wanted, fewest), most));
        const double share = std::clamp(parameters_.freeFraction, FLT_MIN, 1.0f);
        const double needed = std::max(fewest, std::ceil(rays * share));

        const auto isFree = [&](size_t face) {
            double escaped = 0.0;
            // Stops once enough rays have escaped, so how many random numbers an edge uses up
            // depends on what its rays meet.
            for (double ray = 0.0; ray < rays && escaped < needed; ++ray)
                escaped += escapes(face, random);
            return escaped >= needed;
        };
        // The second face costs rays only if the first one is free.
        return isFree(0) && isFree(1);
    }

private:
    /// Whether a random ray from one of the faces meets nothing.
    bool escapes(size_t face, Random<float, Xoroshiro128Plus>& random) const {
        const Vector4 normal = edge_.normals[face];
        const Vector4 place = start_ + edge_.direction * (random.next() * edge_.length);
        const float widest =
            std::sin(std::clamp(0.5f * parameters_.spread, 0.0f, 90.0f) * radiansPerDegree);
        // The sine of the ray's lean towards an end of the edge. A spread of 60 degrees allows 30
        // each way, so it stays within 0.5. The matching cosine scales the rest of the direction,
        // which gives it unit length.
        const float alongEdge = (2.0f * random.next() - 1.0f) * widest;
        const float acrossEdge = std::sqrt(1.0f - alongEdge * alongEdge);
        const float angle = random.next() * bend_;

        GeometryRay ray;
        ray.origin = place + normal * std::max(parameters_.offset, 0.0f);
        // At an angle of 0 the ray runs along the face, away from the edge; greater angles lift it
        // towards the normal.
        ray.direction = normalize(
            edge_.direction * alongEdge +
            (normal * std::sin(angle) + edge_.tangents[face] * std::cos(angle)) * acrossEdge);
        const float near = std::max(parameters_.nearDistance, 0.0f);
        // At 60 degrees a near distance of 1 becomes 2, unless the far distance is less. The floor
        // of 0.01 covers angles around and beyond 90 degrees, where the cosine reaches 0 or turns
        // negative.
        ray.tMax = std::min(std::max(parameters_.farDistance, near),
                            near / std::max(std::cos(angle), 0.01f));
        geometry_.intersectRayAnyHit(&geometry_, &ray);
        return !ray.hasHit();
    }

    const Geometry& geometry_;
    const MeshBoundarySilhouettes::Parameters& parameters_;
    const Vector4 start_;
    const ConnectedMesh::EdgeVectors edge_;
    /// Between the two faces, in radians.
    float bend_;
    bool isFlat_;
};

} // namespace

void MeshBoundarySilhouettes::findSilhouettes(const ConnectedMesh& mesh, const Geometry& geometry,
                                              const Parameters& parameters,
                                              MeshBoundaryList& boundaries) {
    const uint64_t count = boundaries.size();
    uint64_t jobs = 1;
    if (parameters.threadPool && parameters.threadPool->getThreadCount() > 0 && count >= 100)
        jobs = std::min(
            parameters.jobCount ? parameters.jobCount : parameters.threadPool->getThreadCount(),
            count);
    // Rounded up, so that no boundary is left over: 250 boundaries in 8 jobs make shares of 32,
    // and the last job gets 26. Jobs whose range would start past the end do nothing.
    const uint64_t share = (count + jobs - 1) / jobs;
    parallelFor(jobs > 1 ? parameters.threadPool : nullptr, jobs, [&](size_t job) {
        ThreadLocalData local;
        for (uint64_t i = job * share; i < std::min((job + 1) * share, count); ++i)
            removeNonSilhouetteEdges(mesh, geometry, parameters, boundaries[uint32_t(i)], local);
    });
    // Has to wait until the jobs are done, since it moves boundaries that they reach by index.
    removeIf(boundaries, [](const MeshBoundary& boundary) { return boundary.isEmpty(); });
}

void MeshBoundarySilhouettes::removeNonSilhouetteEdges(const ConnectedMesh& mesh,
                                                       const Geometry& geometry,
                                                       const Parameters& parameters,
                                                       MeshBoundary& boundary,
                                                       ThreadLocalData& local) {
    removeIf(boundary, [&](uint32_t edge) {
        // Edges with any other number of faces stay untested, as the test needs exactly two sides.
        return mesh.edges[edge].faces.size() == 2 &&
               !Surroundings(mesh, geometry, parameters, edge).isSilhouette(local.random);
    });
}

} // namespace qeva::math
