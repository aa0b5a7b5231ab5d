#pragma once

#include <bit>
#include <iterator>
#include <new>
#include <utility>

#include "platform/Allocator.h"
#include "platform/ArrayList.h"

namespace qeva {

/// Objects that keep their address and a small integer handle, their index, for their whole life.
///
/// They live in blocks of 2^L that never move. The index freed last is given out first. Adding may
/// move the table of blocks, so a look-up by index must not run beside it; a pointer to an object
/// may be used meanwhile.
template <typename T, size_t L, typename Index = unsigned int, typename Alloc = Allocator>
class PersistentPool {
public:
    PersistentPool() = default;
    PersistentPool(const PersistentPool&) = delete;
    PersistentPool& operator=(const PersistentPool&) = delete;

    ~PersistentPool() { clear(); }

    /// Constructs an object from the arguments and returns its index.
    template <typename... Arguments>
    Index addNew(Arguments&&... arguments) {
        const Index index = freeIndices_.isEmpty() ? count_ : freeIndices_.removeLast();
        if (index == placeCount()) {
            blocks_.addNew(new (Alloc::allocate(sizeof(Block))) Block);
            freeIndices_.resize(std::bit_ceil(placeCount()));
        }
        ++count_;
        new (&(*this)[index]) T(std::forward<Arguments>(arguments)...);
        isAlive(index) = true;
        return index;
    }

    /// Allocates nothing.
    void remove(Index index) {
        (*this)[index].~T();
        isAlive(index) = false;
        freeIndices_.addNew(index);
        --count_;
    }

    /// Destroys all objects. Indices start from 0 again.
    void clear() {
        for (T& element : *this) element.~T();
        for (Block* block : blocks_) Alloc::deallocate(block);
        blocks_.clear();
        freeIndices_.clear();
        count_ = 0;
    }

    /// Whether the index, which may come from anywhere, names a living object.
    bool contains(Index index) const { return index < placeCount() && isAlive(index); }
    /// Whether it names this very object.
    bool contains(Index index, const T* element) const {
        return contains(index) && &(*this)[index] == element;
    }

    T& operator[](Index index) { return blocks_[index >> L]->elements()[index & mask]; }
    const T& operator[](Index index) const { return blocks_[index >> L]->elements()[index & mask]; }

    Index size() const { return count_; }
    bool isEmpty() const { return count_ == 0; }

    /// Visits the living objects in the order of their indices. The one that it stands at may be
    /// removed.
    template <typename Pool>
    class IteratorOf {
    public:
        explicit IteratorOf(Pool& pool) : pool_(pool) { skipFree(); }

        Index index() const { return index_; }
        auto& operator*() const { return pool_[index_]; }
        auto* operator->() const { return &pool_[index_]; }
        IteratorOf& operator++() {
            ++index_;
            skipFree();
            return *this;
        }
        bool operator==(std::default_sentinel_t) const { return index_ >= pool_.placeCount(); }

    private:
        void skipFree() {
            while (index_ < pool_.placeCount() && !pool_.isAlive(index_)) ++index_;
        }

        Pool& pool_;
        Index index_ = 0;
    };

    auto begin() { return IteratorOf<PersistentPool>(*this); }
    auto begin() const { return IteratorOf<const PersistentPool>(*this); }
    std::default_sentinel_t end() const { return {}; }

private:
    static constexpr Index mask = (Index(1) << L) - 1;

    struct Block {
        T* elements() { return reinterpret_cast<T*>(places); }

        alignas(T) std::byte places[sizeof(T) << L];
        bool alive[size_t(1) << L] = {};
    };

    Index placeCount() const { return blocks_.size() << L; }
    bool& isAlive(Index index) { return blocks_[index >> L]->alive[index & mask]; }
    bool isAlive(Index index) const { return blocks_[index >> L]->alive[index & mask]; }

    ArrayList<Block*, Index, Alloc> blocks_;
    ArrayList<Index, Index, Alloc> freeIndices_;
    Index count_ = 0;
};

} // namespace qeva
