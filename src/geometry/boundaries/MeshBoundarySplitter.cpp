/*
 * Divides boundaries in two independent steps. The gap step groups the edges of each input
 * boundary by their distances and appends one list for each group. The curve step then works on
 * the output in place: it cuts a boundary with a plane through its sharpest bend and appends the
 * far part, which is later examined in turn. Without the gap step the input is copied unchanged,
 * so that the curve step finds its boundaries in the same place.
 */
#include "geometry/boundaries/MeshBoundarySplitter.h"

#include <algorithm>
#include <cfloat>

#include "geometry/simplification/BoundaryCylinder.h"
#include "platform/DisjointSet.h"

namespace qeva::math {

namespace {

/// Between the closest points of two edges.
float getGap(const ConnectedMesh& mesh, const ConnectedMesh::Edge& first,
             const ConnectedMesh::Edge& second) {
    // Minimizes the distance between p + alongP * s and q + alongQ * t with both shares kept
    // between 0 and 1. First s is solved for endless lines, then t follows from s, and s is
    // corrected if t had to be clamped.
    const Vector4 p = mesh.vertices[first.vertex0].position;
    const Vector4 q = mesh.vertices[second.vertex0].position;
    const Vector4 alongP = mesh.vertices[first.vertex1].position - p;
    const Vector4 alongQ = mesh.vertices[second.vertex1].position - q;
    const float pp = dot3(alongP, alongP), qq = dot3(alongQ, alongQ), pq = dot3(alongP, alongQ);
    const float fromP = dot3(alongP, q - p), fromQ = dot3(alongQ, p - q);
    const auto clamp = [](float share) { return std::clamp(share, 0.0f, 1.0f); };

    // How far along each edge its closest point lies. An edge may be no longer than a point.
    float s = 0.0f, t = 0.0f;
    if (qq == 0.0f) {
        if (pp > 0.0f) s = clamp(fromP / pp);
    } else {
        // Of parallel edges any point will do.
        const float determinant = pp * qq - pq * pq;
        // The determinant is pp * qq times the squared sine of the angle between the edges, so the
        // threshold doesn't depend on their lengths. Near-parallel edges, and a first edge without
        // length, keep s at 0.
        if (determinant > 1e-6f * pp * qq) s = clamp((pq * fromQ + fromP * qq) / determinant);
        const float unclamped = (pq * s + fromQ) / qq;
        t = clamp(unclamped);
        // Take p from (0, 0) to (10, 0) and q from (4, 3) to (6, 3). They are parallel, so s is 0,
        // and t comes out as -2 and is clamped to 0. Only this step moves s to 0.4 and gives the
        // gap of 3 instead of 5.
        if (t != unclamped && pp > 0.0f) s = clamp((pq * t + fromP) / pp);
    }
    return distance(p + alongP * s, q + alongQ * t);
}

/// Moves what lies beyond a boundary's sharpest bend to the end of the list. False if the boundary
/// is straight enough, or can't be divided.
bool splitAtBend(const ConnectedMesh& mesh, const MeshBoundarySplitter::Parameters& parameters,
                 MeshBoundaryList& boundaries, uint32_t index) {
    MeshBoundary& boundary = boundaries[index];
    // The sum of the edge lengths can pass where the cylinder fails: a boundary that curls up is
    // long, but its ends are close.
    if (mesh.getBoundaryLength(boundary) < parameters.minLength) return false;
    const Cylinder cylinder = getBoundaryCylinder(mesh, boundary);
    const float length = distance(cylinder.start, cylinder.end);
    // Rounding bends even straight ones a little.
    const float minRadiusRatio = std::max(parameters.minRadiusRatio, 1e-5f);
    if (length < parameters.minLength || cylinder.radius / length < minRadiusRatio) return false;

    // The bend is where the boundary is far from the axis, and near the middle.
    const Vector4 axis = normalize(cylinder.end - cylinder.start);
    const Vector4 middle = (cylinder.start + cylinder.end) * 0.5f;
    Vector4 bend = middle;
    float best = FLT_MAX;
    for (uint32_t edge : boundary) {
        for (uint32_t end : {mesh.edges[edge].vertex0, mesh.edges[edge].vertex1}) {
            const Vector4 position = mesh.vertices[end].position;
            const Vector4 onAxis = cylinder.start + axis * dot3(position - cylinder.start, axis);
            // The lowest score wins. Moving away from the axis by 1 lowers the first term by 2 and
            // raises the second by at most 1, so the weight lets distant vertices win. With a
            // radius of 3, a vertex 3 above the middle scores 3, and an end on the axis, 10 from
            // the middle, scores 16.
            const float score =
                2.0f * (cylinder.radius - distance(position, onAxis)) + distance(position, middle);
            if (score >= best) continue;
            best = score;
            bend = position;
        }
    }

    MeshBoundary beyond;
    removeIf(boundary, [&](uint32_t edge) {
        const Vector4 centre = (mesh.vertices[mesh.edges[edge].vertex0].position +
                                mesh.vertices[mesh.edges[edge].vertex1].position) *
                               0.5f;
        // Edges are sorted by their centres, so one that crosses the plane goes whole to one side.
        if (dot3(centre - bend, axis) < 0.0f) return false;
        beyond.add(edge);
        return true;
    });
    // Everything lay beyond the plane, so the edges go back. Returning false here and below ends
    // the caller's loop; after a real split both parts have fewer edges than before.
    if (boundary.isEmpty()) {
        boundary = std::move(beyond);
        return false;
    }
    if (beyond.isEmpty()) return false;
    // The list may move its elements as it grows, so the reference to the boundary mustn't be used
    // after this.
    boundaries.addNew(std::move(beyond));
    return true;
}

} // namespace

void MeshBoundarySplitter::splitBoundaries(const ConnectedMesh& mesh, const Parameters& parameters,
                                           const MeshBoundaryList& input,
                                           MeshBoundaryList& output) {
    if (parameters.splitGaps)
        splitBoundaryGaps(mesh, parameters, input, output);
    else
        for (const MeshBoundary& boundary : input) output.addNew(boundary);
    if (parameters.splitCurves) splitBoundaryCurves(mesh, parameters, output);
}

void MeshBoundarySplitter::splitBoundaryGaps(const ConnectedMesh& mesh,
                                             const Parameters& parameters,
                                             const MeshBoundaryList& input,
                                             MeshBoundaryList& output) {
    constexpr uint32_t none = 0xFFFFFFFF;
    // One element for each edge. The root of a piece knows its place in the output.
    DisjointSet<uint32_t, uint32_t> pieces;
    for (const MeshBoundary& boundary : input) {
        pieces.clear();
        for (uint32_t i = 0; i < boundary.size(); ++i) {
            pieces.add(none);
            // Closeness is passed on: if A is near B and B near C, all three form one piece,
            // however far A is from C. The comparison is strict, so with a maximum of 0 even
            // touching edges stay apart.
            for (uint32_t j = 0; j < i; ++j)
                if (getGap(mesh, mesh.edges[boundary[j]], mesh.edges[boundary[i]]) <
                    parameters.maxGap)
                    pieces.merge(j, i);
        }
        // Places are given out only after all merges, while every element still holds none, so it
        // doesn't matter which one became the root. An empty boundary yields no piece.
        for (uint32_t i = 0; i < boundary.size(); ++i) {
            uint32_t& place = pieces[pieces.findRoot(i)];
            if (place == none) {
                place = output.size();
                output.addNew();
            }
            output[place].add(boundary[i]);
        }
    }
}

void MeshBoundarySplitter::splitBoundaryCurves(const ConnectedMesh& mesh,
                                               const Parameters& parameters,
                                               MeshBoundaryList& boundaries) {
    // The size is read anew each time, so appended parts get their turn too.
    for (uint32_t i = 0; i < boundaries.size(); ++i)
        while (splitAtBend(mesh, parameters, boundaries, i)) continue;
}

} // namespace qeva::math
