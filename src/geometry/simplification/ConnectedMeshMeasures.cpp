/*
 * Measures directions, angles and lengths at a face, a vertex, an edge or a chain of edges,
 * without changing the mesh. Face normals follow from the winding, and the other normals and the
 * inside angle build on them. A single edge and a chain each find a length, a direction and two
 * normals in their own way, and then leave the mean normal and the tangents to
 * getManifoldEdgeTangents, which therefore comes last. Ids serve as indices without a check, so
 * they must not belong to anything deleted.
 */
#include <numbers>

#include "geometry/simplification/BoundaryCylinder.h"
#include "geometry/simplification/ConnectedMesh.h"

namespace qeva::math {

namespace {

int sign(float x) { return (x > 0.0f) - (x < 0.0f); }

} // namespace

Vector4 ConnectedMesh::getFaceNormal(uint32_t face) const {
    // Corners (0, 0, 0), (1, 0, 0) and (0, 1, 0) give (0, 0, 1): seen from the tip of the normal,
    // they run anticlockwise.
    const auto [a, b, c] = faces[face].vertices.elements;
    const Vector4 origin = vertices[a].position;
    return normalize(cross(vertices[b].position - origin, vertices[c].position - origin));
}

Vector4 ConnectedMesh::getVertexNormal(uint32_t vertex) const {
    IdList around;
    getVertexAdjacentFaces(vertex, around);
    Vector4 sum;
    for (uint32_t face : around) {
        Vector4 sides[2];
        size_t count = 0;
        for (uint32_t corner : faces[face].vertices.elements)
            if (corner != vertex)
                sides[count++] = normalize(vertices[corner].position - vertices[vertex].position);
        // With the angle as weight, it doesn't matter how a flat side is cut: two triangles of 45°
        // each at a cube's corner count as much as one of 90°.
        sum += getFaceNormal(face) * angleBetween(sides[0], sides[1]);
    }
    return normalize(sum);
}

ConnectedMesh::EdgeVectors ConnectedMesh::getManifoldEdgeVectors(uint32_t id) const {
    const Edge& edge = edges[id];
    const Vector4 along = vertices[edge.vertex1].position - vertices[edge.vertex0].position;
    EdgeVectors vectors;
    vectors.length = length(along);
    vectors.direction = normalize(along);
    for (uint32_t i : {0, 1}) vectors.normals[i] = getFaceNormal(edge.faces[i]);
    getManifoldEdgeTangents(vectors);
    return vectors;
}

void ConnectedMesh::getManifoldEdgeTangents(EdgeVectors& vectors) {
    const Vector4 direction = vectors.direction;
    Vector4 mean = normalize(vectors.normals[0] + vectors.normals[1]);
    // The faces of a folded sheet have no mean normal.
    if (dot3(mean, mean) == 0.0f) mean = normalize(cross(vectors.normals[0], direction));
    // Takes out the part along the edge. The normals of a single edge's faces have none, but those
    // of a chain needn't be at right angles to its axis.
    vectors.meanNormal = normalize(mean - direction * dot3(mean, direction));

    const Vector4 side = cross(direction, vectors.meanNormal);
    // The cross product leaves the tangent's sign open, so it is made to lean to the same side as
    // its normal. On a ridge along z with normals (0.6, 0.8, 0) and (-0.6, 0.8, 0), the side is
    // (-1, 0, 0) and the tangents are (0.8, -0.6, 0) and (-0.8, -0.6, 0), down both slopes.
    for (size_t i : {0, 1}) {
        const Vector4 tangent = normalize(cross(vectors.normals[i], direction));
        const bool agrees = sign(dot3(side, tangent)) == sign(dot3(side, vectors.normals[i]));
        vectors.tangents[i] = agrees ? tangent : -tangent;
    }
}

ConnectedMesh::EdgeVectors ConnectedMesh::getManifoldBoundaryVectors(const IdList& chain,
                                                                     Cylinder& cylinder) const {
    EdgeVectors vectors;
    cylinder = getBoundaryCylinder(*this, chain);
    vectors.length = length(cylinder.end - cylinder.start);
    vectors.direction = normalize(cylinder.end - cylinder.start);

    // Edges may run either way, so each normal joins the side whose mean it agrees with.
    Vector4 sums[2];
    for (uint32_t edge : chain) {
        if (edges[edge].faces.size() < 2) continue;
        Vector4 normals[2];
        for (uint32_t i : {0, 1}) normals[i] = getFaceNormal(edges[edge].faces[i]);
        // Points to the running means, which are still zero at the first edge with two faces. Both
        // sums are 0 then, nothing is swapped, and that edge decides which side is which for those
        // that follow.
        const Vector4* means = vectors.normals;
        const float straight = dot3(normals[0], means[0]) + dot3(normals[1], means[1]);
        const float crossed = dot3(normals[1], means[0]) + dot3(normals[0], means[1]);
        if (straight < crossed) std::swap(normals[0], normals[1]);
        for (size_t i : {0, 1}) {
            sums[i] += normals[i];
            vectors.normals[i] = normalize(sums[i]);
        }
    }
    getManifoldEdgeTangents(vectors);
    return vectors;
}

float ConnectedMesh::getManifoldEdgeInsideAngle(uint32_t id) const {
    const Edge& edge = edges[id];
    const Vector4 origin = vertices[edge.vertex0].position;
    const Vector4 direction = normalize(vertices[edge.vertex1].position - origin);
    Vector4 intoFace[2];
    for (uint32_t i : {0, 1}) {
        const uint32_t corner = faces[edge.faces[i]].getCornerOpposite(edge);
        const Vector4 side = normalize(vertices[corner].position - origin);
        // Without its part along the edge, the side points straight away from the edge into the
        // face, so the angle doesn't depend on where along the edge the corner lies.
        intoFace[i] = normalize(side - direction * dot3(side, direction));
    }
    const float angle = angleBetween(intoFace[0], intoFace[1]);
    // The angle between two directions is at most π and can't tell a ridge from a valley. If the
    // first face rises in front of the second, the inside is the larger part: a cube's edge has
    // π/2, the inner edge of an L-shaped block 3π/2.
    const bool isConcave = dot3(intoFace[0], getFaceNormal(edge.faces[1])) > 0.0f;
    return isConcave ? 2.0f * std::numbers::pi_v<float> - angle : angle;
}

float ConnectedMesh::getManifoldEdgeOutsideAngle(uint32_t edge) const {
    return 2.0f * std::numbers::pi_v<float> - getManifoldEdgeInsideAngle(edge);
}

float ConnectedMesh::getBoundaryLength(const IdList& chain) const {
    float sum = 0.0f;
    for (uint32_t edge : chain)
        sum +=
            length(vertices[edges[edge].vertex1].position - vertices[edges[edge].vertex0].position);
    return sum;
}

} // namespace qeva::math
