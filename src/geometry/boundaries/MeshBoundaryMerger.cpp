/*
 * Joins boundaries greedily, end to end. The input edges go into a tree, tagged with the index of
 * their boundary, and a disjoint set holds a description of each boundary. Merge then takes the
 * boundaries in input order, copies their edges to the output, searches the tree around their open
 * ends and joins the cheapest candidate that passes the limits, until a pass joins nothing. The
 * tree is built once and keeps the original indices, so a boundary found there must be traced to
 * its root to learn what it belongs to by now.
 */
#include "geometry/boundaries/MeshBoundaryMerger.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numbers>

namespace qeva::math {

MeshBoundaryMerger::BoundaryInfo::BoundaryInfo(const ConnectedMesh& mesh,
                                               const MeshBoundary& boundary) {
    const auto vectors = mesh.getManifoldBoundaryVectors(boundary, cylinder);
    direction = vectors.direction;
    length = vectors.length;
    meanNormal = vectors.meanNormal;
}

// Clamped to the axis: with a length of 5, a point 7 along it gives 5, and one behind the start
// gives 0.
float MeshBoundaryMerger::BoundaryInfo::project(Vector4 point) const {
    return std::clamp(dot3(point - cylinder.start, direction), 0.0f, length);
}

/// One call's work.
class MeshBoundaryMerger::Merge {
public:
    Merge(MeshBoundaryMerger& merger, const ConnectedMesh& mesh, const Parameters& parameters,
          const MeshBoundaryList& input, MeshBoundaryList& output)
        : merger_(merger), mesh_(mesh), parameters_(parameters), input_(input), output_(output) {
        // Only this object's copy of the parameters changes. Negative limits act as 0.
        for (float* limit : {&parameters_.maxDistance, &parameters_.maxRadiusRatio,
                             &parameters_.maxOverlap, &parameters_.maxRadius})
            *limit = std::max(*limit, 0.0f);
        // Comparing cosines saves an arc cosine for each candidate. A greater angle has a smaller
        // cosine, so 60 degrees admits those of 0.5 or more. Beyond 180 degrees the cosine would
        // rise again, hence the clamp.
        minNormalCosine_ = std::cos(std::clamp(parameters.maxNormalAngle, 0.0f, 180.0f) *
                                    (std::numbers::pi_v<float> / 180.0f));
        const Range<Vector4> box = merger.tree_.getAABB(&merger.tree_);
        const Vector4 farthest = max(abs(box.min), abs(box.max));
        // The margin grows with the coordinates, as float rounding does: with a distance of 0.1
        // and coordinates up to 1000, the reach is 0.11.
        reach_ =
            parameters_.maxDistance + 1e-5f * std::max({farthest.x(), farthest.y(), farthest.z()});
    }

    /// Joins others to the open ends of a boundary and of those that it belongs to. Returns whether
    /// there were any: then there may be more.
    bool extend(uint32_t boundary) {
        const uint32_t root = merger_.infos_.findRoot(boundary);
        // A reference, so that setting it below also records the place for getEdges, getCost and
        // join.
        uint32_t& place = merger_.infos_[root].output;
        if (place == BoundaryInfo::none) {
            place = output_.size();
            output_.addNew(input_[root]);
        }
        // What is joined now has its turn next time.
        const MeshBoundary edges = output_[place];
        bool hasJoined = false;
        for (uint32_t edge : edges) {
            for (uint32_t end : {mesh_.edges[edge].vertex0, mesh_.edges[edge].vertex1}) {
                const auto touches = [&](uint32_t other) {
                    return mesh_.edges[other].vertex0 == end || mesh_.edges[other].vertex1 == end;
                };
                // The edge itself counts once, so a second one means that the boundary goes on
                // here. Of the edges 1-2 and 2-3, only the vertices 1 and 3 are open; a closed
                // loop has no open end.
                if (std::count_if(edges.begin(), edges.end(), touches) > 1) continue;
                const uint32_t next = findContinuation(root, mesh_.vertices[end].position);
                if (next == BoundaryInfo::none) continue;
                join(root, next);
                hasJoined = true;
            }
        }
        return hasJoined;
    }

private:
    const MeshBoundary& getEdges(uint32_t root) const {
        // A root without a place has joined nothing yet, so its input edges are all it has.
        const uint32_t place = merger_.infos_[root].output;
        return place == BoundaryInfo::none ? input_[root] : output_[place];
    }

    /// Finds the root of what best continues a boundary from an open end, if anything does.
    uint32_t findContinuation(uint32_t root, Vector4 end) {
        merger_.nearby_.clear();
        // The box only preselects. Its corners lie beyond the distance, and a long edge may cross
        // it with both vertices outside, so the distance is checked again for each edge.
        merger_.tree_.queryRange(&merger_.tree_, {end - reach_, end + reach_}, merger_.nearby_);
        uint32_t best = BoundaryInfo::none;
        float lowestCost = FLT_MAX;
        for (uint32_t primitive : merger_.nearby_) {
            const auto [edge, boundary] = merger_.geometry_.primitives[primitive];
            const float distanceToEnd =
                std::min(distance(end, mesh_.vertices[mesh_.edges[edge].vertex0].position),
                         distance(end, mesh_.vertices[mesh_.edges[edge].vertex1].position));
            if (distanceToEnd > parameters_.maxDistance) continue;
            const float cost = getCost(root, boundary, distanceToEnd);
            // As the comparison is strict, a forbidden candidate at FLT_MAX never wins, and of
            // equal costs the first stays.
            if (cost < lowestCost) {
                lowestCost = cost;
                best = merger_.infos_.findRoot(boundary);
            }
        }
        return best;
    }

