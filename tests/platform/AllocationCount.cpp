#include "AllocationCount.h"

#include <cstdlib>
#include <new>

thread_local size_t AllocationCount::total = 0;

void* operator new(size_t size) {
    ++AllocationCount::total;
    if (void* block = std::malloc(size ? size : 1)) return block;
    throw std::bad_alloc();
}

void* operator new(size_t size, std::align_val_t alignment) {
    ++AllocationCount::total;
    const size_t boundary = size_t(alignment);
    if (void* block = std::aligned_alloc(boundary, (size + boundary) / boundary * boundary))
        return block;
    throw std::bad_alloc();
}

void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, size_t) noexcept { std::free(block); }
void operator delete(void* block, std::align_val_t) noexcept { std::free(block); }
void operator delete(void* block, size_t, std::align_val_t) noexcept { std::free(block); }
