#pragma once

#include <utility>

#include "platform/Allocator.h"
#include "platform/ArrayList.h"

namespace qeva {

/// Elements that are merged into ever larger sets (union-find). One element of each set, its root,
/// stands for the whole.
template <typename T, typename Index = unsigned int, typename Alloc = Allocator>
class DisjointSet {
public:
    /// Adds an element as a set of its own and returns its index.
    Index add(const T& data) {
        elements_.addNew(Element{elements_.size(), data});
        return elements_.size() - 1;
    }

    Index findRoot(Index element) const {
        while (elements_[element].parent != element) element = elements_[element].parent;
        return element;
    }

    /// Joins the sets of two elements. The first one's root becomes the root of both.
    void merge(Index element, Index other) {
        const Index root = findRoot(element);
        hangBelow(root, element);
        hangBelow(root, other);
    }

    T& operator[](Index element) { return elements_[element].data; }
    const T& operator[](Index element) const { return elements_[element].data; }
    Index size() const { return elements_.size(); }

    /// Keeps the memory.
    void clear() { elements_.clear(); }

private:
    struct Element {
        Index parent;
        T data;
    };

    /// Leads an element and all above it straight to the root: this joins its set to the root's and
    /// keeps later ways short.
    void hangBelow(Index root, Index element) {
        while (element != root) {
            const Index parent = std::exchange(elements_[element].parent, root);
            if (parent == element) return; // it was the root of its set
            element = parent;
        }
    }

    ArrayList<Element, Index, Alloc> elements_;
};

} // namespace qeva
