#include "platform/Allocator.h"

#include <cstdlib>

namespace qeva {

// Constant initialisation: both are in place before any other code of the module runs.
void* (*Allocator::allocator)(size_t) = std::malloc;
void (*Allocator::deallocator)(void*) = std::free;

void* Allocator::allocate(size_t bytes) {
    void* block = allocator(bytes);
    if (!block) std::abort();
    return block;
}

} // namespace qeva
