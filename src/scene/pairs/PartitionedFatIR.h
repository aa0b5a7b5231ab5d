#pragma once

#include <algorithm>

#include "platform/PoolAllocator.h"
#include "scene/Tuning.h"
#include "scene/pairs/FatIRSample.h"

namespace qeva {

/// The bins of one partition of the convolution.
struct FatIRPartition {
    /// `binsPerPartition` samples whose bands share their harmonics. Null stands for silence.
    float* bins = nullptr;
    /// Of the energy that is added. New bins have nothing to be averaged with, so it is 1 for them.
    float weight = 1.0f;
};

/// A pair's diffuse energy with one bin for each sample of audio, from the pair's base delay on:
/// what an impulse response for convolution is made of.
struct PartitionedFatIR {
    static constexpr uint32_t binsPerPartition = tuning::partitionLength;

    /// The pool must outlive the record.
    PartitionedFatIR(AlignedPoolAllocator& allocator, const FatIRFormat& format);
    PartitionedFatIR(const PartitionedFatIR&) = delete;
    PartitionedFatIR& operator=(const PartitionedFatIR&) = delete;
    ~PartitionedFatIR() { reset(); }

    /// The delay is at least 0.
    template <size_t B, size_t L>
    void add(float delaySeconds, math::SIMDArray<float, B> energy,
             const DirectionHarmonics<L>& direction) {
        const auto bin = uint32_t(delaySeconds * binsPerSecond);
        const uint32_t index = bin / binsPerPartition;
        if (index >= partitions.size() || !partitions[index].bins) [[unlikely]]
            provideBins(index);
        length = std::max(length, bin + 1);
        const FatIRPartition& partition = partitions[index];
        FatIRSample<B, L, false>::at(partition.bins, bin % binsPerPartition)
            .add(energy * partition.weight, direction);
    }

    /// Of the partitions that there are now.
    void setWeight(float smoothingWeight);

    /// Appends partitions without bins until there are at least so many.
    void extendTo(uint32_t partitionCount);
    /// The bins of a partition, which need not exist yet. New ones are silent.
    float* provideBins(uint32_t partitionIndex);
    /// The same for a caller who writes every bin: new ones hold anything.
    float* binsToOverwrite(uint32_t partitionIndex);
    /// Drops all later partitions. `length` is left to the caller.
    void shortenTo(uint32_t partitionCount);

    /// Empties the record and returns its blocks to the pool.
    void reset();

    size_t partitionFloats() const { return size_t(binsPerPartition) * sampleFloats; }

    ArrayList<FatIRPartition, uint32_t> partitions;
    uint32_t length = 0; ///< in bins

    const float binsPerSecond;
    const uint32_t sampleFloats;

private:
    AlignedPoolAllocator& allocator_;
};

} // namespace qeva
