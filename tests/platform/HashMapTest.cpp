/*
 * Checks the hash map's visiting order, its agreement with std::unordered_map over many random
 * steps, and its reuse of memory. The tests pass hashes themselves, which lets them choose the
 * bucket an entry falls into and force collisions.
 */
#include "platform/HashMap.h"

#include <gmock/gmock.h>

#include <random>
#include <unordered_map>
#include <vector>

#include "CountingAllocator.h"

namespace {

using testing::ElementsAre;

using Map = qeva::HashMap<unsigned, int, unsigned, unsigned>;

std::vector<unsigned> keysOf(const Map& map) {
    std::vector<unsigned> keys;
    for (auto [key, value] : map) keys.push_back(key);
    return keys;
}

TEST(HashMap, VisitsBucketsThenChains) {
    Map map;
    EXPECT_THAT(keysOf(map), ElementsAre());
    // There are 23 buckets at first. The hash 0 counts as 1.
    for (unsigned key : {24u, 5u, 1u, 47u, 0u, 22u}) map.add(key, key, 0);
    // Modulo 23, the hashes 24, 1, 47 and 0 (as 1) all fall into bucket 1, in the order they were
    // added; 5 and 22 have their own.
    EXPECT_THAT(keysOf(map), ElementsAre(24, 1, 47, 0, 5, 22));

    // Removing the entry at the iterator must leave it able to go on to the next.
    for (auto entry = map.begin(); entry != map.end(); ++entry)
        if (entry.key() == 1 || entry.key() == 24 || entry.key() == 22) map.remove(entry);
    EXPECT_THAT(keysOf(map), ElementsAre(47, 0, 5));

    map.add(70, 70, 0); // into the first gap of its chain
    EXPECT_THAT(keysOf(map), ElementsAre(70, 47, 0, 5));

    // These 13 make 17 entries. None falls into bucket 0, so 70 in bucket 1 stays in front; with
    // 53 buckets, 106 falls into bucket 0 and comes first.
    for (unsigned key = 100; key < 113; ++key) map.add(key, key, 0);
    EXPECT_EQ(keysOf(map).front(), 70u);
    map.add(113, 113, 0); // the 18th entry brings 53 buckets
    EXPECT_EQ(keysOf(map).front(), 106u);
}

TEST(HashMap, AgreesWithAModelThroughGrowthAndRemoval) {
    CountingAllocator counting;
    // Values own memory. Hashes collide, also with different keys, and some are 0.
    qeva::HashMap<unsigned, qeva::ArrayList<unsigned>, uint64_t, uint64_t> map;
    std::unordered_map<unsigned, unsigned> model;
    // Three neighbouring keys share a hash, and keys 0 to 2 have the hash 0. The low 33 bits are
    // always 0, so the upper half has to count.
    const auto hashOf = [](unsigned key) { return uint64_t(key / 3) << 33; };

    std::mt19937 random(1);
    for (unsigned i = 0; i < 20000; ++i) {
        const unsigned key = random() % 500;
        auto* found = map.find(hashOf(key), key);
        ASSERT_EQ(found != nullptr, model.contains(key));
        // A key that is present is removed and an absent one added, so the map keeps growing and
        // shrinking.
        if (found) {
            ASSERT_EQ((*found)[0], model[key]);
            EXPECT_TRUE(map.remove(hashOf(key), key));
            model.erase(key);
        } else {
            EXPECT_FALSE(map.remove(hashOf(key), key));
            map.addNew(hashOf(key), key)->addNew(i);
            model[key] = i;
        }
        ASSERT_EQ(map.size(), model.size());
    }
    for (auto [key, value] : map) {
        EXPECT_EQ(value[0], model.at(key));
        // An entry visited twice would no longer be in the model, and at() would throw.
        model.erase(key);
    }
    EXPECT_TRUE(model.empty()) << "every entry is visited";
}

TEST(HashMap, AllocatesNothingAtASteadySize) {
    CountingAllocator counting;
    Map map;
    for (unsigned key = 0; key < 30; ++key) map.add(key, key, 1);
    map.remove(3, 3);
    const size_t before = counting.allocations;
    for (int round = 0; round < 100; ++round) {
        // The entry reuses a removed one's place, yet its value must start at 0.
        EXPECT_EQ(*map.addNew(3, 3), 0);
        map.remove(3, 3);
    }
    map.clear();
    EXPECT_EQ(map.find(5, 5), nullptr);
    for (unsigned key = 0; key < 30; ++key) map.add(key * 53, key, 1); // all in one bucket
    EXPECT_EQ(counting.allocations, before);
}

} // namespace
