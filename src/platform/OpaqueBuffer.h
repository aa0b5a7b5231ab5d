#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

#include "platform/Allocator.h"
#include "platform/PODArray.h"

namespace qeva {

/// A growing run of plain records whose type is chosen at run time. The owner knows what it holds,
/// and may change the type when the buffer is empty.
template <typename SizeT = uint32_t, typename Alloc = AlignedAllocator<16>>
class OpaqueBuffer {
public:
    /// The record may come from this buffer.
    template <typename T>
    void add(T record) {
        static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);
        const SizeT used = count_ * sizeof(T);
        if (bytes_.size() < used + sizeof(T)) {
            PODArray<std::byte, 1, SizeT, Alloc> larger;
            larger.resize(std::max<SizeT>(2 * bytes_.size(), 8 * sizeof(T)));
            if (used) std::memcpy(larger.data(), bytes_.data(), used);
            bytes_ = std::move(larger);
        }
        new (bytes_.data() + used) T(record);
        ++count_;
    }

    template <typename T>
    const T* records() const {
        return reinterpret_cast<const T*>(bytes_.data());
    }

    SizeT count() const { return count_; }
    bool isEmpty() const { return count_ == 0; }

    /// Keeps the memory.
    void clear() { count_ = 0; }

private:
    PODArray<std::byte, 1, SizeT, Alloc> bytes_;
    SizeT count_ = 0;
};

} // namespace qeva
