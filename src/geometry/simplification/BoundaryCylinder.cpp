/*
 * Fits a cylinder around the vertices of some edges in two passes. The first finds the extreme
 * vertices along the three axes and takes the two farthest apart as the ends; the second widens
 * the radius to the vertex farthest from the line through them. Only those six candidates are
 * compared, so two other vertices may be farther apart.
 */
#include "geometry/simplification/BoundaryCylinder.h"

#include <algorithm>

namespace qeva::math {

Cylinder getBoundaryCylinder(const ConnectedMesh& mesh, const ConnectedMesh::IdList& edges) {
    if (edges.isEmpty()) return {};
    const auto position = [&](uint32_t vertex) { return mesh.vertices[vertex].position; };
    const ConnectedMesh::Edge& first = mesh.edges[edges[0]];
    if (edges.size() == 1) return {position(first.vertex0), position(first.vertex1), 1e-6f};

    const auto forEachEnd = [&](auto visit) {
        for (uint32_t edge : edges)
            for (uint32_t end : {mesh.edges[edge].vertex0, mesh.edges[edge].vertex1})
                visit(position(end));
    };
    // The lowest and the highest along each axis.
    Vector4 outermost[6];
    // Starting from a real vertex leaves no candidate unset, even where all vertices share a
    // coordinate.
    std::fill_n(outermost, 6, position(first.vertex0));
    forEachEnd([&](Vector4 p) {
        for (size_t axis = 0; axis < 3; ++axis) {
            if (p[axis] < outermost[2 * axis][axis]) outermost[2 * axis] = p;
            if (p[axis] > outermost[2 * axis + 1][axis]) outermost[2 * axis + 1] = p;
        }
    });

    Cylinder cylinder{outermost[0], outermost[1], 0.0f};
    for (size_t i = 0; i < 6; ++i)
        for (size_t j = i + 1; j < 6; ++j)
            if (distance(outermost[i], outermost[j]) > distance(cylinder.start, cylinder.end))
                cylinder = {outermost[i], outermost[j], 0.0f};

    const Vector4 axis = normalize(cylinder.end - cylinder.start);
    forEachEnd([&](Vector4 p) {
        // Taking away the part along the axis leaves the offset at right angles to it.
        const Vector4 across = p - cylinder.start - axis * dot3(p - cylinder.start, axis);
        cylinder.radius = std::max(cylinder.radius, length(across));
    });
    return cylinder;
}

} // namespace qeva::math
