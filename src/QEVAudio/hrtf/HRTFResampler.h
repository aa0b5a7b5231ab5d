#pragma once

#include "QEVAudio/hrtf/HRTFDataSet.h"
#include "QEVAudio/signal/Samples.h"

namespace QevHQ {

/// Converts HRIRs of one length, up to kShHrtfLengthDefault samples, from one sample rate to
/// another. What no longer fits is cut.
///
/// Samples keep their height. As a filter, an HRIR gets louder by toRate ÷ fromRate. At a higher
/// rate, it starts 3 of its own samples later.
class HRTFResampler {
public:
    HRTFResampler(int fromRate, int toRate, int length = kHrtfLengthDefault);

    void resampleInPlace(float* hrir) const;

    /// Keeps the level of the filter instead.
    void resampleFilter(float* hrir) const;

private:
    int length_;
    float filterGain_;
    Samples traces_; // what each input sample leaves in the output; empty for equal rates
};

} // namespace QevHQ
