#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <type_traits>

#include "platform/Allocator.h"
#include "platform/PODArray.h"

namespace qeva {

/// One plain record whose type is chosen at run time, such as a material in 4, 8 or 12 bands. The
/// owner knows what it holds.
template <typename SizeT = uint32_t, typename Alloc = AlignedAllocator<16>>
class OpaqueObject {
public:
    template <typename T>
    T& set(const T& record) {
        static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);
        bytes_.resize(sizeof(T));
        return *new (bytes_.data()) T(record);
    }

    template <typename T>
    const T& get() const {
        return *reinterpret_cast<const T*>(bytes_.data());
    }

    bool isEmpty() const { return bytes_.size() == 0; }

private:
    PODArray<std::byte, 1, SizeT, Alloc> bytes_;
};

} // namespace qeva
