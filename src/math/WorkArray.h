#pragma once

#include <alloca.h>

#include <cstddef>

#include "platform/Allocator.h"

namespace qeva::math {

/// Calls run(T*) with room for `count` values: on the stack while that is small enough for any
/// thread, beyond it from the allocation hooks.
template <typename T, typename Run>
void withWorkArray(size_t count, Run run) {
    constexpr size_t maxStackBytes = 64 * 1024;
    const size_t bytes = count * sizeof(T);
    if (bytes <= maxStackBytes) {
        run(static_cast<T*>(alloca(bytes)));
    } else {
        void* block = AlignedAllocator<16>::allocate(bytes);
        run(static_cast<T*>(block));
        AlignedAllocator<16>::deallocate(block);
    }
}

} // namespace qeva::math
