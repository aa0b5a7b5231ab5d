#include "AllocationCount.h"

#include <cerrno>
#include <cstdlib>

// `new` and the engine's hooks all end in the C library's allocator, so blocks are counted there.

namespace {
thread_local size_t blocks = 0;
}

size_t AllocationCount::total() { return blocks; }

#ifndef __has_feature
#define __has_feature(feature) 0
#endif

#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)

// The address sanitizer has its own allocator, and reports each block here.
extern "C" [[gnu::visibility("default")]] void __sanitizer_malloc_hook(const volatile void*,
                                                                       size_t) {
    ++blocks;
}

#else

#pragma GCC visibility push(default)
extern "C" {

void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* block, size_t size);
void* __libc_memalign(size_t alignment, size_t size);

void* malloc(size_t size) noexcept {
    ++blocks;
    return __libc_malloc(size);
}

void* calloc(size_t count, size_t size) noexcept {
    ++blocks;
    return __libc_calloc(count, size);
}

void* realloc(void* block, size_t size) noexcept {
    ++blocks;
    return __libc_realloc(block, size);
}

void* aligned_alloc(size_t alignment, size_t size) noexcept {
    ++blocks;
    return __libc_memalign(alignment, size);
}

int posix_memalign(void** block, size_t alignment, size_t size) noexcept {
    if (alignment < sizeof(void*) || (alignment & (alignment - 1)) != 0) return EINVAL;
    *block = aligned_alloc(alignment, size);
    return *block ? 0 : ENOMEM;
}

} // extern "C"
#pragma GCC visibility pop

#endif
