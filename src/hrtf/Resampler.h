#pragma once

#include "platform/PODArray.h"

namespace qeva {

/// Brings filters, such as HRIRs, from one sample rate and length to another. Each output tap is a
/// sum of the input taps around it, weighted by a low-pass. A filter keeps its gain.
class Resampler {
public:
    /// `ratio` is the output rate over the input rate. Each output tap sums up to `tapCount` input
    /// taps, at least 2; the low-pass ends at `cutoff` cycles per input sample. `lead` input taps
    /// of silence come first.
    void design(size_t inputLength, size_t outputLength, float ratio, size_t tapCount, float cutoff,
                size_t lead = 0);

    void apply(const float* input, float* output) const;

private:
    /// The input taps of one output tap.
    struct Row {
        size_t first;
        size_t count;
    };

    PODArray<Row> rows_;
    PODArray<float, 2> weights_; ///< [output tap][input tap, from the row's first]
};

} // namespace qeva
