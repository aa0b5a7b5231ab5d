/*
 * Changes the connections of a mesh in place: a collapse merges two vertices, a flip turns an edge
 * within its two triangles, and edges that join the same vertices become one. The same fact is
 * stored in several places, as corners of faces, faces of edges and edges of vertices, and an edit
 * has to bring them back into agreement before it returns. What vanishes is only marked, so the
 * ids of the rest stay as they are.
 */
#include <algorithm>

#include "geometry/simplification/ConnectedMesh.h"

namespace qeva::math {

uint32_t ConnectedMesh::collapseEdge(uint32_t edge, const Vector4& target) {
    const uint32_t gone = edges[edge].vertex0, kept = edges[edge].vertex1;
    vertices[kept].position = target;

    uint32_t removedFaces = 0;
    const auto remove = [&](Face& face) {
        face.vertices = {INVALID_ID, INVALID_ID, INVALID_ID};
        ++removedFaces;
    };
    // The edge's own faces are marked first, so that the walk around the vanishing vertex sees
    // which other edges have lost a face.
    for (uint32_t face : edges[edge].faces) remove(faces[face]);

    // Edges that lose a face now run beside another one to the kept vertex, which takes over the
    // faces that are left to them.
    IdList handedOver;
    for (uint32_t id : vertices[gone].edges) {
        Edge& moved = edges[id];
        bool hasLostFace = false;
        for (uint32_t f : moved.faces) {
            Face& face = faces[f];
            if (face.isValid()) {
                // A face met again through its second edge has had its corner replaced already. It
                // holds the kept vertex but no longer the gone one, so it isn't removed by
                // mistake.
                if (face.contains(gone) && face.contains(kept))
                    remove(face);
                else
                    face.replace(gone, kept);
            }
            hasLostFace |= !face.isValid();
        }
        if (hasLostFace) {
            // Only the other end's list changes here. The one that the loop walks is cleared after
            // the loop.
            vertices[moved.getOtherEnd(gone)].edges.remove(id);
            for (uint32_t face : moved.faces)
                if (faces[face].isValid()) handedOver.add(face);
            moved = Edge{};
        } else {
            (moved.vertex0 == gone ? moved.vertex0 : moved.vertex1) = kept;
            vertices[kept].edges.add(id);
        }
    }

    // Say (gone, kept, c) vanishes and (gone, c, x) lies behind it. Edge gone-c is deleted, while
    // kept-c drops the first face and takes over the second, so it has two again. Removed faces
    // hold both gone and kept, so their sides all lie at one of the two, and no edge farther away
    // needs cleaning.
    for (uint32_t id : vertices[kept].edges) {
        Edge& around = edges[id];
        const uint32_t faceCount = around.faces.size();
        for (uint32_t i = 0; i < around.faces.size();) {
            if (faces[around.faces[i]].isValid())
                ++i;
            else
                around.faces.removeAt(i);
        }
        if (around.faces.size() == faceCount) continue;
        for (uint32_t face : handedOver)
            if (faces[face].contains(around.getOtherEnd(kept)) && !around.faces.contains(face))
                around.faces.add(face);
    }

    vertices[gone].position = deletedPosition();
    vertices[gone].edges.clear();
    return removedFaces;
}

void ConnectedMesh::flipEdge(uint32_t edge, uint32_t c, uint32_t d) {
    const uint32_t a = edges[edge].vertex0, b = edges[edge].vertex1;
    const uint32_t first = edges[edge].faces[0], second = edges[edge].faces[1];
    // Triangles (a, b, c) and (b, a, d) become (a, d, c) and (b, c, d), wound as before. With c
    // and d exchanged, a triangle would get the same corner twice.
    faces[first].replace(b, d);
    faces[second].replace(a, c);

    // Two sides of the quad change from one triangle to the other.
    const auto handOver = [&](uint32_t from, uint32_t to, uint32_t face, uint32_t by) {
        uint32_t side;
        if (!findEdge(from, to, side)) return;
        auto& around = edges[side].faces;
        std::replace(around.begin(), around.end(), face, by);
    };
    // Sides a-c and b-d stay with their triangles, and the turned edge keeps its id and both
    // faces.
    handOver(b, c, first, second);
    handOver(a, d, second, first);

    for (uint32_t end : {a, b}) vertices[end].edges.remove(edge);
    for (uint32_t end : {c, d}) vertices[end].edges.add(edge);
    edges[edge].vertex0 = c;
    edges[edge].vertex1 = d;
}

uint32_t ConnectedMesh::removeDuplicateEdges(uint32_t edge) {
    const uint32_t a = edges[edge].vertex0, b = edges[edge].vertex1;
    // A copy, because the loop removes edges from the vertex's own list.
    const IdList around = vertices[a].edges;
    uint32_t count = 0;
    for (uint32_t id : around) {
        if (id == edge || !edges[id].joins(a, b)) continue;
        for (uint32_t end : {a, b}) vertices[end].edges.remove(id);
        for (uint32_t face : edges[id].faces)
            if (!edges[edge].faces.contains(face)) edges[edge].faces.add(face);
        edges[id] = Edge{};
        ++count;
    }
    return count;
}

uint32_t ConnectedMesh::removeDuplicateEdges() {
    uint32_t count = 0;
    // Of several duplicates the lowest id survives, since it is reached first. Merged ones must be
    // skipped: their ends are INVALID_ID, which is no index.
    for (uint32_t edge = 0; edge < edges.size(); ++edge)
        if (edges[edge].isValid()) count += removeDuplicateEdges(edge);
    return count;
}

} // namespace qeva::math
