#pragma once

#include <xmmintrin.h>

#include <bit>

#include "geometry/BoxTree.h"
#include "geometry/Geometry.h"

namespace qeva::math {

/// A ray as boxes see it.
class RayVsBoxes {
public:
    explicit RayVsBoxes(const GeometryRay& ray) : tMin_(ray.tMin) {
        // Infinite, with either sign, for a ray that runs along an axis's planes: it is always
        // between two of them or never.
        const Vector4 perUnit = Vector4(1.0f) / ray.direction;
        // Further by the rounding of both, so that no ray slips between boxes that touch.
        const Vector4 farther = perUnit * 1.0000004f;
        const int backwards = maskBits(perUnit < 0.0f);
        for (int axis = 0; axis < 3; ++axis) {
            origin_[axis] = ray.origin[axis];
            toNear_[axis] = perUnit[axis];
            toFar_[axis] = farther[axis];
            near_[axis] = sizeof(Vector4) * (2 * axis + (backwards >> axis & 1));
            far_[axis] = near_[axis] ^ sizeof(Vector4);
        }
    }

    /// Finds which of a node's children the ray enters before tMax, and where. One bit each.
    unsigned enter(const BoxNodes::Node& node, float tMax, Vector4& entries) const {
        // On a plane that the ray runs along, 0 × infinity isn't a number, and the operand that
        // follows in min and max counts instead.
        const auto planes = [&](size_t offset) {
            return *reinterpret_cast<const Vector4*>(reinterpret_cast<const char*>(&node) + offset);
        };
        const auto near = [&](int axis) {
            return (planes(near_[axis]) - origin_[axis]) * toNear_[axis];
        };
        const auto far = [&](int axis) {
            return (planes(far_[axis]) - origin_[axis]) * toFar_[axis];
        };
        entries = max(max(near(0), near(1)), max(near(2), tMin_));
        const Vector4 exits = min(min(min(far(0), far(1)), far(2)), tMax);
        return unsigned(maskBits(entries <= exits));
    }

private:
    Vector4 origin_[3], toNear_[3], toFar_[3];
    Vector4 tMin_;
    size_t near_[3], far_[3];
};

/// Any other ray would seem to enter every box.
inline bool isFinite(const GeometryRay& ray) {
    const Vector4 zero = (ray.origin + ray.direction) * 0.0f;
    return (maskBits(zero == 0.0f) & 7) == 7;
}

/// Most of a tree is too large for the fastest caches. Nodes fill two lines, and leaves more.
inline void prefetchChildren(const BoxNodes::Node& node) {
    for (const BoxNodes::Child& child : node.children) {
        const char* start = reinterpret_cast<const char*>(child.word);
        _mm_prefetch(start, _MM_HINT_T0);
        _mm_prefetch(start + 64, _MM_HINT_T0);
    }
}

/// A child that a ray enters, to be visited later.
struct WaitingChild {
    BoxNodes::Child child;
    /// The bits of the distance. As it isn't negative, they have the same order.
    uint32_t entry;
};

/// Puts the children that a ray enters on a stack, the nearest on top.
inline WaitingChild* pushSorted(WaitingChild* top, const BoxNodes::Node& node, unsigned entered,
                                const uint32_t* entries) {
    WaitingChild* const farthest = top;
    for (; entered; entered &= entered - 1) {
        const size_t i = std::countr_zero(entered);
        WaitingChild* place = top++;
        for (; place > farthest && place[-1].entry < entries[i]; --place) *place = place[-1];
        *place = {node.children[i], entries[i]};
    }
    return top;
}

/// Hands the leaves along a ray to `float testLeaf(const Leaf&, float tMax)`, nearest first. It
/// returns the distance beyond which nothing matters any more.
template <typename Leaf, typename TestLeaf>
inline void visitNearestFirst(const BoxTree<Leaf>& tree, const GeometryRay& ray,
                              TestLeaf testLeaf) {
    WaitingChild stack[BoxNodes::stackSize];
    WaitingChild* top = stack;

    if (!isFinite(ray)) return;
    const RayVsBoxes boxes(ray);
    float tMax = ray.tMax;
    BoxNodes::Child child = tree.root();
    for (;;) {
        if (child.isLeaf()) {
            tMax = testLeaf(child.template leaf<Leaf>(), tMax);
        } else {
            const BoxNodes::Node& node = child.node();
            prefetchChildren(node);
            Vector4 distances;
            if (const unsigned entered = boxes.enter(node, tMax, distances)) {
                alignas(16) uint32_t entries[4];
                _mm_store_ps(reinterpret_cast<float*>(entries), distances.lanes);
                const size_t first = std::countr_zero(entered);
                const size_t last = 31 - std::countl_zero(entered);
                if (entered & ~(1u << first | 1u << last)) [[unlikely]] {
                    top = pushSorted(top, node, entered, entries) - 1;
                    child = top->child;
                    continue;
                }

                // Mostly the ray enters one or two.
                const WaitingChild a{node.children[first], entries[first]};
                const WaitingChild b{node.children[last], entries[last]};
                const bool isFirstNearer = a.entry < b.entry;
                child.word = isFirstNearer ? a.child.word : b.child.word;
                top->child.word = isFirstNearer ? b.child.word : a.child.word;
                top->entry = isFirstNearer ? b.entry : a.entry;
                top += first != last;
                continue;
            }
        }
        do {
            if (top == stack) return;
            --top;
        } while (std::bit_cast<float>(top->entry) > tMax);
        child = top->child;
    }
}

/// Hands leaves to `bool testLeaf(const Leaf&)`, in any order, until it returns true.
/// `unsigned enter(const Node&)` says which of a node's children to visit, one bit each.
template <typename Leaf, typename Enter, typename TestLeaf>
[[gnu::always_inline]] inline void visitEntered(const BoxTree<Leaf>& tree, Enter enter,
                                                TestLeaf testLeaf) {
    BoxNodes::Child stack[BoxNodes::stackSize];
    BoxNodes::Child* top = stack;

    *top++ = tree.root();
    while (top != stack) {
        const BoxNodes::Child child = *--top;
        if (child.isLeaf()) {
            if (testLeaf(child.template leaf<Leaf>())) return;
            continue;
        }
        const BoxNodes::Node& node = child.node();
        for (unsigned entered = enter(node); entered; entered &= entered - 1)
            *top++ = node.children[std::countr_zero(entered)];
    }
}

/// Visits the leaves along a ray.
template <typename Leaf, typename TestLeaf>
inline void visitAlong(const BoxTree<Leaf>& tree, const GeometryRay& ray, TestLeaf testLeaf) {
    if (!isFinite(ray)) return;
    const RayVsBoxes boxes(ray);
    const auto enter = [&](const BoxNodes::Node& node) {
        prefetchChildren(node);
        Vector4 distances;
        return boxes.enter(node, ray.tMax, distances);
    };
    visitEntered(tree, enter, testLeaf);
}

/// Visits the leaves whose boxes overlap a box.
template <typename Leaf, typename TestLeaf>
inline void visitOverlapping(const BoxTree<Leaf>& tree, const Range<Vector4>& range,
                             TestLeaf testLeaf) {
    const auto enter = [&](const BoxNodes::Node& node) {
        Vector4 inside = Vector4(0.0f) == 0.0f;
        for (int axis = 0; axis < 3; ++axis)
            inside = inside & (node.planes[2 * axis] < range.max[axis]) &
                     (node.planes[2 * axis + 1] > range.min[axis]);
        return unsigned(maskBits(inside));
    };
    visitEntered(tree, enter, testLeaf);
}

} // namespace qeva::math
