#pragma once

#include "geometry/simplification/ConnectedMesh.h"

namespace qeva::math {

/// What it costs to collapse an edge, and where its ends would go.
struct EdgeCollapseRecord {
    /// An edge that isn't in a heap was refused, and may be tried again once its surroundings have
    /// changed, or is done with.
    static constexpr uint32_t refused = ConnectedMesh::INVALID_ID;
    static constexpr uint32_t unqueued = 0xFFFFFFFE;

    Vector4 target;
    float cost = 0.0f;
    /// The edge's place in its heap, which may have changed hands if the edge has left.
    uint32_t heapIndex = unqueued;
};

using EdgeCollapseRecords = PODArray<EdgeCollapseRecord, 1, uint32_t, AlignedAllocator<16>>;

/// Edges of which the cheapest is always on top. Their records know their places.
class CollapseHeap {
public:
    explicit CollapseHeap(EdgeCollapseRecords& records) : records_(records) {}

    uint32_t size() const { return entries_.size(); }
    void reserve(uint32_t count) { entries_.resize(count); }

    bool contains(uint32_t edge) const {
        const uint32_t index = records_[edge].heapIndex;
        return index < size() && entries_[index].edge == edge;
    }

    void push(uint32_t edge) {
        entries_.addNew();
        rise(size() - 1, {records_[edge].cost, edge});
    }

    uint32_t pop() {
        const uint32_t top = entries_[0].edge;
        const Entry last = entries_.removeLast();
        if (size()) sink(0, last);
        return top;
    }

    /// Finds the right place for an edge whose cost has changed.
    void update(uint32_t edge) {
        const uint32_t index = records_[edge].heapIndex;
        const Entry entry{records_[edge].cost, edge};
        if (index > 0 && entry.cost <= entries_[(index - 1) / 2].cost)
            rise(index, entry);
        else
            sink(index, entry);
    }

private:
    struct Entry {
        float cost;
        uint32_t edge;
    };

    void place(uint32_t index, const Entry& entry) {
        entries_[index] = entry;
        records_[entry.edge].heapIndex = index;
    }

    void rise(uint32_t index, const Entry& entry) {
        for (uint32_t parent; index > 0; index = parent) {
            parent = (index - 1) / 2;
            if (entries_[parent].cost < entry.cost) break;
            place(index, entries_[parent]);
        }
        place(index, entry);
    }

    void sink(uint32_t index, const Entry& entry) {
        for (uint32_t child; (child = 2 * index + 1) < size(); index = child) {
            if (child + 1 < size() && entries_[child + 1].cost <= entries_[child].cost) ++child;
            if (entries_[child].cost > entry.cost) break;
            place(index, entries_[child]);
        }
        place(index, entry);
    }

    EdgeCollapseRecords& records_;
    ArrayList<Entry, uint32_t> entries_;
};

} // namespace qeva::math
