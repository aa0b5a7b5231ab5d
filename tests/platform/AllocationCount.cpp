/*
 * Replaces the global `new` and `delete`, and the C allocation functions where the address
 * sanitizer is absent, to count a thread's blocks and make its `new` fail or call back on demand.
 * All forms of `new` here go through newBlock, which ends in posix_memalign. State is kept per
 * thread, so other threads disturb neither a count nor a shortage.
 */
#include "AllocationCount.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <utility>

namespace {

thread_local size_t blocks = 0;
// SIZE_MAX stands for no shortage. With 2, two calls of `new` succeed and the third throws.
thread_local size_t newBlocksLeft = SIZE_MAX;
thread_local const std::function<void()>* callBeforeNew = nullptr;

void* newBlock(size_t size, size_t alignment) {
    // The pointer is cleared before the call, so a `new` inside the call does not start it again.
    if (const auto* call = std::exchange(callBeforeNew, nullptr)) (*call)();
    if (newBlocksLeft == 0) throw std::bad_alloc();
    --newBlocksLeft;
    void* block;
    // A size of 0 becomes 1, since `new` must return a valid pointer even then.
    if (posix_memalign(&block, alignment, size ? size : 1) != 0) throw std::bad_alloc();
    return block;
}

} // namespace

size_t AllocationCount::total() { return blocks; }

MemoryShortage::MemoryShortage(size_t blocksLeft) { newBlocksLeft = blocksLeft; }
MemoryShortage::~MemoryShortage() { newBlocksLeft = SIZE_MAX; }

CallBeforeNew::CallBeforeNew(std::function<void()> call) : call_(std::move(call)) {
    // Points into this object, which therefore has to stay where it is until its destructor clears
    // the pointer.
    callBeforeNew = &call_;
}
CallBeforeNew::~CallBeforeNew() { callBeforeNew = nullptr; }

void* operator new(size_t size) { return newBlock(size, alignof(std::max_align_t)); }
void* operator new(size_t size, std::align_val_t alignment) {
    return newBlock(size, std::max(size_t(alignment), alignof(std::max_align_t)));
}
void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, size_t) noexcept { std::free(block); }
void operator delete(void* block, std::align_val_t) noexcept { std::free(block); }
void operator delete(void* block, size_t, std::align_val_t) noexcept { std::free(block); }

// `new` and the engine's hooks all end in the C library's allocator, so blocks are counted there.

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

// The C library's own names for its allocator: calling malloc from the replacement below would
// recurse without end.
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
    // Counts as one block even if the old one is resized in place.
    ++blocks;
    return __libc_realloc(block, size);
}

void* aligned_alloc(size_t alignment, size_t size) noexcept {
    ++blocks;
    return __libc_memalign(alignment, size);
}

int posix_memalign(void** block, size_t alignment, size_t size) noexcept {
    // Adds nothing to the count itself, because aligned_alloc below already does.
    if (alignment < sizeof(void*) || (alignment & (alignment - 1)) != 0) return EINVAL;
    *block = aligned_alloc(alignment, size);
    return *block ? 0 : ENOMEM;
}

} // extern "C"
#pragma GCC visibility pop

#endif
