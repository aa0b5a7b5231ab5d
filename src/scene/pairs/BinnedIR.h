#pragma once

#include "platform/PoolAllocator.h"
#include "scene/pairs/FatIRSample.h"

namespace qeva {

/// A pair's diffuse energy as a coarse histogram, from the pair's base delay on: what reverberation
/// times are estimated from. A bin is as long as `tuning::partitionsPerBin` partitions.
struct BinnedIR {
    /// The pool must outlive the record.
    BinnedIR(AlignedPoolAllocator& allocator, const FatIRFormat& format);
    BinnedIR(const BinnedIR&) = delete;
    BinnedIR& operator=(const BinnedIR&) = delete;
    ~BinnedIR() { reset(); }

    /// The delay is at least 0.
    template <size_t B, size_t L>
    void add(float delaySeconds, math::SIMDArray<float, B> energy,
             const DirectionHarmonics<L>& direction) {
        const uint32_t bin = cover(delaySeconds);
        FatIRSample<B, L, true>::at(bins, bin).add(energy * weight, direction);
    }

    /// The bin of a delay. The histogram grows to hold it.
    uint32_t cover(float delaySeconds) {
        const auto bin = uint32_t(delaySeconds * binsPerSecond);
        if (bin >= binCount) [[unlikely]]
            extendTo(bin + 1);
        return bin;
    }
    /// Appends silent bins until there are at least so many.
    void extendTo(uint32_t count);

    /// Empties the record and returns its block to the pool.
    void reset();

    /// Samples with harmonics for each band; null until there are some.
    float* bins = nullptr;
    /// Lowering it cuts the histogram: what lies beyond counts for nothing.
    uint32_t binCount = 0;
    /// Of the energy that is added, here and to the pair's early reflections.
    float weight = 1.0f;

    const float binsPerSecond;
    const uint32_t sampleFloats;

private:
    AlignedPoolAllocator& allocator_;
    uint32_t capacity_ = 0;
};

} // namespace qeva
