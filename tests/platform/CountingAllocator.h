/*
 * Puts itself behind the engine's allocation hooks and keeps a record of the live blocks, with
 * totals that tests can read. The record and the totals are static, so only one object may live at
 * a time, and a new one starts them afresh. A mutex guards them while threads allocate.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <mutex>

#include "platform/Allocator.h"

/// While one lives, every block that passes the allocation hooks is on record; at its end all must
/// have been returned.
class CountingAllocator {
public:
    CountingAllocator() {
        qeva::Allocator::allocator = allocate;
        qeva::Allocator::deallocator = deallocate;
        live().clear();
        allocations = liveBytes = peakBytes = 0;
    }

    ~CountingAllocator() {
        EXPECT_EQ(live().size(), 0u) << "blocks that were never returned";
        qeva::Allocator::allocator = std::malloc;
        qeva::Allocator::deallocator = std::free;
    }

    static size_t liveCount() {
        std::lock_guard lock(mutex());
        return live().size();
    }

    static inline size_t allocations = 0;
    static inline size_t liveBytes = 0;
    static inline size_t peakBytes = 0;

private:
    static void* allocate(size_t bytes) {
        void* block = std::malloc(bytes);
        std::lock_guard lock(mutex());
        live()[block] = bytes;
        // The sum is updated first, so the peak is compared with the total that includes this
        // block.
        peakBytes = std::max(peakBytes, liveBytes += bytes);
        ++allocations;
        return block;
    }

    static void deallocate(void* block) {
        std::lock_guard lock(mutex());
        // Looking up an unknown block with [] would insert it, and the erase below would then find
        // it and report nothing.
        if (live().contains(block)) liveBytes -= live()[block];
        EXPECT_EQ(live().erase(block), 1u) << "returned a block that the hook never gave";
        std::free(block);
    }

    /// With their sizes.
    static std::map<void*, size_t>& live() {
        static std::map<void*, size_t> blocks;
        return blocks;
    }
    static std::mutex& mutex() {
        static std::mutex instance;
        return instance;
    }
};
