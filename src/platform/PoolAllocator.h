#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "platform/Allocator.h"
#include "platform/ArrayList.h"

namespace qeva {

/// Recycles blocks of many sizes that come and go at a high rate.
///
/// A returned block waits, idle, for a request that it fits and that has the same highest bit in
/// its size. As soon as more bytes are idle than in use, all idle blocks go back to the hooks. Not
/// locked: each pool belongs to one owner.
template <typename Alloc>
class PoolAllocator {
public:
    PoolAllocator() = default;
    PoolAllocator(const PoolAllocator&) = delete;
    PoolAllocator& operator=(const PoolAllocator&) = delete;
    ~PoolAllocator() { deallocateAll(); }

    void* allocate(size_t bytes);
    /// Takes back a block of this pool, or null.
    void deallocate(void* block);

    /// Returns the idle blocks to the hooks.
    void deallocateUnused();
    /// Returns all blocks, those in use too.
    void deallocateAll();

    size_t usedBytes() const { return usedBytes_; }
    size_t freeBytes() const { return freeBytes_; }

private:
    /// Stands before each block and keeps the allocator's alignment up to 16 bytes.
    struct Allocation {
        size_t size;
        size_t index; ///< in `allocations_`
    };
    static_assert(sizeof(Allocation) == 16);

    static size_t sizeClass(size_t bytes);

    ArrayList<Allocation*> allocations_;
    std::array<ArrayList<Allocation*>, 64> free_; ///< by size class, in the order of their return
    size_t usedBytes_ = 0;
    size_t freeBytes_ = 0;
};

/// The same with blocks aligned to 16 bytes.
using AlignedPoolAllocator = PoolAllocator<AlignedAllocator<16>>;

} // namespace qeva
