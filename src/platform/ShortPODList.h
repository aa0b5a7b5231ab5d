#pragma once

#include <algorithm>
#include <type_traits>
#include <utility>

#include "platform/Allocator.h"

namespace qeva {

/// A list of plain values that holds up to N of them inside itself and takes a block only for more:
/// made for the many lists that are nearly always short, such as the edges at a vertex.
template <typename T, typename SizeT, size_t N, typename Alloc = Allocator>
class ShortPODList {
public:
    static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);

    ShortPODList() {}
    ShortPODList(const ShortPODList& other) : ShortPODList() { copyFrom(other); }
    ShortPODList(ShortPODList&& other) noexcept : ShortPODList() { takeFrom(other); }

    ShortPODList& operator=(const ShortPODList& other) {
        if (this == &other) return *this;
        clear();
        copyFrom(other);
        return *this;
    }

    ShortPODList& operator=(ShortPODList&& other) noexcept {
        if (this == &other) return *this;
        clear();
        takeFrom(other);
        return *this;
    }

    ~ShortPODList() { clear(); }

    void add(T value) {
        if (size_ == capacity_) {
            T* larger = allocate(2 * capacity_);
            std::copy_n(data(), size_, larger);
            if (!isInline()) Alloc::deallocate(block_);
            block_ = larger;
            capacity_ *= 2;
        }
        data()[size_++] = value;
    }

    /// Removes a value by moving the last one into its place.
    void removeAt(SizeT index) {
        data()[index] = data()[--size_];
        if (isInline() || size_ > N) return;
        T* block = block_;
        std::copy_n(block, N, own_);
        Alloc::deallocate(block);
        capacity_ = N;
    }

    /// Removes the first entry that equals the value, if there is one.
    void remove(T value) {
        const SizeT index = static_cast<SizeT>(std::find(begin(), end(), value) - begin());
        if (index < size_) removeAt(index);
    }

    bool contains(T value) const { return std::find(begin(), end(), value) != end(); }

    /// Empties the list and releases its block.
    void clear() {
        if (!isInline()) Alloc::deallocate(block_);
        size_ = 0;
        capacity_ = N;
    }

    T& operator[](SizeT index) { return data()[index]; }
    const T& operator[](SizeT index) const { return data()[index]; }

    T* data() { return isInline() ? own_ : block_; }
    const T* data() const { return isInline() ? own_ : block_; }
    SizeT size() const { return size_; }
    SizeT capacity() const { return capacity_; }
    bool isEmpty() const { return size_ == 0; }

    T* begin() { return data(); }
    T* end() { return data() + size_; }
    const T* begin() const { return data(); }
    const T* end() const { return data() + size_; }

private:
    static T* allocate(SizeT n) { return static_cast<T*>(Alloc::allocate(sizeof(T) * n)); }
    bool isInline() const { return capacity_ == N; }

    // Both expect this list to be empty.
    void copyFrom(const ShortPODList& other) {
        if (!other.isInline()) block_ = allocate(other.capacity_);
        capacity_ = other.capacity_;
        size_ = other.size_;
        std::copy_n(other.data(), size_, data());
    }

    void takeFrom(ShortPODList& other) {
        if (other.isInline()) {
            copyFrom(other);
            other.size_ = 0;
            return;
        }
        block_ = other.block_;
        capacity_ = std::exchange(other.capacity_, SizeT(N));
        size_ = std::exchange(other.size_, SizeT(0));
    }

    SizeT size_ = 0;
    SizeT capacity_ = N;
    union {
        T own_[N];
        T* block_ = nullptr;
    };
};

} // namespace qeva
