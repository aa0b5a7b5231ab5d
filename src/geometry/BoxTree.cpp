#include "geometry/BoxTree.h"

#include <algorithm>

#include "math/Vector.h"

namespace qeva::math {

/// Splits the boxes in two, and each half in two again, where this saves rays most tests: by the
/// surface area heuristic (SAH).
class BoxNodes::Builder {
public:
    Builder(GeometryAABB* boxes, Node* nodes) : boxes_(boxes), nodes_(nodes) {}

    /// Fills the next node and all below it, on no more than so many levels. Until the nodes are in
    /// their last place, a child names another node by twice its index.
    void buildTreeRecursive(uint32_t first, uint32_t count, uint32_t levels) {
        // Only halves of equal size are sure to end in full leaves when the levels run out.
        const bool isDeep = count > uint64_t(1) << 2 * levels;
        const auto split = [&](Group all, Group& front, Group& back) {
            if (isDeep || !partitionGeometriesSAH(all, front, back)) halve(all, front, back);
        };
        Group groups[4];
        split({emptyBox(), first, count}, groups[0], groups[2]);
        for (Group* half : {groups, groups + 2}) {
            if (half->count > leafSize)
                split(*half, half[0], half[1]);
            else
                half[1] = {emptyBox(), half->first + half->count, 0};
        }

        Node& node = nodes_[nodeCount++];
        for (int i = 0; i < 4; ++i) {
            const Group& group = groups[i];
            for (int axis = 0; axis < 3; ++axis) {
                node.planes[2 * axis][i] = group.box.min[axis];
                node.planes[2 * axis + 1][i] = group.box.max[axis];
            }
            if (group.count <= leafSize) {
                node.children[i] = Run(group.first, group.count);
                leafCount += group.count > 0;
            }
        }
        for (int i = 0; i < 4; ++i) {
            if (groups[i].count <= leafSize) continue;
            node.children[i] = {uint64_t(nodeCount) << 1};
            buildTreeRecursive(groups[i].first, groups[i].count, levels - 1);
        }
    }

    uint32_t nodeCount = 0;
    uint32_t leafCount = 0;

private:
    struct Group {
        Range<Vector4> box;
        uint32_t first, count;
    };

    /// The boxes whose centres lie in a slice of space.
    struct SplitBin {
        Range<Vector4> box = emptyBox();
        uint32_t count = 0;

        void add(const SplitBin& other) {
            grow(box, other.box);
            count += other.count;
        }
        /// The surface-area heuristic: a ray meets a box as often as its surface is large, and is
        /// then tested against all that is in it.
        float cost() const {
            const Vector4 d = box.max - box.min;
            return (d.x() * d.y() + d.y() * d.z() + d.z() * d.x()) * float(count);
        }
    };

    static Vector4 centre(const GeometryAABB& b) { return (b.box.min + b.box.max) * 0.5f; }

    Range<Vector4> centreBounds(const Group& group) const {
        Range<Vector4> bounds = emptyBox();
        for (uint32_t i = 0; i < group.count; ++i) {
            const Vector4 c = centre(boxes_[group.first + i]);
            grow(bounds, {c, c});
        }
        return bounds;
    }

