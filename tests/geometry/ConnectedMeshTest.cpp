/*
 * Checks the mesh of linked vertices, edges and faces that simplification works on: how it is
 * built, edited by collapses and flips, compacted and measured. The tests share a closed cube and
 * an open sheet, whose corner numbers follow from their positions, so the expected counts and
 * angles can be worked out by hand. Edges get their numbers from the mesh, so tests look them up
 * by their two corners. After edits to the links, isConsistent() tells whether they still agree.
 */
#include "geometry/simplification/ConnectedMesh.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <numbers>
#include <vector>

#include "geometry/simplification/BoundaryCylinder.h"

using namespace qeva;
using namespace qeva::math;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

using Triangle = Vector<uint32_t, 3>;
constexpr float pi = std::numbers::pi_v<float>;

ConnectedMesh meshOf(std::initializer_list<Vector4> vertices,
                     std::initializer_list<Triangle> triangles) {
    SimpleTriangleMesh simple;
    for (const Vector4& vertex : vertices) simple.vertices.addNew(vertex);
    for (const Triangle& triangle : triangles) simple.triangles.addNew(triangle);
    ConnectedMesh mesh;
    mesh.buildMesh(simple);
    return mesh;
}

/// 1 m wide, wound outwards. Bits 0 to 2 of a corner's number are its x, y and z.
ConnectedMesh cube() {
    SimpleTriangleMesh simple;
    for (uint32_t i = 0; i < 8; ++i)
        simple.vertices.addNew(float(i & 1), float(i >> 1 & 1), float(i >> 2));
    // Each side is cut from a to c into {a, b, c} and {a, c, d}, so side n has the faces 2n and 2n
    // + 1. Side 0 gives {0, 2, 3} and {0, 3, 1}.
    for (const auto& [a, b, c, d] : {std::array{0, 2, 3, 1},
                                     {4, 5, 7, 6},
                                     {0, 1, 5, 4},
                                     {2, 6, 7, 3},
                                     {0, 4, 6, 2},
                                     {1, 3, 7, 5}}) {
        for (const auto& [second, third] : {std::pair(b, c), {c, d}}) {
            simple.triangles.addNew(Triangle{uint32_t(a), uint32_t(second), uint32_t(third)});
            // Both halves of a side get its number: sizes 0 and 1 give material 0, sizes 2 and 3
            // give material 1.
            simple.materials.addNew(simple.materials.size() / 2);
        }
    }
    ConnectedMesh mesh;
    mesh.buildMesh(simple);
    return mesh;
}

/// Three squares by three in the plane z = 0, facing +z. Its corners are counted along x, then y.
ConnectedMesh sheet() {
    SimpleTriangleMesh simple;
    for (uint32_t i = 0; i < 16; ++i) simple.vertices.addNew(float(i % 4), float(i / 4), 0.0f);
    // The corner of each square with the least x and y. 3, 7 and 11 end a row, and a square from
    // there would wrap round to the next. Square 5 is cut from 5 to 10.
    for (uint32_t i : {0, 1, 2, 4, 5, 6, 8, 9, 10}) {
        simple.triangles.addNew(Triangle{i, i + 1, i + 5});
        simple.triangles.addNew(Triangle{i, i + 5, i + 4});
    }
    ConnectedMesh mesh;
    mesh.buildMesh(simple);
    return mesh;
}

// Either order of the corners will do: the tests ask the sheet for 6 and 5 as well as for 5 and 6.
uint32_t edgeBetween(const ConnectedMesh& mesh, uint32_t a, uint32_t b) {
    uint32_t edge = ConnectedMesh::INVALID_ID;
    EXPECT_TRUE(mesh.findEdge(a, b, edge)) << a << " and " << b;
    return edge;
}

std::vector<uint32_t> facesBetween(const ConnectedMesh& mesh, uint32_t a, uint32_t b) {
    const auto& faces = mesh.edges[edgeBetween(mesh, a, b)].faces;
    return {faces.begin(), faces.end()};
}

// Compares x, y and z and leaves the fourth component out.
void expectNear(const Vector4& actual, const Vector4& expected) {
    for (size_t axis = 0; axis < 3; ++axis) EXPECT_NEAR(actual[axis], expected[axis], 1e-6f);
}

