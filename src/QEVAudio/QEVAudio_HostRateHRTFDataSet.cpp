/*
 * Converts the responses and delays of a data set to the host's rate once, on construction, and
 * points its own copy of the set at the results.
 */
#include "QEVAudio/QEVAudio_HostRateHRTFDataSet.h"

#include <algorithm>
#include <cmath>

namespace QevHQ {

HostRateHRTFDataSet::HostRateHRTFDataSet(const HRTFDataSet& set, int hostRate,
                                         const HRTFResampler& resampler)
    : set_(set) {
    // At equal rates the copy goes on using the caller's tables, and the vectors stay empty.
    if (set.sampleRate == hostRate) return;
    set_.sampleRate = hostRate;
    const int fromLength = hrirLength(set);
    const int toLength = hrirLength(set_);
    const size_t rows = 2 * size_t(directionCount(set));

    hrirs_.resize(rows * toLength);
    delays_.resize(rows);
    for (size_t row = 0; row < rows; ++row) {
        float hrir[kHrtfLengthDefault] = {};
        std::copy_n(set.hrirs + row * fromLength, fromLength, hrir);
        resampler.resampleFilter(hrir);
        std::copy_n(hrir, toLength, &hrirs_[row * toLength]);

        // Delays from a file can be anything.
        const double delay = double(set.delays[row]) * hostRate / set.sampleRate;
        // 30 samples at 44100 Hz become 32.65 at 48000 Hz, stored as 33. The clamp comes before
        // the cast, which is undefined for values beyond int32_t.
        delays_[row] = int32_t(std::clamp(std::round(delay), -1e9, 1e9));
    }
    set_.hrirs = hrirs_.data();
    set_.delays = delays_.data();
}

} // namespace QevHQ
