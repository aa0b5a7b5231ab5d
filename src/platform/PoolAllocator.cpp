/*
 * Puts a record with the size before each block, so that deallocate() can find the size from the
 * pointer alone. allocate() looks through the idle blocks of one size class before it turns to
 * `Alloc`. Both keep the two byte counts, whose comparison decides when idle memory is released.
 */
#include "platform/PoolAllocator.h"

#include <bit>

namespace qeva {

// The position of the highest set bit: 64 to 127 bytes give 6. The `| 1` puts 0 bytes into class 0
// with 1.
template <typename Alloc>
size_t PoolAllocator<Alloc>::sizeClass(size_t bytes) {
    return std::bit_width(bytes | 1) - 1;
}

template <typename Alloc>
void* PoolAllocator<Alloc>::allocate(size_t bytes) {
    ArrayList<Allocation*>& candidates = free_[sizeClass(bytes)];
    for (size_t i = 0; i < candidates.size(); ++i) {
        Allocation* allocation = candidates[i];
        // Sharing a class isn't enough: a request for 100 bytes may meet an idle block of 70.
        if (allocation->size < bytes) continue;
        candidates.removeAt(i);
        freeBytes_ -= allocation->size;
        usedBytes_ += allocation->size;
        return allocation + 1;
    }

    void* block = Alloc::allocate(sizeof(Allocation) + bytes);
    auto* allocation = new (block) Allocation{bytes, allocations_.size()};
    allocations_.addNew(allocation);
    usedBytes_ += bytes;
    return allocation + 1;
}

template <typename Alloc>
void PoolAllocator<Alloc>::deallocate(void* block) {
    if (!block) return;
    Allocation* allocation = static_cast<Allocation*>(block) - 1;
    free_[sizeClass(allocation->size)].addNew(allocation);
    usedBytes_ -= allocation->size;
    freeBytes_ += allocation->size;
    // With 100 bytes in use, the return of 60 leaves 40 against 60 idle, and the idle blocks go.
    if (freeBytes_ > usedBytes_) deallocateUnused();
}

template <typename Alloc>
void PoolAllocator<Alloc>::deallocateUnused() {
    for (ArrayList<Allocation*>& idle : free_) {
        for (Allocation* allocation : idle) {
            allocations_.last()->index = allocation->index;
            allocations_.removeAt(allocation->index);
            Alloc::deallocate(allocation);
        }
        idle.clear();
    }
    freeBytes_ = 0;
}

template <typename Alloc>
void PoolAllocator<Alloc>::deallocateAll() {
    for (Allocation* allocation : allocations_) Alloc::deallocate(allocation);
    allocations_.clear();
    for (ArrayList<Allocation*>& idle : free_) idle.clear();
    usedBytes_ = 0;
    freeBytes_ = 0;
}

// The member bodies are visible only here, so each allocator in use needs its line.
template class PoolAllocator<Allocator>;
template class PoolAllocator<AlignedAllocator<16>>;

} // namespace qeva