TEST(ConnectedMesh, ConnectsFacesThroughTheirEdges) {
    const ConnectedMesh mesh = cube();
    EXPECT_EQ(mesh.getValidVertexCount(), 8u);
    // The cube's 12 edges and a diagonal on each of its 6 sides.
    EXPECT_EQ(mesh.getValidEdgeCount(), 18u);
    EXPECT_EQ(mesh.getValidFaceCount(), 12u);
    EXPECT_TRUE(mesh.isConsistent());
    EXPECT_TRUE(mesh.isClosedManifold());
    EXPECT_THAT(facesBetween(mesh, 0, 1), ElementsAre(1, 4));

    ConnectedMesh::IdList around;
    // The second call with the same list must not add the faces again.
    for (int i = 0; i < 2; ++i) mesh.getVertexAdjacentFaces(1, around);
    EXPECT_THAT(std::vector(around.begin(), around.end()), UnorderedElementsAre(1, 4, 10, 11));
    around.clear();
    // Corner 1 has four edges, to 0, 3, 5 and 7, with two faces each. Each of its four faces is
    // therefore met twice.
    mesh.getVertexAdjacentFacesWithDuplicates(1, around);
    EXPECT_EQ(around.size(), 8u);

    EXPECT_TRUE(sheet().isConsistent());
    EXPECT_FALSE(sheet().isClosedManifold());
    EXPECT_TRUE(meshOf({}, {}).isConsistent());
}

TEST(ConnectedMesh, ForgetsWhatIsDeletedWhenRebuilt) {
    ConnectedMesh mesh = cube();
    // Takes away faces 1 and 4, which lie on this edge. That is why materials 0 and 2 are left
    // with one triangle each below.
    mesh.collapseEdge(edgeBetween(mesh, 0, 1), Vector4(0.5f, 0.0f, 0.0f));
    ConnectedMesh::Remap remap;
    SimpleTriangleMesh simple;
    mesh.getMesh(simple, remap);
    EXPECT_EQ(simple.vertices.size(), 7u);
    EXPECT_EQ(simple.triangles.size(), 10u);
    EXPECT_THAT(std::vector(simple.materials.begin(), simple.materials.end()),
                ElementsAre(0, 1, 1, 2, 3, 3, 4, 4, 5, 5));

    ConnectedMesh copy;
    // The copy has to be made while the mesh still has its gaps, since rebuildMesh() then closes
    // them in place.
    copy.buildMesh(mesh, remap);
    mesh.rebuildMesh(remap);
    // From old vertex numbers to new ones: corner 1 is gone, so corner 2 moves up to 1.
    EXPECT_THAT(std::vector(remap.data(), remap.data() + 3),
                ElementsAre(0, ConnectedMesh::INVALID_ID, 1));
    for (const ConnectedMesh* rebuilt : {&copy, &mesh}) {
        EXPECT_EQ(rebuilt->vertices.size(), 7u);
        EXPECT_EQ(rebuilt->edges.size(), 15u);
        EXPECT_EQ(rebuilt->faces.size(), 10u);
        EXPECT_EQ(rebuilt->faces[9].material, 5u);
        EXPECT_TRUE(rebuilt->isConsistent());
        EXPECT_TRUE(rebuilt->isClosedManifold());
    }
}

TEST(ConnectedMesh, MeasuresAndMovesOnlyWhatIsThere) {
    ConnectedMesh mesh = meshOf(
        {Vector4(1, 2, 3), Vector4(3, 2, 3), Vector4(1, 5, 3), Vector4(9, 9, 9)}, {{0, 1, 2}});
    // The vertex at (9, 9, 9) belongs to no triangle and doesn't count, even before it is
    // invalidated.
    expectNear(mesh.getVertexAABB().max, Vector4(3, 5, 3));
    mesh.invalidateDisconnectedVertices();
    EXPECT_EQ(mesh.getValidVertexCount(), 3u);
    mesh.applyTranslation(Vector4(1, 0, 0));
    mesh.applyScale(Vector4(1, 2, 1));
    // A quarter turn about z, which takes (x, y) to (-y, x). The third corner goes from (1, 5) to
    // (2, 5), (2, 10) and at last (-10, 2).
    AffineTransform turn;
    turn.basis.x = Vector4(0, 1, 0);
    turn.basis.y = Vector4(-1, 0, 0);
    mesh.applyTransform(turn);
    expectNear(mesh.getFaceAABB().min, Vector4(-10, 2, 3));
    expectNear(mesh.getFaceAABB().max, Vector4(-4, 4, 3));
    EXPECT_EQ(mesh.getValidVertexCount(), 3u);
}

