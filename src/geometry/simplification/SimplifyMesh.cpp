/*
 * Welds vertices, links the triangles into a connected mesh, collapses edges there and writes the
 * result back. Welding must come first: without common vertices each triangle would be an island
 * of open borders, which stay put.
 */
#include "geometry/simplification/SimplifyMesh.h"

#include <algorithm>

#include "geometry/simplification/EdgeCollapser.h"
#include "geometry/simplification/VertexWelder.h"

namespace qeva::math {

namespace {

constexpr float maxWeldMetres = 0.001f;

// At 0.01 m per unit, 0.001 m become 0.1 units. The sign of the scale doesn't matter, and a
// quotient that overflows ends at FLT_MAX.
float toMeshUnits(float metres, float metresPerUnit) {
    return metresPerUnit == 0 ? metres : std::min(metres / std::abs(metresPerUnit), FLT_MAX);
}

} // namespace

void simplifyMesh(SimpleTriangleMesh& mesh, float maxErrorMetres, float metresPerUnit,
                  ThreadPool* helpers) {
    maxErrorMetres = std::max(maxErrorMetres, 0.0f);

    VertexWelder::Parameters welding;
    welding.tolerance = toMeshUnits(std::min(maxWeldMetres, maxErrorMetres), metresPerUnit);
    welding.threadPool = helpers;
    ConnectedMesh::Remap remap;
    VertexWelder::weld(mesh.vertices, welding, remap);

    ConnectedMesh connected;
    connected.buildMesh(mesh, &remap);
    mesh = {}; // or the result would keep the room of all that was uploaded

    EdgeCollapser::Parameters collapsing;
    collapsing.maxError = toMeshUnits(maxErrorMetres, metresPerUnit);
    collapsing.threadPool = helpers;
    EdgeCollapser(collapsing, connected).collapseEdges();
    connected.getMesh(mesh, remap);
}

} // namespace qeva::math