    /// FLT_MAX if the two may not be joined.
    float getCost(uint32_t root, uint32_t boundary, float distanceToEnd) const {
        const uint32_t otherRoot = merger_.infos_.findRoot(boundary);
        // The tree also holds the edges of the boundary that is being extended.
        if (otherRoot == root) return FLT_MAX;
        const BoundaryInfo& a = merger_.infos_[root];
        const BoundaryInfo& b = merger_.infos_[boundary];
        const float normalCosine = dot3(a.meanNormal, b.meanNormal);
        if (normalCosine < minNormalCosine_) return FLT_MAX;
        // What lies beyond the axis is clamped away: along an axis from 0 to 10, one from 8 to 15
        // overlaps by 2. Tilted axes give different results each way, so the larger one counts.
        const auto getOverlap = [](const BoundaryInfo& along, const Cylinder& other) {
            return std::abs(along.project(other.end) - along.project(other.start));
        };
        const float overlap = std::max(getOverlap(a, b.cylinder), getOverlap(b, a.cylinder));
        if (overlap > parameters_.maxOverlap) return FLT_MAX;
        // extend has given this root a place before it searches, so its edges are in the output.
        const Cylinder both =
            getMergedBoundaryCylinder(mesh_, getEdges(otherRoot), output_[a.output]);
        const float ratio = both.radius / distance(both.start, both.end);
        if (both.radius > parameters_.maxRadius || ratio > parameters_.maxRadiusRatio)
            return FLT_MAX;

        const auto getAngle = [](float cosine) {
            return std::acos(std::clamp(cosine, -1.0f, 1.0f));
        };
        // With a maximum of 0 only a distance of 0 gets here, and 0 / 0 would spoil the sum.
        const float share = distanceToEnd > 0.0f ? distanceToEnd / parameters_.maxDistance : 0.0f;
        return share * parameters_.distanceWeight + ratio * parameters_.ratioWeight +
               overlap * parameters_.overlapWeight +
               // An axis may point either way.
               getAngle(std::abs(dot3(a.direction, b.direction))) * parameters_.axisAngleWeight +
               getAngle(normalCosine) * parameters_.normalAngleWeight;
    }

    void join(uint32_t root, uint32_t otherRoot) {
        BoundaryInfo& info = merger_.infos_[root];
        const uint32_t place = info.output, otherPlace = merger_.infos_[otherRoot].output;
        // The edges must be copied before their old place is cleared. That place stays as an empty
        // list, because removing it would shift the places that other roots remember.
        for (uint32_t edge : getEdges(otherRoot)) output_[place].add(edge);
        if (otherPlace != BoundaryInfo::none) output_[otherPlace].clear();
        merger_.infos_.merge(root, otherRoot);

        // The new description starts without a place, so it has to be set again afterwards.
        info = BoundaryInfo(mesh_, output_[place]);
        info.output = place;
    }

    MeshBoundaryMerger& merger_;
    const ConnectedMesh& mesh_;
    Parameters parameters_;
    float minNormalCosine_;
    /// A little more than the distance: the tree leaves out what only touches a box.
    float reach_;
    const MeshBoundaryList& input_;
    MeshBoundaryList& output_;
};

void MeshBoundaryMerger::mergeBoundaries(const ConnectedMesh& mesh, const Parameters& parameters,
                                         const MeshBoundaryList& input, MeshBoundaryList& output) {
    infos_.clear();
    geometry_.mesh = &mesh;
    geometry_.primitives.clear();
    for (uint32_t i = 0; i < input.size(); ++i) {
        infos_.add(BoundaryInfo(mesh, input[i]));
        for (uint32_t edge : input[i]) geometry_.primitives.addNew(edge, i);
    }
    tree_.source = &geometry_;
    // Must come before Merge is made, whose constructor reads the bounds of the tree.
    tree_.rebuild();

    Merge merge(*this, mesh, parameters, input, output);
    // Each join leaves one root fewer, so the loop ends. A boundary that was joined earlier
    // continues its whole group here, and one that nothing continues is still copied to the
    // output.
    for (uint32_t i = 0; i < input.size(); ++i)
        while (merge.extend(i)) continue;
    // Only now may places change. Going backwards, the last list, which moves into the gap, has
    // already been checked.
    for (uint32_t i = output.size(); i-- > 0;)
        if (output[i].isEmpty()) output.removeAt(i);
}

Cylinder MeshBoundaryMerger::getMergedBoundaryCylinder(const ConnectedMesh& mesh,
                                                       const MeshBoundary& a, MeshBoundary b) {
    // b is a copy, so the caller's list stays as it is.
    for (uint32_t edge : a) b.add(edge);
    return getBoundaryCylinder(mesh, b);
}

} // namespace qeva::math
