#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <iterator>
#include <new>
#include <type_traits>
#include <utility>

#include "platform/Allocator.h"
#include "platform/ArrayList.h"
#include "platform/Primes.h"

namespace qeva {

/// The hashes of the usual keys.
inline uint64_t hashKey(const void* key) {
    return ((reinterpret_cast<uintptr_t>(key) >> 2) * 0x823CEEB7) ^ 0xFC459139;
}
inline uint32_t hashKey(uint32_t key) { return key; }

/// Values found by their keys. The caller hashes each key and passes the hash with it.
///
/// Visits follow the buckets, and within a bucket the order of its chain. A pointer to a value
/// stays valid until the map grows. A cleared map allocates nothing until it outgrows its old size.
template <typename K, typename V, typename Hash, typename Index, typename Alloc = Allocator>
class HashMap {
public:
    static_assert(std::is_trivially_copyable_v<K>);

    HashMap() = default;
    HashMap(const HashMap&) = delete;
    HashMap& operator=(const HashMap&) = delete;

    ~HashMap() {
        destroyValues();
        releaseSlots();
    }

    /// Adds an entry whose key must not be in the map yet.
    V* add(Hash hash, K key, V value) {
        const Index slot = takeSlot(hash, key);
        return new (values_ + slot) V(std::move(value));
    }

    /// The same with a default value: plain fields are 0.
    V* addNew(Hash hash, K key) {
        const Index slot = takeSlot(hash, key);
        return new (values_ + slot) V();
    }

    /// Null when the map has no such key.
    V* find(Hash hash, K key) {
        const Index node = findNode(hash, key);
        return node == NONE ? nullptr : values_ + nodes_[node].slot;
    }
    const V* find(Hash hash, K key) const { return const_cast<HashMap*>(this)->find(hash, key); }

    /// Whether there was such a key.
    bool remove(Hash hash, K key) {
        const Index node = findNode(hash, key);
        if (node != NONE) removeNode(node);
        return node != NONE;
    }

    /// Keeps all memory.
    void clear() {
        destroyValues();
        std::fill_n(hashes_, slotCapacity_, Hash(0));
        freeSlots_.clear();
        count_ = 0;
        clearBuckets();
    }

    Index size() const { return count_; }
    bool isEmpty() const { return count_ == 0; }

    /// A position in the map. `for (auto [key, value] : map)` visits every entry; a loop that
    /// removes some holds the iterator itself: `if (…) map.remove(entry)`, then `++entry` as ever.
    template <typename Map>
    class IteratorOf {
    public:
        using Value = std::conditional_t<std::is_const_v<Map>, const V, V>;
        struct Entry {
            const K& key;
            Value& value;
        };

        explicit IteratorOf(Map& map) : map_(map) { skipEmpty(); }

        const K& key() const { return map_.keys_[slot()]; }
        Value& value() const { return map_.values_[slot()]; }
        Entry operator*() const { return {key(), value()}; }
        IteratorOf& operator++() {
            advance();
            skipEmpty();
            return *this;
        }
        bool operator==(std::default_sentinel_t) const { return bucket_ == map_.bucketCount_; }

    private:
        friend HashMap;

        Index slot() const { return map_.nodes_[node_].slot; }
        void advance() {
            node_ = map_.nodes_[node_].next;
            if (node_ == NONE) node_ = ++bucket_;
        }
        void skipEmpty() {
            while (bucket_ != map_.bucketCount_ && slot() == NONE) advance();
        }

        Map& map_;
        Index bucket_ = 0;
        Index node_ = 0;
    };

    auto begin() { return IteratorOf<HashMap>(*this); }
    auto begin() const { return IteratorOf<const HashMap>(*this); }
    std::default_sentinel_t end() const { return {}; }

    /// Removes the entry at the iterator, which then stands between its neighbours.
    void remove(const IteratorOf<HashMap>& entry) { removeNode(entry.node_); }

private:
    static constexpr Index NONE = ~Index(0);

    /// A link of a bucket's chain. One whose entry is gone stays and takes the next entry.
    struct Node {
        Index next = NONE;
        Index slot = NONE;
    };

