/*
 * Fills pools, removes some of their objects, and checks which indices are handed out again, which
 * handles still count as living and what an iteration visits. Where a CountingAllocator is used,
 * it is declared before the pool, so that the pool is destroyed first, while the counting still
 * goes on.
 */
#include "platform/PersistentPool.h"

#include <gmock/gmock.h>

#include <vector>

#include "CountingAllocator.h"

namespace {

using testing::ElementsAre;

/// Owns memory, so that a missed or doubled destruction shows.
using Element = qeva::ArrayList<int>;

template <typename Pool>
std::vector<unsigned> indicesOf(const Pool& pool) {
    std::vector<unsigned> indices;
    for (auto element = pool.begin(); element != pool.end(); ++element)
        indices.push_back(element.index());
    return indices;
}

TEST(PersistentPool, KeepsAddressesAndReusesTheIndexFreedLast) {
    CountingAllocator counting;
    qeva::PersistentPool<Element, 1, unsigned, qeva::AlignedAllocator<16>> pool;
    std::vector<Element*> addresses;
    for (unsigned i = 0; i < 20; ++i) {
        EXPECT_EQ(pool.addNew(), i);
        pool[i].addNew(i);
        addresses.push_back(&pool[i]);
    }
    // Compared only after all twenty have been added, so that a pool that moves its objects as it
    // grows would fail.
    for (unsigned i = 0; i < 20; ++i) EXPECT_EQ(&pool[i], addresses[i]);

    // Freed in the order 2, 5, they come back as 5, 2. Only then does an index follow that was
    // never used, 20.
    pool.remove(2);
    pool.remove(5);
    EXPECT_EQ(pool.size(), 18u);
    EXPECT_EQ(pool.addNew(), 5u);
    EXPECT_TRUE(pool[5].isEmpty()) << "a new object, not the old one";
    EXPECT_EQ(pool.addNew(), 2u);
    EXPECT_EQ(pool.addNew(), 20u);
}

TEST(PersistentPool, TellsLivingObjectsFromStaleHandles) {
    qeva::PersistentPool<int, 3> pool;
    EXPECT_FALSE(pool.contains(0));
    for (int i = 0; i < 3; ++i) pool.addNew(i);
    int* removed = &pool[1];
    pool.remove(1);

    for (unsigned index : {1u, 3u, 8u, ~0u}) EXPECT_FALSE(pool.contains(index)) << index;
    EXPECT_TRUE(pool.contains(2, &pool[2]));
    // Index 2 is alive, but this address belonged to index 1. Both have to match.
    EXPECT_FALSE(pool.contains(2, removed));
}

TEST(PersistentPool, VisitsByIndexAlsoWhileRemoving) {
    CountingAllocator counting;
    qeva::PersistentPool<int, 0, size_t> pool;
    for (int i = 0; i < 6; ++i) pool.addNew(i);
    // The iterator stands on the removed object when it is advanced, and must still find the next
    // one. 0 and 3 go.
    for (auto element = pool.begin(); element != pool.end(); ++element)
        if (*element % 3 == 0) pool.remove(element.index());
    EXPECT_THAT(indicesOf(pool), ElementsAre(1, 2, 4, 5));
}

} // namespace
