#include "QEVAudio/hrtf/HostRateHRTFDataSet.h"

#include <algorithm>
#include <cmath>

namespace QevHQ {
namespace {

std::vector<float> convertRows(const float* rows, size_t count, int fromLength, int toLength,
                               const HRTFResampler& resampler) {
    std::vector<float> converted(count * toLength);
    for (size_t row = 0; row < count; ++row) {
        float hrir[kShHrtfLengthDefault] = {};
        std::copy_n(rows + row * fromLength, fromLength, hrir);
        resampler.resampleFilter(hrir);
        std::copy_n(hrir, toLength, &converted[row * toLength]);
    }
    return converted;
}

} // namespace

HostRateHRTFDataSet::HostRateHRTFDataSet(const HRTFDataSet& set, int hostRate,
                                         const HRTFResampler& resampler)
    : set_(set) {
    if (set.sampleRate == hostRate) return;
    set_.sampleRate = hostRate;
    const size_t rows = 2 * size_t(directionCount(set));
    hrirs_ = convertRows(set.hrirs, rows, hrirLength(set), hrirLength(set_), resampler);
    set_.hrirs = hrirs_.data();

    delays_.resize(rows);
    for (size_t row = 0; row < rows; ++row) {
        delays_[row] = int32_t(std::lround(double(set.delays[row]) * hostRate / set.sampleRate));
    }
    set_.delays = delays_.data();

    set_.shHrirs = nullptr; // the length of a row may depend on whose rows they are
    shHrirs_ = convertRows(set.shHrirs, 2 * size_t(ambisonicChannelCount(set.shOrder)),
                           shHrirLength(set), shHrirLength(set_),
                           HRTFResampler(set.sampleRate, hostRate, kShHrtfLengthDefault));
    set_.shHrirs = shHrirs_.data();
}

} // namespace QevHQ
