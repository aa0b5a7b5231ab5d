#pragma once

#include <cstdint>

#include "geometry/Range.h"
#include "platform/PODArray.h"

namespace qeva::math {

/// The nodes of a bounding-volume hierarchy (BVH): axis-aligned boxes in groups of four, and groups
/// of four such groups, up to one that holds everything.
class BoxNodes {
public:
    /// What a tree is built over: the box around each primitive.
    struct GeometryAABB {
        Range<Vector4> box;
        uint32_t primitive;
    };
    using Boxes = PODArray<GeometryAABB, 1, uint32_t, AlignedAllocator<16>>;

    struct Node;

    /// The address of a node or, marked by bit 0, of a leaf.
    struct Child {
        bool isLeaf() const { return word & 1; }
        const Node& node() const { return *reinterpret_cast<const Node*>(word); }
        template <typename Leaf>
        const Leaf& leaf() const {
            return *reinterpret_cast<const Leaf*>(word - 1);
        }

        uint64_t word;
    };

    /// Four boxes side by side, so that one SSE operation looks at all of them.
    struct alignas(128) Node {
        /// Least and greatest x, then y, then z; lane i belongs to child i. A child that holds
        /// nothing has the empty box.
        Vector4 planes[6];
        Child children[4];
    };

    /// Nodes are built in a larger block than they need in the end. A tree that is rebuilt often
    /// keeps that block.
    using Nodes = PODArray<Node, 1, uint32_t, AlignedAllocator<128>>;

    static constexpr uint32_t leafSize = 4;
    /// Nodes on the longest way down. As each leaves at most three children waiting, a stack of
    /// that size is enough for whoever walks the tree.
    static constexpr uint32_t maxLevels = 30;
    static constexpr size_t stackSize = 128;

    BoxNodes() = default;
    /// Nodes know each other by address: they can be handed over, but not copied.
    BoxNodes(BoxNodes&&) = default;
    BoxNodes& operator=(BoxNodes&&) = default;

    Child root() const { return {reinterpret_cast<uint64_t>(nodes_.data())}; }

    /// The box around everything.
    Range<Vector4> getAABB() const;

protected:
    /// Each node but the root takes more than four boxes, and leaves at least two of its parent's
    /// to others.
    static uint32_t maxNodeCount(uint32_t boxCount) { return std::max(boxCount / 2, 1u); }

    /// Groups the boxes and brings them into the order of the leaves. Each leaf is left as a run of
    /// boxes for the owner to replace. Returns how many hold any.
    uint32_t buildNodes(Boxes& boxes, Nodes& scratch);

    struct Run {
        explicit Run(Child leaf) : first(leaf.word >> 32), count(uint32_t(leaf.word) >> 1) {}
        Run(uint32_t first, uint32_t count) : first(first), count(count) {}
        operator Child() const { return {uint64_t(first) << 32 | count << 1 | 1}; }

        uint32_t first, count;
    };

    Nodes nodes_;

private:
    class Builder;
};

static_assert(sizeof(BoxNodes::Node) == 128);

/// A bounding-volume hierarchy: a tree of boxes. Each leaf keeps up to four primitives in whatever
/// form their tests are fastest; as constructed it holds none.
template <typename Leaf>
class BoxTree : public BoxNodes {
public:
    /// Calls fill(leaf, place in the leaf, primitive) for each box. Reorders the boxes.
    template <typename Fill>
    void build(Boxes& boxes, Fill fill, Nodes* keptScratch = nullptr) {
        {
            Nodes scratch;
            leaves_.resize(buildNodes(boxes, keptScratch ? *keptScratch : scratch) + 1);
        }
        Leaf* next = leaves_.data();
        Leaf* const nothing = new (next++) Leaf;
        for (uint32_t n = 0; n < nodes_.size(); ++n) {
            for (Child& child : nodes_[n].children) {
                if (!child.isLeaf()) continue;
                const Run run(child);
                Leaf* const leaf = run.count ? new (next++) Leaf : nothing;
                for (uint32_t i = 0; i < run.count; ++i)
                    fill(*leaf, i, boxes[run.first + i].primitive);
                child.word = reinterpret_cast<uint64_t>(leaf) | 1;
            }
        }
    }

    /// After this, no build over so many boxes allocates for the tree. Build it before the next
    /// question.
    void reserve(uint32_t boxCount) {
        nodes_.resize(maxNodeCount(boxCount));
        leaves_.resize(boxCount + 1);
    }

private:
    PODArray<Leaf, 1, uint32_t, AlignedAllocator<64>> leaves_;
};

} // namespace qeva::math
