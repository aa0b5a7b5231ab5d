#pragma once

#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

#include "platform/Allocator.h"

namespace qeva {

/// A growable array. Pointers into it stay valid until it grows.
template <typename T, typename SizeT = size_t, typename Alloc = Allocator>
class ArrayList {
public:
    ArrayList() = default;

    ArrayList(const ArrayList& other) : capacity_(other.capacity_) {
        if (capacity_) data_ = allocate(capacity_);
        for (; size_ < other.size_; ++size_) new (data_ + size_) T(other.data_[size_]);
    }

    ArrayList(ArrayList&& other) noexcept { swap(other); }

    /// Keeps its block when that is large enough.
    ArrayList& operator=(const ArrayList& other) {
        if (this == &other) return *this;
        clear();
        if (capacity_ < other.size_) resize(other.capacity_);
        for (; size_ < other.size_; ++size_) new (data_ + size_) T(other.data_[size_]);
        return *this;
    }

    ArrayList& operator=(ArrayList&& other) noexcept {
        swap(other);
        return *this;
    }

    ~ArrayList() {
        clear();
        if (data_) Alloc::deallocate(data_);
    }

    /// Reserves room for n elements. Never shrinks, and never changes the size.
    void resize(SizeT n) {
        if (capacity_ >= n) return;
        T* grown = allocate(n);
        if constexpr (std::is_trivially_copyable_v<T>) {
            if (size_) std::memcpy(static_cast<void*>(grown), data_, size_ * sizeof(T));
        } else {
            for (SizeT i = 0; i < size_; ++i) new (grown + i) T(std::move(data_[i]));
            for (SizeT i = 0; i < size_; ++i) data_[i].~T();
        }
        if (data_) Alloc::deallocate(data_);
        data_ = grown;
        capacity_ = n;
    }

    /// Appends an element constructed from the arguments. They may refer into this list.
    template <typename... Arguments>
    T* addNew(Arguments&&... arguments) {
        if (size_ < capacity_)
            return new (data_ + size_++) T(std::forward<Arguments>(arguments)...);
        T element(std::forward<Arguments>(arguments)...);
        resize(size_ ? 2 * size_ : 8);
        return new (data_ + size_++) T(std::move(element));
    }

    T removeLast() {
        T last = std::move(data_[--size_]);
        data_[size_].~T();
        return last;
    }

    /// Removes an element by moving the last one into its place.
    void removeAt(SizeT index) {
        if (index + 1 != size_) data_[index] = std::move(data_[size_ - 1]);
        data_[--size_].~T();
    }

    /// Destroys the elements and keeps the block.
    void clear() {
        for (SizeT i = 0; i < size_; ++i) data_[i].~T();
        size_ = 0;
    }

    T& operator[](SizeT index) { return data_[index]; }
    const T& operator[](SizeT index) const { return data_[index]; }
    T& last() { return data_[size_ - 1]; }

    T* data() { return data_; }
    const T* data() const { return data_; }
    SizeT size() const { return size_; }
    SizeT capacity() const { return capacity_; }
    bool isEmpty() const { return size_ == 0; }

    T* begin() { return data_; }
    T* end() { return data_ + size_; }
    const T* begin() const { return data_; }
    const T* end() const { return data_ + size_; }

private:
    static T* allocate(SizeT n) { return static_cast<T*>(Alloc::allocate(sizeof(T) * n)); }

    void swap(ArrayList& other) noexcept {
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
        std::swap(capacity_, other.capacity_);
    }

    T* data_ = nullptr;
    SizeT size_ = 0;
    SizeT capacity_ = 0;
};

} // namespace qeva
