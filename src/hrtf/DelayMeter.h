#pragma once

#include "hrtf/HRTF.h"

namespace qeva {

/// Measures how much later than the first of its channels each filter passes a sound on: for two
/// ears, the interaural time difference. It is the shift, in whole samples, at which the filters'
/// envelopes match best.
class DelayMeter {
public:
    /// For a set whose filters hold their delays in taps or phases. The set must outlive this.
    explicit DelayMeter(const HRTF& set);

    /// Writes the delays of every channel and sample of a shell, one of them 0 in each sample.
    void measure(const HRTF::Shell& shell, HRTF::Rows& delays, HRTF::ThreadLocalData& scratch);

private:
    /// Leaves the spectrum of a filter's envelope in the row, with room for shifts either way.
    void findEnvelope(const float* filter, float* row, HRTF::ThreadLocalData& scratch);
    /// The samples by which one envelope trails another. Overwrites its spectrum.
    float findLag(const float* reference, float* envelope);

    const HRTF& set_;
    math::FFTReal<float> fft_;
    HRTF::Rows envelopes_; ///< the first channel's, and that of the one being compared to it
};

} // namespace qeva
