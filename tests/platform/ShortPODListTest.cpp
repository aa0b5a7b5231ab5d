/*
 * Follows a list that keeps up to three entries within itself and moves to an allocated block
 * beyond that, in both directions. The counting allocator tells which of the two places is in use,
 * while the values show that nothing is lost on the way or shared between copies.
 */
#include "platform/ShortPODList.h"

#include <gmock/gmock.h>

#include <vector>

#include "CountingAllocator.h"
#include "platform/ArrayList.h"

namespace {

using testing::ElementsAre;
using List = qeva::ShortPODList<unsigned, unsigned, 3>;

std::vector<unsigned> valuesOf(const List& list) { return {list.begin(), list.end()}; }

List listOf(unsigned count) {
    List list;
    for (unsigned i = 0; i < count; ++i) list.add(i);
    return list;
}

TEST(ShortPODList, TakesABlockOnlyBeyondItsOwnPlaces) {
    CountingAllocator counting;
    List list = listOf(3);
    EXPECT_EQ(counting.allocations, 0u);
    // The argument refers to an entry in the very places that this call leaves for a block. Its
    // value must survive the move.
    list.add(list[0]);
    EXPECT_EQ(list.capacity(), 6u);
    for (unsigned i = 4; i < 7; ++i) list.add(i);
    EXPECT_EQ(list.capacity(), 12u);
    EXPECT_THAT(valuesOf(list), ElementsAre(0, 1, 2, 0, 4, 5, 6));
}

TEST(ShortPODList, RemovalMovesTheLastEntryAndComesBackInline) {
    CountingAllocator counting;
    List list = listOf(5);
    // The last entry, 4, fills the gap, so the order isn't kept. Four entries still need the
    // block.
    list.removeAt(1);
    EXPECT_THAT(valuesOf(list), ElementsAre(0, 4, 2, 3));
    EXPECT_EQ(counting.liveCount(), 1u);
    // Removes by value: 3 moves to the front, and the remaining three fit inside the list again,
    // so the block is freed.
    list.remove(0);
    EXPECT_THAT(valuesOf(list), ElementsAre(3, 4, 2));
    EXPECT_EQ(counting.liveCount(), 0u);
    // A value that isn't in the list changes nothing.
    list.remove(7);
    list.remove(2);
    EXPECT_THAT(valuesOf(list), ElementsAre(3, 4));
    EXPECT_FALSE(list.contains(2));
}

TEST(ShortPODList, CopiesOwnTheirValues) {
    CountingAllocator counting;
    // Two entries stay within the list and five need a block, so both ways of copying are covered.
    for (unsigned count : {2u, 5u}) {
        qeva::ArrayList<List> lists; // growing moves them
        for (int i = 0; i < 9; ++i) lists.addNew(listOf(count));
        // Four entries give the target a block of its own, which the assignment has to replace.
        List copy = listOf(4);
        copy = lists[0];
        lists[0][1] = 50;
        lists[1] = lists[0];
        lists[0].clear();
        EXPECT_EQ(copy.size(), count);
        EXPECT_EQ(copy[1], 1u);
        EXPECT_EQ(lists[1][1], 50u);
    }
}

} // namespace
