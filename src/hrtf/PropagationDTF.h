#pragma once

#include "dsp/FrequencyBands.h"
#include "hrtf/HRTF.h"

namespace qeva {

/// A directivity: how loud something radiates or hears in each direction, band by band. It is the
/// first channel of the outermost shell of a set, in spherical harmonics. Rays are weighted by it,
/// see `SH::dot`.
class PropagationDTF {
public:
    /// False when the set can't be converted.
    bool initialize(const HRTF* hrtf, const FrequencyBands&, size_t maxOrder);

    /// For each of the (shOrder() + 1)² harmonics `bandCount()` magnitudes, at a 16-byte boundary.
    const float* coefficients() const { return coefficients_.data(); }
    size_t shOrder() const { return shOrder_; }
    size_t bandCount() const { return bandCount_; } ///< 0 until initialised
    /// The set that it was made from, which is the caller's.
    const HRTF* hrtf() const { return hrtf_; }

private:
    void copyDTF(const HRTF& harmonics, const FrequencyBands&, size_t maxOrder);

    PODArray<float, 1, size_t, AlignedAllocator<16>> coefficients_;
    size_t shOrder_ = 0;
    size_t bandCount_ = 0;
    const HRTF* hrtf_ = nullptr;
};

} // namespace qeva
