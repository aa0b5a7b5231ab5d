/*
 * Grows and empties a histogram in a pool's block, where bins from `binCount` on have no meaning
 * until `extendTo` silences them.
 */
#include "scene/pairs/BinnedIR.h"

#include <algorithm>
#include <bit>

#include "scene/Tuning.h"

namespace qeva {

namespace {

constexpr uint32_t minCapacity = 64;

} // namespace

BinnedIR::BinnedIR(AlignedPoolAllocator& allocator, const FatIRFormat& format)
    : binsPerSecond(format.sampleRate / float(tuning::partitionLength * tuning::partitionsPerBin)),
      sampleFloats(fatIRSampleFloats(format.bandCount, format.shOrder, true)),
      allocator_(allocator) {}

void BinnedIR::extendTo(uint32_t count) {
    if (count <= binCount) return;
    const size_t usedFloats = size_t(binCount) * sampleFloats;
    if (count > capacity_) {
        // Powers of two keep moves rare: 65 bins get a block for 128, and only the 129th needs
        // another.
        capacity_ = std::max(std::bit_ceil(count), minCapacity);
        auto* larger =
            static_cast<float*>(allocator_.allocate(sizeof(float) * capacity_ * sampleFloats));
        std::copy_n(bins, usedFloats, larger);
        allocator_.deallocate(std::exchange(bins, larger));
    }
    // Needed without a new block too: where `binCount` was lowered, old sums still lie beyond it.
    std::fill(bins + usedFloats, bins + size_t(count) * sampleFloats, 0.0f);
    binCount = count;
}

void BinnedIR::reset() {
    allocator_.deallocate(std::exchange(bins, nullptr));
    binCount = capacity_ = 0;
    weight = 1.0f;
}

} // namespace qeva
