#pragma once

#include <memory>
#include <utility>

#include "platform/Allocator.h"

namespace qeva {

/// A counted reference: the object goes with the last one, on whichever thread drops it. Copying
/// one allocates nothing. Threads may share the object, but each needs a reference of its own.
template <typename T>
using Shared = std::shared_ptr<T>;

/// Finds an object for as long as it lives, without keeping it alive.
template <typename T>
using Weak = std::weak_ptr<T>;

/// The allocation hooks in the form that the standard library asks for.
template <typename T>
struct HookAllocator {
    using value_type = T;

    HookAllocator() = default;
    template <typename Other>
    HookAllocator(const HookAllocator<Other>&) {}

    T* allocate(size_t count) {
        static_assert(alignof(T) <= alignment);
        return static_cast<T*>(AlignedAllocator<alignment>::allocate(count * sizeof(T)));
    }
    void deallocate(T* block, size_t) { AlignedAllocator<alignment>::deallocate(block); }
    bool operator==(const HookAllocator&) const = default;

private:
    static constexpr size_t alignment = 64;
};

/// The only way to make one: the object and its count are one block from the hooks.
template <typename T, typename... Arguments>
Shared<T> makeShared(Arguments&&... arguments) {
    return std::allocate_shared<T>(HookAllocator<T>(), std::forward<Arguments>(arguments)...);
}

} // namespace qeva
