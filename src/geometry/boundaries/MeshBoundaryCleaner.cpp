/*
 * Filters a list of boundaries in place, in up to three passes: edges with a reflex angle, then
 * short boundaries, then edges beside a face without area. Length is therefore measured after
 * reflex edges have gone but before degenerate ones go, so the last pass can leave a boundary
 * shorter than the minimum.
 */
#include "geometry/boundaries/MeshBoundaryCleaner.h"

#include <numbers>

namespace qeva::math {

void MeshBoundaryCleaner::cleanBoundaries(const ConnectedMesh& mesh, const Parameters& parameters,
                                          MeshBoundaryList& boundaries) {
    // Edges at a border of the mesh stay: they have no angle.
    const auto dropEdges = [&](auto condition) {
        removeIf(boundaries, [&](MeshBoundary& boundary) {
            removeIf(boundary, [&](uint32_t edge) {
                // The face count is tested first, so a condition may rely on two faces, as the use
                // of faces[0] and faces[1] below does.
                return mesh.edges[edge].faces.size() >= 2 && condition(edge);
            });
            return boundary.isEmpty();
        });
    };

    if (parameters.dropReflex)
        dropEdges([&](uint32_t edge) {
            return mesh.getManifoldEdgeInsideAngle(edge) > std::numbers::pi_v<float>;
        });
    if (parameters.dropShort && parameters.minLength > 0.0f)
        removeIf(boundaries, [&](const MeshBoundary& boundary) {
            return mesh.getBoundaryLength(boundary) < parameters.minLength;
        });
    if (parameters.dropDegenerate)
        dropEdges([&](uint32_t edge) {
            const auto isDegenerate = [&](uint32_t face) {
                const Vector4 normal = mesh.getFaceNormal(face);
                return dot3(normal, normal) == 0.0f;
            };
            const auto& faces = mesh.edges[edge].faces;
            return isDegenerate(faces[0]) || isDegenerate(faces[1]);
        });
}

} // namespace qeva::math
