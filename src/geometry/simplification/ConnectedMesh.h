#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

#include "geometry/Range.h"
#include "geometry/SimpleTriangleMesh.h"
#include "math/AffineTransform.h"
#include "platform/PODArray.h"
#include "platform/ShortPODList.h"

namespace qeva::math {

struct Cylinder;

/// Triangles that know their neighbours, so that they can be edited in place.
///
/// Vertices, edges and faces are known by their places in the lists. Deleted ones keep their places
/// and are only marked: ids stay valid until the mesh is rebuilt.
class ConnectedMesh {
public:
    static constexpr uint32_t INVALID_ID = 0xFFFFFFFF;

    /// Edges at a vertex, faces around it, or the edges of a boundary.
    using IdList = ShortPODList<uint32_t, uint32_t, 9>;
    /// For each vertex of one mesh, its id in another.
    using Remap = PODArray<uint32_t, 1, uint32_t>;

    struct Vertex {
        bool isValid() const { return !std::isnan(position.x()); }

        Vector4 position;
        IdList edges;
    };

    struct Edge {
        bool isValid() const { return vertex0 != INVALID_ID; }
        bool joins(uint32_t a, uint32_t b) const {
            return (vertex0 == a && vertex1 == b) || (vertex0 == b && vertex1 == a);
        }
        uint32_t getOtherEnd(uint32_t end) const { return vertex0 == end ? vertex1 : vertex0; }

        uint32_t vertex0 = INVALID_ID;
        uint32_t vertex1 = INVALID_ID;
        /// One at a border of the mesh, two inside a surface, more where surfaces meet.
        ShortPODList<uint32_t, uint32_t, 3> faces;
    };

    struct Face {
        bool isValid() const { return vertices[0] != INVALID_ID; }
        bool contains(uint32_t vertex) const {
            return vertices[0] == vertex || vertices[1] == vertex || vertices[2] == vertex;
        }
        void replace(uint32_t vertex, uint32_t by);
        /// The corner that isn't an end of the edge.
        uint32_t getCornerOpposite(const Edge& edge) const;

        /// In the order in which the face is wound.
        Vector<uint32_t, 3> vertices{INVALID_ID, INVALID_ID, INVALID_ID};
        uint32_t material = INVALID_ID;
    };

    // Building and export. What was there before is replaced.

    /// Drops faces that name a missing vertex, one whose position isn't finite, or one vertex
    /// twice. Faces beyond the end of the list of materials have none.
    ///
    /// The remap, if given, names for each vertex the earlier one that it was welded to, or itself.
    /// It becomes the way from the vertices of `mesh` to those of this one.
    void buildMesh(const SimpleTriangleMesh& mesh, Remap* remap = nullptr);
    /// Copies what isn't deleted. Deleted vertices get INVALID_ID in the remap.
    void buildMesh(const ConnectedMesh& source, Remap& remap);
    /// Forgets what is deleted. The remap leads from the old ids to the new.
    void rebuildMesh(Remap& remap);
    /// Writes what isn't deleted, with a material for each face.
    void getMesh(SimpleTriangleMesh& mesh, Remap& remap) const;

    // Adjacency.

    /// Returns the new edge's id.
    uint32_t addEdge(uint32_t a, uint32_t b);
    /// Links a face to the edges between its corners, which are created where they miss.
    void addFaceAdjacency(uint32_t face, const Vector<uint32_t, 3>& corners);
    /// The edge may run either way.
    bool findEdge(uint32_t a, uint32_t b, uint32_t& edge) const;
    /// Appends the faces around a vertex that the list doesn't hold yet.
    void getVertexAdjacentFaces(uint32_t vertex, IdList& faces) const;
    /// Appends each face once for each of its edges at the vertex.
    void getVertexAdjacentFacesWithDuplicates(uint32_t vertex, IdList& faces) const;

    // The whole mesh.

    uint32_t getValidVertexCount() const;
    uint32_t getValidEdgeCount() const;
    uint32_t getValidFaceCount() const;
    /// Around all vertices that have edges.
    Range<Vector4> getVertexAABB() const;
    Range<Vector4> getFaceAABB() const;
    /// Deletes the vertices without edges.
    void invalidateDisconnectedVertices();
    void applyTranslation(const Vector4& offset);
    void applyScale(const Vector4& scale);
    void applyTransform(const AffineTransform& transform);
    /// Whether vertices, edges and faces name each other without gaps, contradictions or
    /// duplicates.
    bool isConsistent() const;
    /// Whether each edge lies between exactly two faces.
    bool isClosedManifold() const;

    // Edits. They check nothing: a caller asks first whether an edit leaves a sound surface.

    /// Moves the edge's second end to the target and merges the first into it. Returns the number
    /// of faces that vanish.
    uint32_t collapseEdge(uint32_t edge, const Vector4& target);
    /// Turns an edge between two triangles so that it joins the corners opposite to it: c of its
    /// first face and d of its second.
    void flipEdge(uint32_t edge, uint32_t c, uint32_t d);
    /// Merges other edges between the same two vertices into this one. Returns their number.
    uint32_t removeDuplicateEdges(uint32_t edge);
    /// The same for all edges.
    uint32_t removeDuplicateEdges();

    // Measurements. A manifold edge must have two faces; of more, the first two count. All
    // directions have length 1, or 0 where there is nothing to tell them from.

    struct EdgeVectors {
        float length = 0.0f;
        Vector4 direction;
        /// At right angles to the edge, like the tangents.
        Vector4 meanNormal;
        /// For each of the two faces: the direction in which it is wound, and one within it.
        Vector4 normals[2];
        Vector4 tangents[2];
    };

    Vector4 getFaceNormal(uint32_t face) const;
    /// The mean of the normals around a vertex, weighted by the angles of the faces there.
    Vector4 getVertexNormal(uint32_t vertex) const;
    EdgeVectors getManifoldEdgeVectors(uint32_t edge) const;
    /// Finds the mean normal and the tangents from the direction and the normals.
    static void getManifoldEdgeTangents(EdgeVectors& vectors);
    /// The same for a chain of edges, along the axis of the cylinder around it. The normals are
    /// those at its edges between two faces.
    EdgeVectors getManifoldBoundaryVectors(const IdList& edges, Cylinder& cylinder) const;
    /// Between the two faces, in radians: below π inside a convex edge of a closed mesh that is
    /// wound outwards. Both angles together are 2π.
    float getManifoldEdgeInsideAngle(uint32_t edge) const;
    float getManifoldEdgeOutsideAngle(uint32_t edge) const;
    /// The lengths of all these edges together.
    float getBoundaryLength(const IdList& edges) const;

    ArrayList<Vertex, uint32_t, AlignedAllocator<16>> vertices;
    ArrayList<Edge, uint32_t> edges;
    ArrayList<Face, uint32_t> faces;

private:
    static Vector4 deletedPosition() { return std::numeric_limits<float>::quiet_NaN(); }
    /// Takes over a mesh without faults.
    void connect(const SimpleTriangleMesh& mesh);
};

} // namespace qeva::math
