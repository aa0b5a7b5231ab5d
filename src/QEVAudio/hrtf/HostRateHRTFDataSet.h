#pragma once

#include <vector>

#include "QEVAudio/hrtf/HRTFDataSet.h"
#include "QEVAudio/hrtf/HRTFResampler.h"

namespace QevHQ {

/// A data set whose `hrirs`, `delays` and `shHrirs` are at the host's rate. They are converted when
/// it is made, so that no voice has to. Everything else is the set's own.
class HostRateHRTFDataSet {
public:
    /// The resampler converts from the set's rate to the host's: some 200 directions in a
    /// millisecond.
    HostRateHRTFDataSet(const HRTFDataSet& set, int hostRate, const HRTFResampler& resampler);
    HostRateHRTFDataSet(HostRateHRTFDataSet&&) = default;
    HostRateHRTFDataSet& operator=(HostRateHRTFDataSet&&) = default;

    const HRTFDataSet& set() const { return set_; }
    /// The same for ambisonic fields of first order.
    const HRTFDataSet& firstOrderSet() const { return firstOrderSet_; }

private:
    HRTFDataSet set_, firstOrderSet_;
    std::vector<float> hrirs_; // empty for equal rates, like the others
    std::vector<int32_t> delays_;
    std::vector<float> shHrirs_, firstOrderShHrirs_;
};

} // namespace QevHQ