TEST(ConnectedMesh, NoticesEveryInconsistency) {
    // Vertices list their edges and edges list their faces, so a link that is dropped, doubled or
    // leads nowhere on one side disagrees with the other. The swap leaves two proper triangles,
    // but the edges that list them no longer join their corners. The last fault is a second edge
    // between corners 0 and 1, without faces.
    const std::function<void(ConnectedMesh&)> faults[] = {
        [](auto& mesh) { mesh.vertices[0].edges.removeAt(0); },
        [](auto& mesh) { mesh.vertices[0].edges.add(mesh.vertices[0].edges[0]); },
        [](auto& mesh) { mesh.vertices[0].position = Vector4(std::nanf("")); },
        [](auto& mesh) { mesh.vertices[0].edges.add(99); },
        [](auto& mesh) { mesh.edges[0].vertex1 = mesh.edges[0].vertex0; },
        [](auto& mesh) { mesh.edges[0] = {}; },
        [](auto& mesh) { mesh.edges[0].faces.removeAt(0); },
        [](auto& mesh) { mesh.edges[0].faces.add(mesh.edges[0].faces[0]); },
        [](auto& mesh) { mesh.faces[0] = {}; },
        [](auto& mesh) { std::swap(mesh.faces[0].vertices, mesh.faces[2].vertices); },
        [](auto& mesh) { mesh.addEdge(1, 0); },
    };
    for (const auto& spoil : faults) {
        // A fresh cube for each fault, so that none is noticed only because of an earlier one.
        ConnectedMesh mesh = cube();
        spoil(mesh);
        EXPECT_FALSE(mesh.isConsistent()) << "fault " << &spoil - faults;
    }
}

TEST(ConnectedMesh, CollapsesAnEdgeIntoItsSecondEnd) {
    ConnectedMesh mesh = sheet();
    const uint32_t edge = edgeBetween(mesh, 6, 5);
    // The collapse keeps vertex1 and drops the other end, so the expectations below need corner 5
    // in that place.
    EXPECT_EQ(mesh.edges[edge].vertex1, 5u);
    EXPECT_EQ(mesh.collapseEdge(edge, Vector4(1.5f, 1.0f, 0.0f)), 2u);
    EXPECT_FALSE(mesh.vertices[6].isValid());
    expectNear(mesh.vertices[5].position, Vector4(1.5f, 1.0f, 0.0f));
    EXPECT_EQ(mesh.getValidVertexCount(), 15u);
    // Of 33 edges three go: the collapsed one, and one from each of the two vanished faces, whose
    // other two edges fall together.
    EXPECT_EQ(mesh.getValidEdgeCount(), 30u);
    EXPECT_EQ(mesh.getValidFaceCount(), 16u);
    EXPECT_TRUE(mesh.isConsistent());
    // The edges from 5 and from 6 to 10 are now one. It has the face {5, 10, 9} of the first and
    // the former {6, 11, 10} of the second.
    EXPECT_EQ(facesBetween(mesh, 5, 10).size(), 2u);
    for (uint32_t i = 0; i < mesh.faces.size(); ++i)
        if (mesh.faces[i].isValid()) expectNear(mesh.getFaceNormal(i), Vector4(0, 0, 1));
}