    /// A stored hash of 0 marks a free slot.
    static Hash stored(Hash hash) { return hash ? hash : 1; }

    Index findNode(Hash hash, const K& key) const {
        if (!bucketCount_) return NONE;
        hash = stored(hash);
        Index node = static_cast<Index>(hash % bucketCount_);
        for (; node != NONE; node = nodes_[node].next) {
            const Index slot = nodes_[node].slot;
            if (slot != NONE && hashes_[slot] == hash && keys_[slot] == key) break;
        }
        return node;
    }

    void removeNode(Index node) {
        const Index slot = std::exchange(nodes_[node].slot, NONE);
        values_[slot].~V();
        hashes_[slot] = 0;
        freeSlots_.addNew(slot);
        --count_;
    }

    /// Enters a key; its value is still to be constructed.
    Index takeSlot(Hash hash, const K& key) {
        if (freeSlots_.isEmpty() && count_ == slotCapacity_)
            resizeKeyValueArrays(slotCapacity_ ? 2 * slotCapacity_ : 8);
        const Index slot = freeSlots_.isEmpty() ? count_ : freeSlots_.removeLast();
        hashes_[slot] = stored(hash);
        keys_[slot] = key;
        ++count_;
        if (count_ <= threshold_)
            link(slot);
        else
            resizeBuckets(bucketCount_ ? PRIMES_64[std::bit_width(2 * bucketCount_) - 1] : 23);
        return slot;
    }

    /// Puts a slot into the first empty node of its bucket's chain, or into a new one at the end.
    void link(Index slot) {
        Index node = static_cast<Index>(hashes_[slot] % bucketCount_);
        while (nodes_[node].slot != NONE) {
            if (nodes_[node].next == NONE) {
                nodes_[node].next = nodes_.size();
                nodes_.addNew();
            }
            node = nodes_[node].next;
        }
        nodes_[node].slot = slot;
    }

    void resizeBuckets(Index n) {
        bucketCount_ = n;
        threshold_ = static_cast<Index>(uint64_t(n) * 3 / 4);
        nodes_.resize(n + threshold_); // enough even if all entries share a bucket
        clearBuckets();
        for (Index slot = 0; slot < slotCapacity_; ++slot)
            if (hashes_[slot]) link(slot);
    }

    void clearBuckets() {
        nodes_.clear();
        for (Index i = 0; i < bucketCount_; ++i) nodes_.addNew();
    }

    void resizeKeyValueArrays(Index n) {
        Hash* hashes = allocate<Hash>(n);
        K* keys = allocate<K>(n);
        V* values = allocate<V>(n);
        // The arrays grow only when every slot is taken.
        for (Index slot = 0; slot < slotCapacity_; ++slot) {
            hashes[slot] = hashes_[slot];
            keys[slot] = keys_[slot];
            new (values + slot) V(std::move(values_[slot]));
            values_[slot].~V();
        }
        std::fill(hashes + slotCapacity_, hashes + n, Hash(0));
        releaseSlots();
        hashes_ = hashes;
        keys_ = keys;
        values_ = values;
        slotCapacity_ = n;
    }

    void destroyValues() {
        for (Index slot = 0; slot < slotCapacity_; ++slot)
            if (hashes_[slot]) values_[slot].~V();
    }

    void releaseSlots() {
        if (!slotCapacity_) return;
        Alloc::deallocate(hashes_);
        Alloc::deallocate(keys_);
        Alloc::deallocate(values_);
    }

    template <typename T>
    static T* allocate(Index n) {
        return static_cast<T*>(Alloc::allocate(sizeof(T) * n));
    }

    /// The heads of all buckets, then the further links of their chains.
    ArrayList<Node, Index, Alloc> nodes_;
    Index bucketCount_ = 0;
    Index threshold_ = 0; ///< the most entries that these buckets take

    Hash* hashes_ = nullptr;
    K* keys_ = nullptr;
    V* values_ = nullptr;
    Index slotCapacity_ = 0;
    ArrayList<Index, Index, Alloc> freeSlots_;
    Index count_ = 0;
};

} // namespace qeva
