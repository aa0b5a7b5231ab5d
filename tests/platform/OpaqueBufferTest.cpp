/*
 * Checks that buffers of untyped records keep their contents through growth, copies and a change
 * of record type, and allocate only when a block is too small. The last float of a record is
 * compared, so one copied in part would show.
 */
#include "platform/OpaqueBuffer.h"

#include <gtest/gtest.h>

#include "CountingAllocator.h"
#include "math/SIMDArray.h"
#include "platform/OpaqueObject.h"

namespace {

using Bands4 = qeva::math::SIMDArray<float, 4>;
using Bands12 = qeva::math::SIMDArray<float, 12>;

TEST(OpaqueBuffer, KeepsRecordsThroughGrowthAndCopies) {
    CountingAllocator counting;
    qeva::OpaqueBuffer<> buffer;
    for (int i = 0; i < 64; ++i) buffer.add(Bands4(i));
    buffer.add(buffer.records<Bands4>()[3]); // a record of the buffer itself, also when it grows
    const qeva::OpaqueBuffer<> copy = buffer;

    const size_t before = counting.allocations;
    buffer.clear();
    // These take 360 floats where the 65 records before took 260, so they fit only into the spare
    // room that growth left.
    for (int i = 0; i < 30; ++i) buffer.add(Bands12(-i));
    EXPECT_EQ(counting.allocations, before) << "a cleared buffer reuses its block";

    ASSERT_EQ(copy.count(), 65u);
    for (int i = 0; i < 64; ++i) EXPECT_EQ(copy.records<Bands4>()[i][3], i);
    EXPECT_EQ(copy.records<Bands4>()[64][3], 3);
    for (int i = 0; i < 30; ++i) EXPECT_EQ(buffer.records<Bands12>()[i][11], -i);
}

TEST(OpaqueObject, ReallocatesOnlyForALargerRecord) {
    CountingAllocator counting;
    qeva::OpaqueObject<> object;
    EXPECT_TRUE(object.isEmpty());
    object.set(Bands12(1.0f));
    object.set(Bands4(2.0f));
    const auto copy = object;
    object.set(Bands12(3.0f));
    // One block for the object and one for its copy. The smaller record keeps the larger block,
    // which then takes the last one.
    EXPECT_EQ(counting.allocations, 2u);
    EXPECT_EQ(copy.get<Bands4>()[3], 2.0f);
    EXPECT_EQ(object.get<Bands12>()[11], 3.0f);
}

} // namespace
