/*
 * Checks that aligned blocks have the alignment asked for and go back to the hooks correctly, and
 * that a hook without memory ends the program.
 */
#include "platform/Allocator.h"

#include <gtest/gtest.h>

#include "CountingAllocator.h"

namespace {

template <size_t N>
void expectAligned() {
    for (size_t bytes : {0, 1, 100}) {
        void* block = qeva::AlignedAllocator<N>::allocate(bytes);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % N, 0u);
        qeva::AlignedAllocator<N>::deallocate(block);
    }
}

TEST(Allocator, AlignedBlocksReturnTheHooksOwnPointer) {
    CountingAllocator counting;
    expectAligned<16>();
    expectAligned<64>();
    expectAligned<128>();
    expectAligned<256>();
    // Null must not reach the hook, where CountingAllocator would report an unknown block. The 12
    // allocations are four alignments with three sizes each.
    qeva::AlignedAllocator<16>::deallocate(nullptr);
    EXPECT_EQ(counting.allocations, 12u);
}

TEST(AllocatorDeathTest, EndsWhenTheHookHasNoMemory) {
    EXPECT_DEATH(
        {
            qeva::Allocator::allocator = [](size_t) -> void* { return nullptr; };
            qeva::Allocator::allocate(1);
        },
        "");
}

} // namespace