TEST(ConnectedMesh, FlipsAnEdgeThereAndBack) {
    ConnectedMesh mesh = sheet();
    const uint32_t edge = edgeBetween(mesh, 5, 10);
    const Triangle first = mesh.faces[mesh.edges[edge].faces[0]].vertices;
    mesh.flipEdge(edge, 6, 9);
    EXPECT_TRUE(mesh.isConsistent());
    EXPECT_EQ(edgeBetween(mesh, 6, 9), edge);
    for (uint32_t face : mesh.edges[edge].faces)
        expectNear(mesh.getFaceNormal(face), Vector4(0, 0, 1));
    // Each flip turns the edge a quarter further: 5 to 10, then 6 to 9, then 10 to 5. With the
    // ends in this order the first face gets its corners back in their old places.
    mesh.flipEdge(edge, 10, 5);
    EXPECT_TRUE(mesh.isConsistent());
    EXPECT_EQ(edgeBetween(mesh, 5, 10), edge);
    EXPECT_EQ(mesh.faces[mesh.edges[edge].faces[0]].vertices, first);
}

TEST(ConnectedMesh, MergesAllEdgesBetweenTheSameVertices) {
    ConnectedMesh mesh = cube();
    EXPECT_EQ(mesh.removeDuplicateEdges(), 0u);
    // Its two faces get an edge each, and there is a third one.
    const uint32_t edge = edgeBetween(mesh, 0, 1), other = mesh.addEdge(1, 0);
    mesh.addEdge(0, 1);
    // Added to the other edge before it is removed here, as it is read from this edge's list.
    mesh.edges[other].faces.add(mesh.edges[edge].faces[1]);
    mesh.edges[edge].faces.removeAt(1);
    // Two of the three edges go, whichever way round they were added. The one that stays must have
    // gathered both faces, or the cube would no longer be closed.
    EXPECT_EQ(mesh.removeDuplicateEdges(), 2u);
    EXPECT_TRUE(mesh.isConsistent());
    EXPECT_TRUE(mesh.isClosedManifold());
}

TEST(ConnectedMesh, MeasuresTheAnglesOfEdges) {
    // A floor with a wall behind it, both facing the room, and the cube that they would support.
    const ConnectedMesh corner =
        meshOf({Vector4(0, 0, 0), Vector4(1, 0, 0), Vector4(0, 1, 0), Vector4(0, 0, 1)},
               {{0, 3, 1}, {0, 1, 2}});
    const ConnectedMesh box = cube(), flat = sheet();
    // The inside angle goes through the solid behind the faces: 90° at an edge of the cube, 180°
    // across a diagonal or within the sheet, and 270° where the solid wraps around the corner of
    // the room. The outside angle is the rest of the full turn.
    const struct {
        const ConnectedMesh& mesh;
        uint32_t from, to;
        float inside;
    } cases[] = {{box, 0, 1, pi / 2}, {box, 0, 3, pi}, {flat, 5, 6, pi}, {corner, 0, 1, 1.5f * pi}};
    for (const auto& c : cases) {
        const uint32_t edge = edgeBetween(c.mesh, c.from, c.to);
        EXPECT_NEAR(c.mesh.getManifoldEdgeInsideAngle(edge), c.inside, 1e-5f);
        EXPECT_NEAR(c.mesh.getManifoldEdgeOutsideAngle(edge), 2 * pi - c.inside, 1e-5f);
    }
}

