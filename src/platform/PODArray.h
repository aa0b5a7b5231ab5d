/*
 * Keeps one block that grows when the wanted size exceeds its capacity; a smaller size changes
 * only the extents, so memory stays for the next growth. With one extent growth drops the values,
 * with two it carries over the rows and columns that remain. Moving swaps blocks, so nothing is
 * allocated or copied.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>
#include <utility>

#include "platform/Allocator.h"

namespace qeva {

/// An owned block of plain values with one or two extents; with two, rows × columns, row by row.
/// New values are not initialised.
template <typename T, size_t D = 1, typename SizeT = size_t, typename Alloc = Allocator>
class PODArray {
public:
    static_assert(D == 1 || D == 2);
    static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);

    PODArray() = default;
    PODArray(const PODArray& other) { *this = other; }
    PODArray(PODArray&& other) noexcept { swap(other); }

    PODArray& operator=(const PODArray& other) {
        if (this == &other) return *this;
        // A block that is large enough is reused, so the capacity may stay above that of the
        // source.
        if (capacity_ < other.size()) reallocate(other.size());
        extents_ = other.extents_;
        // Two empty arrays may both hold null here, which memcpy must not be given.
        if (size()) std::memcpy(static_cast<void*>(data_), other.data_, size() * sizeof(T));
        return *this;
    }

    // The source leaves with this array's former block and releases it in its own destructor.
    PODArray& operator=(PODArray&& other) noexcept {
        swap(other);
        return *this;
    }

    ~PODArray() {
        if (data_) Alloc::deallocate(data_);
    }

    /// Sets the length. The values are lost when the block has to grow.
    void resize(SizeT n) requires(D == 1) {
        if (capacity_ < n) reallocate(n);
        extents_[0] = n;
    }

    /// Sets the extents. Values whose row and column exist before and after keep their place.
    void resize(SizeT rows, SizeT columns) requires(D == 2) {
        // The kept part and the old row length must be read before the new extents replace them.
        const SizeT keptRows = std::min(rows, extents_[0]);
        const SizeT keptColumns = std::min(columns, extents_[1]);
        const SizeT oldColumns = extents_[1];
        extents_ = {rows, columns};

        if (capacity_ < size()) {
            T* old = data_;
            capacity_ = size();
            data_ = static_cast<T*>(Alloc::allocate(sizeof(T) * capacity_));
            for (SizeT r = 0; r < keptRows; ++r)
                std::copy_n(old + r * oldColumns, keptColumns, data_ + r * columns);
            if (old) Alloc::deallocate(old);
        } else if (columns < oldColumns) {
            // Rows move towards the start, so the first goes first. From 3 columns to 2, row 1
            // moves from index 3 to 2, then row 2 from 6 to 4; the other way round, row 2 would
            // overwrite index 4 while row 1 still needs it.
            for (SizeT r = 1; r < keptRows; ++r) moveRow(r, oldColumns, columns, keptColumns);
        } else if (columns > oldColumns) {
            // Rows move towards the end, so the last goes first. From 2 columns to 3, row 2 moves
            // from index 4 to 6 before row 1 takes 3 and 4. Row 0 stays in place.
            for (SizeT r = keptRows; r-- > 1;) moveRow(r, oldColumns, columns, keptColumns);
        }
    }

    T& operator[](SizeT index) { return data_[index]; }
    const T& operator[](SizeT index) const { return data_[index]; }

    T* row(SizeT index) requires(D == 2) { return data_ + index * extents_[1]; }
    const T* row(SizeT index) const requires(D == 2) { return data_ + index * extents_[1]; }

    T* data() { return data_; }
    const T* data() const { return data_; }
    SizeT extent(size_t dimension) const { return extents_[dimension]; }
    SizeT capacity() const { return capacity_; }
    SizeT size() const {
        if constexpr (D == 1)
            return extents_[0];
        else
            return extents_[0] * extents_[1];
    }

private:
    // Frees before it allocates, so two blocks never exist at once. The extents are left to the
    // caller.
    void reallocate(SizeT n) {
        if (data_) Alloc::deallocate(data_);
        data_ = static_cast<T*>(Alloc::allocate(sizeof(T) * n));
        capacity_ = n;
    }

    // The old and new places of a row can overlap, hence memmove.
    void moveRow(SizeT row, SizeT oldColumns, SizeT columns, SizeT kept) {
        std::memmove(static_cast<void*>(data_ + row * columns), data_ + row * oldColumns,
                     kept * sizeof(T));
    }

    void swap(PODArray& other) noexcept {
        std::swap(data_, other.data_);
        std::swap(extents_, other.extents_);
        std::swap(capacity_, other.capacity_);
    }

    T* data_ = nullptr;
    std::array<SizeT, D> extents_{};
    SizeT capacity_ = 0;
};

} // namespace qeva
