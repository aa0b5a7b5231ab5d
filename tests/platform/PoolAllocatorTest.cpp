/*
 * Checks when a pool hands out a freed block again, when it returns idle blocks to the allocator
 * beneath it, and that blocks in use keep their contents. The counting allocator shows what passes
 * between the pool and the allocator beneath, while freeBytes() and usedBytes() show the pool's
 * own books.
 */
#include "platform/PoolAllocator.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include "CountingAllocator.h"

namespace {

using qeva::AlignedPoolAllocator;

TEST(PoolAllocator, ReusesIdleBlocksThatFitWithinTheirClass) {
    struct Case {
        size_t freed, requested;
        bool reused;
    };
    // A block of 100 bytes is too small for 110. It would hold 60, but that request belongs to a
    // smaller class and gets a block of its own.
    for (auto [freed, requested, reused] : {Case{100, 70, true},
                                            {100, 100, true},
                                            {100, 110, false},
                                            {100, 60, false},
                                            {1, 0, true}}) {
        CountingAllocator counting;
        qeva::PoolAllocator<qeva::Allocator> pool;
        pool.allocate(1000); // so that the freed block may stay idle
        void* block = pool.allocate(freed);
        pool.deallocate(block);
        EXPECT_EQ(pool.allocate(requested) == block, reused) << freed << ", " << requested;
    }
}

TEST(PoolAllocator, ReturnsAllIdleBlocksOnceTheyOutweighThoseInUse) {
    CountingAllocator counting;
    AlignedPoolAllocator pool;
    void* blocks[] = {pool.allocate(100), pool.allocate(300), pool.allocate(400)};
    // This leaves 100 + 300 bytes in use against 400 idle. A tie still keeps the idle block.
    pool.deallocate(blocks[2]);
    EXPECT_EQ(pool.freeBytes(), 400u) << "as many bytes are idle as in use";
    const size_t live = counting.liveCount();
    // Now 500 bytes are idle against 300 in use, so both idle blocks go back at once.
    pool.deallocate(blocks[0]);
    EXPECT_EQ(pool.freeBytes(), 0u);
    EXPECT_EQ(pool.usedBytes(), 300u);
    EXPECT_EQ(counting.liveCount(), live - 2 + 1) << "two blocks less, one more list of idle ones";

    // Each round makes a block and releases it to the hooks. Nothing piles up behind.
    const size_t before = counting.allocations;
    // 500 idle bytes outweigh the 300 in use, so no round can reuse the block of the round before.
    // The bound allows one allocation a round and a single one besides.
    for (int round = 0; round < 1000; ++round) pool.deallocate(pool.allocate(500));
    EXPECT_LE(counting.allocations, before + 1001);

    pool.deallocateAll();
    EXPECT_EQ(pool.usedBytes(), 0u);
    pool.allocate(100);
}

TEST(PoolAllocator, KeepsBlocksApartAndAlignedThroughLongUse) {
    CountingAllocator counting;
    AlignedPoolAllocator pool;
    struct Held {
        unsigned char* block;
        size_t size;
        unsigned char mark;
    };
    std::vector<Held> held;
    std::mt19937 random(1);
    for (int i = 0; i < 40000; ++i) {
        // A round that reaches 40 blocks releases one, so each round starts below 40 and adds a
        // block. Hence held is never empty when its size is used as a divisor below.
        if (held.size() < 40) {
            const size_t size = 1 + random() % 600;
            auto* block = static_cast<unsigned char*>(pool.allocate(size));
            ASSERT_EQ(reinterpret_cast<uintptr_t>(block) % 16, 0u);
            // The whole block is filled, and its first and last bytes are compared on release. A
            // neighbour that reached over either edge in the meantime would have changed them.
            std::memset(block, i & 255, size);
            held.push_back({block, size, static_cast<unsigned char>(i)});
        }
        if (held.size() == 40 || random() % 3 == 0) {
            // Swapping a random entry to the back makes the order of release random, and lets
            // pop_back() remove it.
            std::swap(held[random() % held.size()], held.back());
            const Held last = held.back();
            ASSERT_EQ(last.block[0], last.mark);
            ASSERT_EQ(last.block[last.size - 1], last.mark);
            pool.deallocate(last.block);
            held.pop_back();
        }
    }
}

} // namespace