    /// Tries each border between slices of equal width along each axis. False if all centres are in
    /// the same slices.
    bool partitionGeometriesSAH(const Group& all, Group& front, Group& back) {
        constexpr int mostBins = 17;
        const int binCount =
            int(std::clamp(2 * uint64_t(all.count), uint64_t(8), uint64_t(mostBins)));
        const Range<Vector4> bounds = centreBounds(all);
        const Vector4 binsPerUnit = Vector4(0.99999f * float(binCount)) / (bounds.max - bounds.min);
        const auto findBins = [&](const GeometryAABB& b) {
            const Vector4 position = (centre(b) - bounds.min) * binsPerUnit;
            Vector<int, 4> bins;
            _mm_storeu_si128(reinterpret_cast<__m128i*>(&bins), _mm_cvttps_epi32(position.lanes));
            // Without any extent the position isn't a number, and its conversion is negative.
            for (int& bin : bins.elements) bin = std::clamp(bin, 0, binCount - 1);
            return bins;
        };

        GeometryAABB* const begin = boxes_ + all.first;
        GeometryAABB* const end = begin + all.count;
        SplitBin bins[3][mostBins];
        for (const GeometryAABB* b = begin; b != end; ++b) {
            const Vector<int, 4> bin = findBins(*b);
            for (int axis = 0; axis < 3; ++axis) bins[axis][bin[axis]].add({b->box, 1});
        }

        float best = FLT_MAX;
        int bestAxis = -1, bestBin = 0;
        for (int axis = 0; axis < 3; ++axis) {
            SplitBin before, after[mostBins];
            for (int i = binCount - 1; i > 0; --i) {
                after[i - 1] = after[i];
                after[i - 1].add(bins[axis][i]);
            }
            for (int i = 0; i < binCount - 1; ++i) {
                before.add(bins[axis][i]);
                const float cost = before.cost() + after[i].cost();
                if (!before.count || !after[i].count || !(cost <= best)) continue;
                best = cost;
                bestAxis = axis;
                bestBin = i;
                front = {before.box, all.first, before.count};
                back = {after[i].box, all.first + before.count, after[i].count};
            }
        }
        if (bestAxis < 0) return false;
        std::partition(begin, end,
                       [&](const GeometryAABB& b) { return findBins(b)[bestAxis] <= bestBin; });
        return true;
    }

    /// Equal numbers, on the two sides of a plane across the longest way through the centres.
    void halve(const Group& all, Group& front, Group& back) {
        const Range<Vector4> bounds = centreBounds(all);
        const Vector4 extent = bounds.max - bounds.min;
        int longest = extent.y() > extent.x() ? 1 : 0;
        if (extent.z() > extent[longest]) longest = 2;

        const uint32_t half = (all.count + 1) / 2;
        GeometryAABB* const begin = boxes_ + all.first;
        std::nth_element(begin, begin + half, begin + all.count,
                         [&](const GeometryAABB& a, const GeometryAABB& b) {
                             return centre(a)[longest] < centre(b)[longest];
                         });
        front = {emptyBox(), all.first, half};
        back = {emptyBox(), all.first + half, all.count - half};
        for (Group* group : {&front, &back})
            for (uint32_t i = 0; i < group->count; ++i)
                grow(group->box, boxes_[group->first + i].box);
    }

    GeometryAABB* boxes_;
    Node* nodes_;
};

uint32_t BoxNodes::buildNodes(Boxes& boxes, Nodes& scratch) {
    // Nothing can meet a box that isn't finite, and it would upset the order of the others.
    const auto isFinite = [](const GeometryAABB& b) {
        const Vector4 holds =
            (b.box.min >= -FLT_MAX) & (b.box.min <= b.box.max) & (b.box.max <= FLT_MAX);
        return (maskBits(holds) & 7) == 7;
    };
    GeometryAABB* const begin = boxes.data();
    const uint32_t count = uint32_t(std::partition(begin, begin + boxes.size(), isFinite) - begin);

    scratch.resize(maxNodeCount(count));
    Builder builder(begin, scratch.data());
    builder.buildTreeRecursive(0, count, maxLevels);

    nodes_.resize(builder.nodeCount);
    for (uint32_t i = 0; i < builder.nodeCount; ++i) {
        nodes_[i] = scratch[i];
        for (Child& child : nodes_[i].children)
            if (!child.isLeaf()) child.word = reinterpret_cast<uint64_t>(&nodes_[child.word >> 1]);
    }
    return builder.leafCount;
}

Range<Vector4> BoxNodes::getAABB() const {
    Range<Vector4> box = emptyBox();
    const Vector4* planes = nodes_[0].planes;
    for (int i = 0; i < 4; ++i)
        grow(box, {Vector4(planes[0][i], planes[2][i], planes[4][i]),
                   Vector4(planes[1][i], planes[3][i], planes[5][i])});
    return box;
}

} // namespace qeva::math