TEST(ConnectedMesh, FindsTheDirectionsAroundVerticesAndEdges) {
    const ConnectedMesh box = cube(), flat = sheet();
    // However the sides around it are cut into triangles.
    for (uint32_t corner : {0, 7}) {
        // Three sides at right angles count equally, and three squares of √(1/3) add up to 1.
        // Corner 0 is at the low end of each axis, corner 7 at the high end.
        const float each = corner ? std::sqrt(1.0f / 3.0f) : -std::sqrt(1.0f / 3.0f);
        expectNear(box.getVertexNormal(corner), Vector4(each, each, each));
    }

    // Below the front.
    const auto edge = box.getManifoldEdgeVectors(edgeBetween(box, 0, 1));
    const float diagonal = std::sqrt(0.5f);
    EXPECT_FLOAT_EQ(edge.length, 1.0f);
    // Which way the edge points is left open, so only the size is compared, here and for the
    // tangents.
    EXPECT_FLOAT_EQ(std::abs(edge.direction.x()), 1.0f);
    expectNear(edge.meanNormal, Vector4(0, -diagonal, -diagonal));
    // In the order of the edge's faces: face 1 lies in z = 0 and face 4 in y = 0.
    expectNear(edge.normals[0], Vector4(0, 0, -1));
    expectNear(edge.normals[1], Vector4(0, -1, 0));
    EXPECT_FLOAT_EQ(std::abs(edge.tangents[0].y()), 1.0f);
    EXPECT_FLOAT_EQ(std::abs(edge.tangents[1].z()), 1.0f);

    const auto within = flat.getManifoldEdgeVectors(edgeBetween(flat, 5, 6));
    expectNear(within.meanNormal, Vector4(0, 0, 1));
    // On flat ground both tangents run the same way across the edge, rather than each into its own
    // face.
    for (const Vector4& tangent : within.tangents)
        expectNear(tangent, cross(within.direction, within.meanNormal));

    // Opposite normals add up to zero, which gives no mean direction. The result must still be at
    // right angles to the edge and to both normals, here z × x = y.
    ConnectedMesh::EdgeVectors folded;
    folded.direction = Vector4(1, 0, 0);
    folded.normals[0] = Vector4(0, 0, 1);
    folded.normals[1] = Vector4(0, 0, -1);
    ConnectedMesh::getManifoldEdgeTangents(folded);
    expectNear(folded.meanNormal, Vector4(0, 1, 0));
}

TEST(ConnectedMesh, FindsTheCylinderAndTheSidesOfAChain) {
    const ConnectedMesh flat = sheet(), box = cube();
    // Joins each corner to the next, so four corners give three edges.
    const auto chain = [](const ConnectedMesh& mesh, std::initializer_list<uint32_t> corners) {
        ConnectedMesh::IdList edges;
        for (const uint32_t* corner = corners.begin(); corner + 1 < corners.end(); ++corner)
            edges.add(edgeBetween(mesh, corner[0], corner[1]));
        return edges;
    };
    // The axis runs from the chain's first corner to its last, and the radius reaches the corner
    // farthest from it. For 6, 5, 9 the ends are √2 apart and corner 5 lies √0.5 off the line. A
    // single edge has a radius of 1e-6 instead of 0, which the tolerance of 1e-7 tells apart.
    const struct {
        ConnectedMesh::IdList edges;
        float length, axis, radius;
    } cases[] = {
        {{}, 0.0f, 0.0f, 0.0f},
        {chain(flat, {5, 6}), 1.0f, 1.0f, 1e-6f},
        {chain(flat, {4, 5, 6, 7}), 3.0f, 3.0f, 0.0f},
        {chain(flat, {6, 5, 9}), 2.0f, std::sqrt(2.0f), std::sqrt(0.5f)},
    };
    for (const auto& c : cases) {
        const Cylinder cylinder = getBoundaryCylinder(flat, c.edges);
        const Vector4 axis = cylinder.end - cylinder.start;
        EXPECT_FLOAT_EQ(flat.getBoundaryLength(c.edges), c.length);
        EXPECT_FLOAT_EQ(std::sqrt(dot3(axis, axis)), c.axis);
        EXPECT_NEAR(cylinder.radius, c.radius, 1e-7f);
    }

    // Around three sides of the top, whose edges list it first or second.
    Cylinder cylinder;
    const auto rim = box.getManifoldBoundaryVectors(chain(box, {2, 6, 7, 3}), cylinder);
    EXPECT_FLOAT_EQ(rim.length, std::sqrt(2.0f));
    // The top may come first or second, so it is looked up. On the other side the normals -x and
    // +x cancel out and leave +z.
    const size_t top = rim.normals[0].y() > 0.5f ? 0 : 1;
    expectNear(rim.normals[top], Vector4(0, 1, 0));
    expectNear(rim.normals[1 - top], Vector4(0, 0, 1));

    // These edges lie on the sheet's border and have one face each, so the mean normal comes out
    // as zero.
    expectNear(flat.getManifoldBoundaryVectors(chain(flat, {1, 2, 3}), cylinder).meanNormal, {});
}

} // namespace
