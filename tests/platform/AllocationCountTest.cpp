#include "AllocationCount.h"

#include <gtest/gtest.h>

#include "platform/Allocator.h"
#include "platform/SampleMemory.h"

// Every test that says "nothing is allocated" is only as good as this.
TEST(AllocationCount, SeesNewTheHooksAndSampleBuffers) {
    const AllocationCount count;
    void* volatile block = operator new(8);
    operator delete(block);
    EXPECT_EQ(count.sinceStart(), 1u);

    block = operator new(64, std::align_val_t(64));
    operator delete(block, std::align_val_t(64));
    EXPECT_EQ(count.sinceStart(), 2u);

    qeva::Allocator::deallocate(qeva::Allocator::allocate(8));
    EXPECT_EQ(count.sinceStart(), 3u);

    qx_FreeSamples(qx_AllocSamples(8));
    EXPECT_EQ(count.sinceStart(), 4u);
}
