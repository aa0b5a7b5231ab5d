/*
 * Simplifies a mesh by collapsing its cheapest edges in passes, where the cost comes from the
 * planes of the faces around both ends. A pass sums these planes up for each vertex, rates the
 * edges, puts them into heaps and takes them out by rising cost, rating the neighbours again after
 * each collapse. It runs as one heap or as a job for each grid cell, followed by a run along the
 * cell borders. Quadrics, planes and records are shared by all steps and indexed by the ids of
 * vertices, faces and edges, so the mesh must not be rebuilt meanwhile.
 */
#include "geometry/simplification/EdgeCollapser.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "geometry/simplification/CollapseGrid.h"
#include "platform/ParallelFor.h"

namespace qeva::math {

namespace {

/// Two faces whose normals have a lower cosine lie folded onto each other.
constexpr float foldedCosine = -0.99f;

float cosine(float degrees) { return std::cos(degrees * std::numbers::pi_v<float> / 180.0f); }

// Rounds down, so 0.25 of 10 is 2. Shares outside 0 to 1 count as the nearer limit.
uint32_t shareOf(uint32_t count, float share) {
    return uint32_t(float(count) * std::clamp(share, 0.0f, 1.0f));
}

} // namespace

// The angle's limit stays below 90° so that its cosine stays above 0, and canMoveEnd refuses faces
// that turn over. The arrays are sized once: collapses and flips add no vertices, edges or faces.
EdgeCollapser::EdgeCollapser(const Parameters& parameters, ConnectedMesh& mesh)
    : parameters_(parameters),
      lowestCosine_(cosine(std::clamp(parameters.maxNormalAngle, 0.0f, 89.9f))),
      mesh_(mesh) {
    quadrics_.resize(mesh.vertices.size());
    planes_.resize(mesh.faces.size());
    records_.resize(mesh.edges.size());
}

EdgeCollapser::Progress& EdgeCollapser::Progress::operator+=(const Progress& other) {
    candidates += other.candidates;
    collapsed += other.collapsed;
    left += other.left;
    return *this;
}

void EdgeCollapser::collapseEdges() {
    uint32_t remaining = mesh_.edges.size();
    for (uint64_t pass = 0; pass < parameters_.maxPasses; ++pass) {
        // The last pass defers nothing, as no other would take up what it leaves.
        const bool isLast = pass + 1 == parameters_.maxPasses;
        const bool isParallel = parameters_.threadPool && remaining > parameters_.edgesPerJob;
        // The first pass has no planes yet. If later ones keep them, canMoveEnd goes on comparing
        // with the normals from the start. If they are computed again, a face may turn by the
        // permitted angle once more in each pass.
        initializeQEMMatrices(pass == 0 || parameters_.recomputePlanes);
        const Progress progress =
            isParallel ? runParallelPass(isLast, remaining) : runSerialPass(isLast);
        // Stops when a pass gains too little. With 1000 candidates and a fraction of 0.25, it
        // takes 251 collapses to go on, and with a fraction of 0 a single one.
        if (progress.left == remaining ||
            progress.collapsed <= shareOf(progress.candidates, parameters_.minProgressFraction))
            return;
        remaining = progress.left;
        if (parameters_.flipEdges)
            for (uint32_t edge = 0; edge < mesh_.edges.size(); ++edge) tryFlipEdge(edge);
    }
}

void EdgeCollapser::initializeQEMMatrices(bool computePlanes) {
    // Starting from zero keeps the sums of the last pass out. Collapses have added quadrics
    // together since then, and flips have changed which faces a vertex has.
    std::fill_n(quadrics_.data(), quadrics_.size(), ErrorQuadric{});
    for (uint32_t i = 0; i < mesh_.faces.size(); ++i) {
        const ConnectedMesh::Face& face = mesh_.faces[i];
        if (!face.isValid()) continue;
        if (computePlanes) {
            const Vector4 normal = mesh_.getFaceNormal(i),
                          p = mesh_.vertices[face.vertices[0]].position;
            // The offset makes normal · p + offset zero on the plane: normal (0, 0, 1) and a
            // corner at (3, 4, 5) give -5. Doubles keep digits that would be lost far from the
            // origin, where large products nearly cancel.
            planes_[i] = {normal, -(double(normal.x()) * p.x() + double(normal.y()) * p.y() +
                                    double(normal.z()) * p.z())};
        }
        ErrorQuadric quadric;
        quadric.addPlane(planes_[i].normal, planes_[i].offset);
        for (uint32_t corner : face.vertices.elements) quadrics_[corner] += quadric;
    }
    // Also forgets which edges were refused, so each pass tries them afresh.
    std::fill_n(records_.data(), records_.size(), EdgeCollapseRecord{});
}

// Edges at a border of the mesh and those where more than two faces meet stay out of the heaps, so
// they are not collapsed themselves.
bool EdgeCollapser::isCandidate(uint32_t edge) const {
    return mesh_.edges[edge].isValid() && mesh_.edges[edge].faces.size() == 2;
}

EdgeCollapser::Progress EdgeCollapser::runSerialPass(bool isLast) {
    CollapseHeap heap(records_);
    heap.reserve(mesh_.edges.size());
    for (uint32_t edge = 0; edge < mesh_.edges.size(); ++edge) {
        if (!isCandidate(edge)) continue;
        // Rating comes first because the heap reads the cost from the record when the edge is
        // pushed.
        rate(edge);
        heap.push(edge);
    }
    // The true number of faces makes the target count work: above it, doCollapseEdges goes on
    // beyond the highest permitted cost. The parallel pass hands over 0, so there the cost alone
    // decides.
    return doCollapseEdges(heap, mesh_.getValidFaceCount(), isLast);
}

/// Each cell of a grid is a job of its own. What lies next to a border between cells stays as it is
/// until all are done: its faces are deleted meanwhile, and no vertex with a deleted face moves. So
/// no job writes what another one reads.
EdgeCollapser::Progress EdgeCollapser::runParallelPass(bool isLast, uint32_t remaining) {
    // At least one cell for each thread, and more if the edges call for it: 100000 edges at 1000 a
    // job ask for 100 cells, even with 8 threads.
    const CollapseGrid grid(mesh_.getVertexAABB(),
                            std::max(parameters_.threadPool->getThreadCount(),
                                     size_t(remaining / parameters_.edgesPerJob)));
    struct Job {
        ArrayList<uint32_t, uint32_t> edges;
        Progress progress;
    };
    ArrayList<Job> jobs;
    jobs.resize(grid.getCellCount());
    for (size_t i = 0; i < grid.getCellCount(); ++i) jobs.addNew();

    struct SavedFace {
        uint32_t id;
        Vector<uint32_t, 3> vertices;
    };
    ArrayList<SavedFace, uint32_t> savedFaces;
    for (uint32_t id = 0; id < mesh_.edges.size(); ++id) {
        const ConnectedMesh::Edge& edge = mesh_.edges[id];
        if (!edge.isValid()) continue;
        const size_t cell = grid.getCell(mesh_.vertices[edge.vertex0].position);
        // An edge belongs to a job only if both ends lie in the same cell. One that crosses a
        // border gives up its faces below instead.
        if (cell == grid.getCell(mesh_.vertices[edge.vertex1].position)) {
            if (isCandidate(id)) jobs[cell].edges.addNew(id);
            continue;
        }
        for (uint32_t face : edge.faces) {
            auto& corners = mesh_.faces[face].vertices;
            // A triangle across a border has two or three crossing edges and comes up at each.
            // Saving it again would store the cleared corners, and restoring those would delete it
            // for good.
            if (!mesh_.faces[face].isValid()) continue;
            savedFaces.addNew(SavedFace{face, corners});
            corners = ConnectedMesh::Face{}.vertices;
        }
    }

    parallelFor(parameters_.threadPool, jobs.size(), [&](size_t i) {
        CollapseHeap heap(records_);
        heap.reserve(jobs[i].edges.size());
        for (uint32_t id : jobs[i].edges) {
            const auto& faces = mesh_.edges[id].faces;
            // Edges right beside a face that was put aside wait for the run along the borders.
            // They keep the unqueued mark, so a collapse nearby doesn't push them into this heap.
            if (!mesh_.faces[faces[0]].isValid() || !mesh_.faces[faces[1]].isValid()) continue;
            rate(id);
            heap.push(id);
        }
        jobs[i].progress = doCollapseEdges(heap, 0, isLast);
    });

    // The saved corners still fit, because canMoveEnd refuses to move a vertex that has a deleted
    // face. They have to be back before the borders are rated, which needs the normals.
    for (const SavedFace& saved : savedFaces) mesh_.faces[saved.id].vertices = saved.vertices;
    CollapseHeap heap(records_);
    for (const SavedFace& saved : savedFaces) {
        for (size_t i = 0; i < 3; ++i) {
            uint32_t edge;
            if (!mesh_.findEdge(saved.vertices[i], saved.vertices[(i + 1) % 3], edge)) continue;
            // Neighbouring saved faces share edges, and an edge must be pushed once. A place left
            // over from a job's heap does no harm, as contains also checks that the entry there
            // names this edge.
            if (!isCandidate(edge) || heap.contains(edge)) continue;
            rate(edge);
            heap.push(edge);
        }
    }
    Progress progress = doCollapseEdges(heap, 0, isLast);
    for (const Job& job : jobs) progress += job.progress;
    return progress;
}

void EdgeCollapser::rate(uint32_t id) {
    const ConnectedMesh::Edge& edge = mesh_.edges[id];
    // The sum is what the merged vertex will carry, just as doCollapseEdges adds the quadrics up.
    // The faces at the edge belong to both ends and count twice.
    ErrorQuadric quadric = quadrics_[edge.vertex0];
    quadric += quadrics_[edge.vertex1];
    records_[id].target = computeCollapseTarget(quadric, id);
    records_[id].cost = quadric.getCost(records_[id].target);
}

Vector4 EdgeCollapser::computeCollapseTarget(const ErrorQuadric& quadric, uint32_t id) const {
    const ConnectedMesh::Edge& edge = mesh_.edges[id];
    const Vector4 a = mesh_.vertices[edge.vertex0].position;
    const Vector4 b = mesh_.vertices[edge.vertex1].position;
    const Vector4 middle = (a + b) * 0.5f;
    const float costA = quadric.getCost(a), costB = quadric.getCost(b);
    const float costMiddle = quadric.getCost(middle);
    // If all three places cost the same, as on a flat surface, the middle wins. The second end has
    // to be cheaper than both others, and the first one cheaper than the middle.
    float lowest = std::min({costA, costMiddle, costB});
    Vector4 target = costB < std::min(costA, costMiddle) ? b : costMiddle <= costA ? middle : a;

    // Where the surface bends in all directions, a place off the edge may be better still.
    const double determinant = quadric.getDeterminant();
    // With a small determinant the planes don't meet in a clear point, and the minimum could lie
    // far away. Written this way round, the test also turns down NaN.
    if (!(std::abs(determinant) > 0.1) || edge.faces.size() != 2) return target;
    if (dot3(mesh_.getFaceNormal(edge.faces[0]), mesh_.getFaceNormal(edge.faces[1])) <=
        foldedCosine)
        return target;
    const auto consider = [&](Vector4 place) {
        const float cost = quadric.getCost(place);
        if (!(cost < lowest)) return;
        lowest = cost;
        target = place;
    };
    const Vector4 best = quadric.getMinimum();
    consider(best);
    // Just above the limit the minimum is still shaky, so its nearest place on the line through
    // the edge is tried as well. The cheaper of the two is taken if it beats the places on the
    // edge.
    if (std::abs(determinant) < 0.2) {
        const Vector4 direction = normalize(b - a);
        consider(a + direction * dot3(best - a, direction));
    }
    return target;
}

bool EdgeCollapser::canCollapseEdge(uint32_t id) const {
    const ConnectedMesh::Edge& edge = mesh_.edges[id];
    if (edge.faces.size() != 2) return false;
    const ConnectedMesh::Face& face = mesh_.faces[edge.faces[0]];
    // Both fans are compared with the material of the edge's first face. With preserveMaterials
    // on, a collapse therefore needs one material all around both ends.
    for (uint32_t end : {edge.vertex0, edge.vertex1})
        if (!canMoveEnd(id, end, records_[id].target, face.material)) return false;
    if (dot3(mesh_.getFaceNormal(edge.faces[0]), mesh_.getFaceNormal(edge.faces[1])) < foldedCosine)
        return false;

    // Any other neighbour of both ends would get two edges to the same vertex: the surface would be
    // pinched there. And a tetrahedron, where both have three, would fold into a sheet.
    const uint32_t c = face.getCornerOpposite(edge);
    const uint32_t d = mesh_.faces[edge.faces[1]].getCornerOpposite(edge);
    // Collects the vertices next to the first end, to be compared with those next to the second.
    // The corners c and d are the two that both ends may share, as their triangles vanish.
    ConnectedMesh::IdList neighbours;
    for (uint32_t around : mesh_.vertices[edge.vertex0].edges)
        neighbours.add(mesh_.edges[around].getOtherEnd(edge.vertex0));
    const auto& others = mesh_.vertices[edge.vertex1].edges;
    if (c == d || (neighbours.size() == 3 && others.size() == 3)) return false;
    // The edge itself is among these and leads back to the first end. That passes, because a
    // vertex isn't its own neighbour.
    return std::all_of(others.begin(), others.end(), [&](uint32_t around) {
        const uint32_t neighbour = mesh_.edges[around].getOtherEnd(edge.vertex1);
        return neighbour == c || neighbour == d || !neighbours.contains(neighbour);
    });
}

/// Whether all faces around one end of an edge stay sound when it moves: those that remain keep
/// facing the way that they did at first.
bool EdgeCollapser::canMoveEnd(uint32_t id, uint32_t end, Vector4 target, uint32_t material) const {
    const uint32_t otherEnd = mesh_.edges[id].getOtherEnd(end);
    for (uint32_t around : mesh_.vertices[end].edges) {
        const ConnectedMesh::Edge& edge = mesh_.edges[around];
        // A vertex at a border of the mesh stays where it is, so the outline doesn't shrink.
        if (edge.faces.size() < 2) return false;
        for (uint32_t f : edge.faces) {
            const ConnectedMesh::Face& face = mesh_.faces[f];
            // In the parallel pass these are faces across cell borders, whose other corners may
            // belong to another job.
            if (!face.isValid()) return false;
            // Those that vanish count, or a window of two triangles would vanish from its wall.
            if (parameters_.preserveMaterials && face.material != material) return false;

            const auto& corners = face.vertices;
            // Starting at the moving end, the other two corners follow in the order of winding.
            // This gives the new normal the same sense as the stored one.
            const size_t at = corners[0] == end ? 0 : corners[1] == end ? 1 : 2;
            const uint32_t next = corners[(at + 1) % 3], last = corners[(at + 2) % 3];
            // Each face is met at two edges. One of them is enough.
            if (next != edge.getOtherEnd(end) || next == otherEnd || last == otherEnd) continue;
            const Vector4 normal = cross(mesh_.vertices[next].position - target,
                                         mesh_.vertices[last].position - target);
            // Multiplying by the length spares a division. With a limit of 60° the cosine is 0.5,
            // so a turn of 45° passes with 0.71. A face that shrinks to a line has length 0 and is
            // refused, since 0 isn't greater than 0. Comparing with the stored plane keeps many
            // small turns from adding up unnoticed.
            if (!(dot3(normal, planes_[f].normal) > lowestCosine_ * length(normal))) return false;
        }
    }
    return true;
}

EdgeCollapser::Progress EdgeCollapser::doCollapseEdges(CollapseHeap& heap, uint32_t validFaces,
                                                       bool isLast) {
    // The permitted error is a distance and costs are squared ones, so 0.5 allows a cost of 0.25.
    const float maxCost = parameters_.maxError * parameters_.maxError;
    // Leaves the most expensive edges to the next pass, which rates them with fresh quadrics. Of
    // 1000 edges and a share of 0.25, the pass ends when 250 are left.
    const uint32_t stopSize = isLast ? 0 : shareOf(heap.size(), parameters_.deferFraction);
    Progress progress{heap.size(), 0, 0};
    while (heap.size() > stopSize) {
        const uint32_t id = heap.pop();
        // What remains in the heap costs at least as much, so the whole run can end here. While
        // there are more faces than wanted, it goes on in spite of the cost.
        if (!(records_[id].cost <= maxCost) && validFaces <= parameters_.targetFaceCount) break;
        // A collapse deletes neighbouring edges but leaves them in the heap, so they are sorted
        // out when they come up.
        if (!mesh_.edges[id].isValid()) continue;
        if (!canCollapseEdge(id)) {
            // Marks the edge so that a later collapse next to it can push it again. Without the
            // mark it would stay out until the next pass.
            records_[id].heapIndex = EdgeCollapseRecord::refused;
            continue;
        }

        // Both ends are read now because the collapse clears the edge. They have to match
        // collapseEdge, which merges vertex0 into vertex1.
        const uint32_t gone = mesh_.edges[id].vertex0, kept = mesh_.edges[id].vertex1;
        // A job that starts with 0 faces stays at 0, where plain subtraction would wrap around to
        // a huge number and switch off the limit on the cost.
        validFaces -= std::min(validFaces, mesh_.collapseEdge(id, records_[id].target));
        // The kept vertex goes on answering for the planes of both, so the error is measured
        // against the surface at the start of the pass and not against the last step.
        quadrics_[kept] += quadrics_[gone];
        ++progress.collapsed;

        // Those that are turned over leave the vertex, but cost something else now too.
        const ConnectedMesh::IdList around = mesh_.vertices[kept].edges;
        if (parameters_.flipEdges)
            for (uint32_t edge : around) tryFlipEdge(edge);
        // These edges have an end whose quadric or position has changed, or have been turned. A
        // queued edge moves to its new place and a refused one gets another chance. Others, such
        // as those at a border of the mesh, stay out.
        for (uint32_t edge : around) {
            rate(edge);
            if (heap.contains(edge))
                heap.update(edge);
            else if (records_[edge].heapIndex == EdgeCollapseRecord::refused)
                heap.push(edge);
        }
    }
    // Counts deferred edges and those too expensive to reach, but not refused ones, which have
    // left the heap.
    progress.left = heap.size();
    return progress;
}

void EdgeCollapser::tryFlipEdge(uint32_t edge) {
    // A flip angle of 20° gives the cosine of 160°, about -0.94, so a corner has to be wider than
    // 160° to invite a flip.
    tryFlipEdge(mesh_, edge, cosine(180.0f - parameters_.flipAngle),
                parameters_.flipDistanceFactor * parameters_.maxError);
}

void EdgeCollapser::tryFlipEdge(ConnectedMesh& mesh, uint32_t id, float cosOpposite,
                                float maxDistance) {
    const ConnectedMesh::Edge& edge = mesh.edges[id];
    if (!edge.isValid() || edge.faces.size() != 2) return;
    const ConnectedMesh::Face &first = mesh.faces[edge.faces[0]],
                              &second = mesh.faces[edge.faces[1]];
    // Both triangles change their outline, so with two materials the line between them would move.
    if (!first.isValid() || !second.isValid() || first.material != second.material) return;
    const uint32_t c = first.getCornerOpposite(edge), d = second.getCornerOpposite(edge);
    uint32_t existing;
    // The corners may be joined already elsewhere, and a second edge between them would break the
    // rule that findEdge has one answer.
    if (c == d || mesh.findEdge(c, d, existing)) return;

    const Vector4 a = mesh.vertices[edge.vertex0].position;
    const Vector4 b = mesh.vertices[edge.vertex1].position;
    const Vector4 atC = mesh.vertices[c].position, atD = mesh.vertices[d].position;
    const Vector4 ca = normalize(a - atC), cb = normalize(b - atC);
    const Vector4 da = normalize(a - atD), db = normalize(b - atD);
    const auto sine = [](Vector4 u, Vector4 v) { return length(cross(u, v)); };
    // The first pair are the corners opposite the edge now, the second those opposite it after the
    // flip. A small sine means very narrow or very wide. Corners of 170° and 90° with 50° at both
    // ends give 0.17 against 0.77, so the flip helps. Equal values leave the edge alone, which
    // keeps it from turning back and forth.
    if (!(std::min(sine(ca, cb), sine(da, db)) < std::min(sine(ca, da), sine(cb, db)))) return;
    // At a corner of more than 180°, the new edge would run outside the two triangles.
    if (!(dot3(cross(ca, da), cross(cb, db)) < 0.0f)) return;

    // The corner has to be wide and also close to the plane of the other triangle, or the flip
    // would dent the surface. The distance can be taken from a, which lies in both planes.
    const auto invites = [&](Vector4 u, Vector4 v, Vector4 corner, Vector4 otherPlane) {
        return dot3(u, v) < cosOpposite &&
               std::abs(dot3(normalize(otherPlane), corner - a)) <= maxDistance;
    };
    // One inviting corner is enough. The order matters to flipEdge: c belongs to the first face
    // and d to the second. The edge's record is now out of date, so doCollapseEdges rates it
    // again.
    if (invites(ca, cb, atC, cross(da, db)) || invites(da, db, atD, cross(ca, cb)))
        mesh.flipEdge(id, c, d);
}

} // namespace qeva::math
