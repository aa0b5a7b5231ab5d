#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <mutex>
#include <set>

#include "platform/Allocator.h"

/// While one lives, every block that passes the allocation hooks is on record; at its end all must
/// have been returned.
class CountingAllocator {
public:
    CountingAllocator() {
        qeva::Allocator::allocator = allocate;
        qeva::Allocator::deallocator = deallocate;
        live().clear();
        allocations = 0;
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

private:
    static void* allocate(size_t bytes) {
        void* block = std::malloc(bytes);
        std::lock_guard lock(mutex());
        live().insert(block);
        ++allocations;
        return block;
    }

    static void deallocate(void* block) {
        std::lock_guard lock(mutex());
        EXPECT_EQ(live().erase(block), 1u) << "returned a block that the hook never gave";
        std::free(block);
    }

    static std::set<void*>& live() {
        static std::set<void*> blocks;
        return blocks;
    }
    static std::mutex& mutex() {
        static std::mutex instance;
        return instance;
    }
};
