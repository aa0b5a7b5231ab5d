#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

namespace qeva {

/// The process-wide hooks through which all memory of the propagation engine passes.
///
/// They may be replaced, both together, only while no engine object exists, and must themselves be
/// safe to call from several threads. Containers take an allocator type as a template argument:
/// this one or an `AlignedAllocator`; neither has any state.
class Allocator {
public:
    static void* (*allocator)(size_t bytes);
    static void (*deallocator)(void* block);

    /// Never null: the process ends when the hook has no memory left.
    static void* allocate(size_t bytes);
    static void deallocate(void* block) { deallocator(block); }

    /// new and delete through the hooks.
    template <typename T, typename... Arguments>
    static T* create(Arguments&&... arguments) {
        return new (allocate(sizeof(T))) T(std::forward<Arguments>(arguments)...);
    }
    template <typename T>
    static void destroy(T* object) {
        object->~T();
        deallocate(object);
    }
};

/// Blocks aligned to N bytes, a power of two. The hook's own pointer stands in the eight bytes
/// before a block.
template <size_t N>
class AlignedAllocator {
public:
    static_assert(N >= 8 && (N & (N - 1)) == 0);

    static void* allocate(size_t bytes) {
        void* raw = Allocator::allocate(bytes + N + 7);
        const uintptr_t block = (reinterpret_cast<uintptr_t>(raw) + N + 7) & ~uintptr_t(N - 1);
        reinterpret_cast<void**>(block)[-1] = raw;
        return reinterpret_cast<void*>(block);
    }

    static void deallocate(void* block) {
        if (block) Allocator::deallocate(static_cast<void**>(block)[-1]);
    }
};

} // namespace qeva
