/*
 * Checks which root stands for a set after merges, including merges within one set.
 */
#include "platform/DisjointSet.h"

#include <gtest/gtest.h>

namespace {

TEST(DisjointSet, TheFirstRootStandsForMergedSets) {
    qeva::DisjointSet<char> set;
    for (char name : {'a', 'b', 'c', 'd', 'e', 'f'}) set.add(name);
    set.merge(0, 1);
    set.merge(3, 2);
    // The roots are 3 for element 2 and 0 for element 1; the first argument's root, 3, remains.
    set.merge(2, 1); // joins {a, b} to {d, c}
    set.merge(0, 2); // already one
    set.merge(4, 4);

    const unsigned roots[] = {3, 3, 3, 3, 4, 5};
    for (unsigned i = 0; i < 6; ++i) EXPECT_EQ(set.findRoot(i), roots[i]) << i;
    EXPECT_EQ(set[set.findRoot(1)], 'd');
}

} // namespace
