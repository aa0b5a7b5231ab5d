/*
 * Turns a list of triangles into vertices, edges and faces that name each other by id, and back
 * again. Both ways of building end in connect, which stores the positions first and then one face
 * at a time, looking up or creating the edges along its sides. Deletion is a mark: NaN as a
 * vertex's x, or INVALID_ID as the first vertex of an edge or face. Loops that must skip such
 * entries ask isValid, and getMesh closes the gaps and tells the new ids in a remap.
 */
#include "geometry/simplification/ConnectedMesh.h"

#include <algorithm>
#include <numeric>

#include "geometry/simplification/VertexWelder.h"

namespace qeva::math {

namespace {

template <typename Items>
uint32_t countValid(const Items& items) {
    return uint32_t(
        std::count_if(items.begin(), items.end(), [](const auto& item) { return item.isValid(); }));
}

template <typename List>
bool holdsOnce(const List& list, uint32_t id) {
    return std::count(list.begin(), list.end(), id) == 1;
}

} // namespace

// The new vertex takes the old one's place in the order, so the winding stays. A face without the
// old vertex is left as it is, which collapseEdge relies on when it meets a face twice.
void ConnectedMesh::Face::replace(uint32_t vertex, uint32_t by) {
    for (uint32_t& corner : vertices.elements) {
        if (corner != vertex) continue;
        corner = by;
        return;
    }
}

// The first corner that isn't an end is taken, so the face has to hold both ends for this to be
// the opposite one. A deleted face gives INVALID_ID too.
uint32_t ConnectedMesh::Face::getCornerOpposite(const Edge& edge) const {
    for (uint32_t corner : vertices.elements)
        if (corner != edge.vertex0 && corner != edge.vertex1) return corner;
    return INVALID_ID;
}

void ConnectedMesh::buildMesh(const SimpleTriangleMesh& mesh, Remap* remap) {
    Remap identity;
    // The welder needs a remap to work on. If the caller gives none, each vertex names itself, 0,
    // 1, 2 and so on, and the result is dropped on return.
    if (!remap) {
        identity.resize(mesh.vertices.size());
        std::iota(identity.data(), identity.data() + identity.size(), 0);
        remap = &identity;
    }
    SimpleTriangleMesh welded;
    VertexWelder::compactMesh(mesh, *remap, welded);
    connect(welded);
}

void ConnectedMesh::buildMesh(const ConnectedMesh& source, Remap& remap) {
    // The copy has to be complete before connect clears the lists, because rebuildMesh passes this
    // very mesh as the source.
    SimpleTriangleMesh valid;
    source.getMesh(valid, remap);
    connect(valid);
}

void ConnectedMesh::rebuildMesh(Remap& remap) { buildMesh(*this, remap); }

void ConnectedMesh::connect(const SimpleTriangleMesh& mesh) {
    vertices.clear();
    edges.clear();
    faces.clear();
    // Resizing makes room here and adds no elements. With 1000 vertices and 2000 faces, a closed
    // surface has about 3000 edges, and there is room for 3150.
    vertices.resize(mesh.vertices.size());
    faces.resize(mesh.triangles.size());
    // A closed surface has as many edges as vertices and faces together, but for a few.
    edges.resize(uint32_t(1.05 * (double(vertices.capacity()) + faces.capacity())));

    // The vertices have to be there before the faces, since addEdge writes into the edge lists of
    // its ends.
    for (const Vector4& position : mesh.vertices) vertices.addNew()->position = position;
    for (uint32_t i = 0; i < mesh.triangles.size(); ++i) {
        // Faces are added in the order of the triangles to a list that was empty, so i is also the
        // new face's id.
        faces.addNew(Face{mesh.triangles[i], mesh.materials[i]});
        addFaceAdjacency(i, mesh.triangles[i]);
    }
}

void ConnectedMesh::getMesh(SimpleTriangleMesh& mesh, Remap& remap) const {
    mesh.vertices.clear();
    mesh.triangles.clear();
    mesh.materials.clear();
    mesh.vertices.resize(getValidVertexCount());
    mesh.triangles.resize(getValidFaceCount());
    mesh.materials.resize(mesh.triangles.capacity());

    remap.resize(vertices.size());
    for (uint32_t i = 0; i < vertices.size(); ++i) {
        // The size before adding is the id that the vertex is about to get. If the second of four
        // vertices is deleted, the remap reads 0, INVALID_ID, 1, 2. The faces need the finished
        // remap, so they follow in a loop of their own.
        remap[i] = vertices[i].isValid() ? mesh.vertices.size() : INVALID_ID;
        if (vertices[i].isValid()) mesh.vertices.addNew(vertices[i].position);
    }
    for (const Face& face : faces) {
        if (!face.isValid()) continue;
        const auto [a, b, c] = face.vertices.elements;
        mesh.triangles.addNew(Vector<uint32_t, 3>{remap[a], remap[b], remap[c]});
        mesh.materials.addNew(face.material);
    }
}

// Doesn't look for an edge that is there already, which addFaceAdjacency does first. The id goes
// into the lists of both ends, so findEdge can start from either.
uint32_t ConnectedMesh::addEdge(uint32_t a, uint32_t b) {
    const uint32_t id = edges.size();
    Edge& edge = *edges.addNew();
    edge.vertex0 = a;
    edge.vertex1 = b;
    for (uint32_t end : {a, b}) vertices[end].edges.add(id);
    return id;
}

void ConnectedMesh::addFaceAdjacency(uint32_t face, const Vector<uint32_t, 3>& corners) {
    // Corners 4, 7, 9 give the sides 4-7, 7-9 and 9-4. A neighbour wound the same way runs from 7
    // to 4 and still finds the first of them.
    for (size_t i = 0; i < 3; ++i) {
        const uint32_t from = corners[i], to = corners[(i + 1) % 3];
        uint32_t edge;
        if (!findEdge(from, to, edge)) edge = addEdge(from, to);
        edges[edge].faces.add(face);
    }
}

bool ConnectedMesh::findEdge(uint32_t a, uint32_t b, uint32_t& edge) const {
    for (uint32_t candidate : vertices[a].edges) {
        if (!edges[candidate].joins(a, b)) continue;
        edge = candidate;
        return true;
    }
    // The output keeps its old value here, so a caller must look at the result first.
    return false;
}

void ConnectedMesh::getVertexAdjacentFaces(uint32_t vertex, IdList& around) const {
    for (uint32_t edge : vertices[vertex].edges)
        for (uint32_t face : edges[edge].faces)
            if (!around.contains(face)) around.add(face);
}

void ConnectedMesh::getVertexAdjacentFacesWithDuplicates(uint32_t vertex, IdList& around) const {
    for (uint32_t edge : vertices[vertex].edges)
        for (uint32_t face : edges[edge].faces) around.add(face);
}

uint32_t ConnectedMesh::getValidVertexCount() const { return countValid(vertices); }
uint32_t ConnectedMesh::getValidEdgeCount() const { return countValid(edges); }
uint32_t ConnectedMesh::getValidFaceCount() const { return countValid(faces); }

Range<Vector4> ConnectedMesh::getVertexAABB() const {
    Range<Vector4> box = emptyBox();
    for (const Vertex& vertex : vertices)
        if (vertex.isValid() && !vertex.edges.isEmpty())
            grow(box, {vertex.position, vertex.position});
    return box;
}

Range<Vector4> ConnectedMesh::getFaceAABB() const {
    Range<Vector4> box = emptyBox();
    for (const Face& face : faces) {
        if (!face.isValid()) continue;
        for (uint32_t corner : face.vertices.elements)
            grow(box, {vertices[corner].position, vertices[corner].position});
    }
    return box;
}

void ConnectedMesh::invalidateDisconnectedVertices() {
    for (Vertex& vertex : vertices)
        if (vertex.edges.isEmpty()) vertex.position = deletedPosition();
}

void ConnectedMesh::applyTranslation(const Vector4& offset) {
    // Deleted vertices need no test: NaN plus anything is NaN, so the mark survives. The same goes
    // for scaling.
    for (Vertex& vertex : vertices) vertex.position += offset;
}

void ConnectedMesh::applyScale(const Vector4& scale) {
    for (Vertex& vertex : vertices) vertex.position *= scale;
}

void ConnectedMesh::applyTransform(const AffineTransform& transform) {
    for (Vertex& vertex : vertices) vertex.position = transform.transform(vertex.position);
}

bool ConnectedMesh::isConsistent() const {
    const auto isValidVertex = [&](uint32_t id) {
        return id < vertices.size() && vertices[id].isValid();
    };
    // This loop comes first because it proves that the edge ids held by valid vertices are in
    // range, and the later loops use them as indices. A deleted edge that is still listed at a
    // vertex fails here, since its ends are INVALID_ID.
    for (uint32_t v = 0; v < vertices.size(); ++v) {
        if (!vertices[v].isValid()) continue;
        for (uint32_t id : vertices[v].edges) {
            if (id >= edges.size() || !holdsOnce(vertices[v].edges, id)) return false;
            if (edges[id].vertex0 != v && edges[id].vertex1 != v) return false;
        }
    }
    for (uint32_t e = 0; e < edges.size(); ++e) {
        const Edge& edge = edges[e];
        if (!edge.isValid()) continue;
        if (edge.vertex0 == edge.vertex1) return false;
        for (uint32_t end : {edge.vertex0, edge.vertex1}) {
            // Another edge between the same vertices might be found first.
            uint32_t found;
            // The vertex is tested before findEdge uses it as an index. The search runs from both
            // ends, so the edge has to be in both lists.
            if (!isValidVertex(end) || !findEdge(end, edge.getOtherEnd(end), found) || found != e)
                return false;
        }
        for (uint32_t id : edge.faces) {
            if (id >= faces.size() || !holdsOnce(edge.faces, id)) return false;
            if (!faces[id].contains(edge.vertex0) || !faces[id].contains(edge.vertex1))
                return false;
        }
    }
    for (uint32_t f = 0; f < faces.size(); ++f) {
        if (!faces[f].isValid()) continue;
        const auto [a, b, c] = faces[f].vertices.elements;
        if (a == b || b == c || c == a) return false;
        for (uint32_t corner : {a, b, c}) {
            if (!isValidVertex(corner)) return false;
            // A triangle has two sides at each corner, so exactly two of the edges there must list
            // it.
            const auto& around = vertices[corner].edges;
            const auto listsFace = [&](uint32_t edge) { return edges[edge].faces.contains(f); };
            if (std::count_if(around.begin(), around.end(), listsFace) != 2) return false;
        }
    }
    return true;
}

bool ConnectedMesh::isClosedManifold() const {
    // Looks at edges alone: a mesh without any passes, and so do two closed surfaces that touch in
    // a single vertex.
    return std::all_of(edges.begin(), edges.end(), [&](const Edge& edge) {
        const auto isValidFace = [&](uint32_t face) { return faces[face].isValid(); };
        return !edge.isValid() ||
               std::count_if(edge.faces.begin(), edge.faces.end(), isValidFace) == 2;
    });
}

} // namespace qeva::math
