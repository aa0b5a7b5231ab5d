/*
 * Keeps the list of partitions and takes a block from the pool only when a partition's bins are
 * first asked for. A partition without a block still holds its place, so that a bin's number
 * divided by the partition length finds it.
 */
#include "scene/pairs/PartitionedFatIR.h"

namespace qeva {

PartitionedFatIR::PartitionedFatIR(AlignedPoolAllocator& allocator, const FatIRFormat& format)
    : binsPerSecond(format.sampleRate),
      sampleFloats(fatIRSampleFloats(format.bandCount, format.shOrder, false)),
      allocator_(allocator) {}

void PartitionedFatIR::setWeight(float smoothingWeight) {
    for (FatIRPartition& partition : partitions) partition.weight = smoothingWeight;
}

void PartitionedFatIR::extendTo(uint32_t partitionCount) {
    while (partitions.size() < partitionCount) partitions.addNew();
}

float* PartitionedFatIR::provideBins(uint32_t partitionIndex) {
    // Asked before the block is provided: afterwards old bins look like new ones, and clearing
    // them would wipe stored energy.
    const bool isNew = partitionIndex >= partitions.size() || !partitions[partitionIndex].bins;
    float* bins = binsToOverwrite(partitionIndex);
    if (isNew) std::fill_n(bins, partitionFloats(), 0.0f);
    return bins;
}

float* PartitionedFatIR::binsToOverwrite(uint32_t partitionIndex) {
    extendTo(partitionIndex + 1);
    FatIRPartition& partition = partitions[partitionIndex];
    // This replaces the whole record, so the weight returns to 1 even if `setWeight` had lowered
    // it.
    if (!partition.bins)
        partition = {static_cast<float*>(allocator_.allocate(sizeof(float) * partitionFloats()))};
    return partition.bins;
}

void PartitionedFatIR::shortenTo(uint32_t partitionCount) {
    while (partitions.size() > partitionCount) allocator_.deallocate(partitions.removeLast().bins);
}

void PartitionedFatIR::reset() {
    shortenTo(0);
    length = 0;
}

} // namespace qeva
