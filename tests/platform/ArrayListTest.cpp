/*
 * Checks how the two array containers grow, copy and remove, with CountingAllocator watching the
 * blocks. It fails a test at its end if one was not returned, so the ownership tests need no
 * checks of their own for leaks.
 */
#include "platform/ArrayList.h"

#include <gtest/gtest.h>

#include <numeric>
#include <string>
#include <vector>

#include "CountingAllocator.h"
#include "platform/PODArray.h"

namespace {

using qeva::Allocator;
using qeva::ArrayList;
using qeva::PODArray;

/// Owns a block from the hooks, as the engine's records do.
struct Owner {
    explicit Owner(int value) : value(new (Allocator::allocate(sizeof(int))) int(value)) {}
    Owner(const Owner& other) : Owner(*other.value) {}
    // Writes into the block it already owns, so assignment neither allocates nor leaves two owners
    // of one block.
    Owner& operator=(const Owner& other) {
        *value = *other.value;
        return *this;
    }
    ~Owner() { Allocator::deallocate(value); }
    int* value;
};

TEST(ArrayList, GrowsFromEightByDoublingAndKeepsOrder) {
    CountingAllocator counting;
    ArrayList<int, unsigned> list;
    for (int i = 0; i < 17; ++i) {
        list.addNew(i);
        EXPECT_EQ(list.capacity(), i < 8 ? 8u : i < 16 ? 16u : 32u);
    }
    for (int i = 0; i < 17; ++i) EXPECT_EQ(list[i], i);

    list.clear();
    // The three blocks had room for 8, 16 and 32 elements; 20 and one more still fit the last.
    list.resize(20);
    list.addNew(5);
    EXPECT_EQ(counting.allocations, 3u) << "a cleared list reuses its block";
}

TEST(ArrayList, OwnsItsElementsThroughGrowthCopiesAndRemoval) {
    CountingAllocator counting;
    ArrayList<Owner> list;
    for (int i = 0; i < 9; ++i) list.addNew(i);
    list.addNew(list[3]); // an element of the list itself, also when it grows

    ArrayList<Owner> copy(list);
    ArrayList<Owner> assigned;
    assigned.addNew(100);
    // The element 100 that was there before has to give its block back.
    assigned = copy;
    *copy[0].value = 50;
    EXPECT_EQ(*list[0].value, 0);
    EXPECT_EQ(*assigned[0].value, 0);
    EXPECT_EQ(assigned.size(), 10u);

    // The last element fills the gap: 0 1 2 ... 8 3 becomes 0 3 2 ... 8. Removing index 8 then
    // takes the last one itself, which leaves 7 at the end.
    list.removeAt(1);
    EXPECT_EQ(*list[1].value, 3);
    list.removeAt(8);
    EXPECT_EQ(*list.removeLast().value, 7);
    EXPECT_EQ(list.size(), 7u);
}

std::vector<int> rowsOf(const PODArray<int, 2>& array) {
    return {array.data(), array.data() + array.size()};
}

TEST(PODArray, TwoExtentsKeepWhatBothSizesShare) {
    PODArray<int, 2> array;
    array.resize(2, 3);
    std::iota(array.data(), array.data() + 6, 1); // 1 2 3 / 4 5 6

    array.resize(2, 2);
    EXPECT_EQ(rowsOf(array), (std::vector{1, 2, 4, 5}));
    // Row 1 now starts at index 3 instead of 2, so its 4 and 5 have to move although the block
    // stays.
    array.resize(2, 3); // inside the old block
    EXPECT_EQ(array.row(1)[0], 4);
    EXPECT_EQ(array.row(1)[1], 5);
    array.resize(3, 4); // in a new one
    EXPECT_EQ(array.capacity(), 12u);
    EXPECT_EQ(array.row(0)[1], 2);
    EXPECT_EQ(array.row(1)[1], 5);
}

TEST(PODArray, ReallocatesOnlyToGrow) {
    CountingAllocator counting;
    PODArray<float, 1, unsigned, qeva::AlignedAllocator<16>> array;
    array.resize(10);
    array[9] = 2.5f;
    const auto copy = array;
    array.resize(4);
    array.resize(10);
    // One block for the array and one for its copy. Going down to 4 and back to 10 needs none.
    EXPECT_EQ(counting.allocations, 2u);
    EXPECT_EQ(copy[9], 2.5f);
    array.resize(11);
    // Grows to exactly the size asked for, without doubling as ArrayList does.
    EXPECT_EQ(array.capacity(), 11u);
}

} // namespace
