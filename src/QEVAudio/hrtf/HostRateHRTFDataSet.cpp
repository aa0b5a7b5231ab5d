/*
 * Converts a set's impulse responses and delays to another rate, row by row, and points copies of
 * its record at the results. The vectors own the converted tables, so the two sets are valid only
 * while this object, or the one it was moved to, lives. At equal rates, both keep pointing at the
 * original tables.
 */
#include "QEVAudio/hrtf/HostRateHRTFDataSet.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace QevHQ {
namespace {

std::vector<float> convertRows(const float* rows, size_t count, int fromLength, int toLength,
                               const HRTFResampler& resampler) {
    std::vector<float> converted(count * toLength);
    for (size_t row = 0; row < count; ++row) {
        // The resampler works in place over its full length, which can exceed the row's, so zeros
        // must follow the row.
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
    : set_(set), firstOrderSet_(firstOrderHRTFDataSet(set)) {
    if (set.sampleRate == hostRate) return;
    // Has to come first: hrirLength(set_) derives the new row length from it.
    set_.sampleRate = hostRate;
    const size_t rows = 2 * size_t(directionCount(set));
    hrirs_ = convertRows(set.hrirs, rows, hrirLength(set), hrirLength(set_), resampler);
    set_.hrirs = hrirs_.data();

    delays_.resize(rows);
    for (size_t row = 0; row < rows; ++row) {
        // A delay of 30 samples at 48000 Hz becomes 27.56 at 44100 Hz, rounded to 28.
        delays_[row] = int32_t(std::lround(double(set.delays[row]) * hostRate / set.sampleRate));
    }
    set_.delays = delays_.data();

    const HRTFResampler shResampler(set.sampleRate, hostRate, kShHrtfLengthDefault);
    const auto convertHarmonics = [&](const HRTFDataSet& from) {
        HRTFDataSet to = set_;
        to.shHrirs = nullptr; // the length of a row may depend on whose rows they are
        return convertRows(from.shHrirs, 2 * size_t(ambisonicChannelCount(from.shOrder)),
                           shHrirLength(from), shHrirLength(to), shResampler);
    };
    shHrirs_ = convertHarmonics(set);
    set_.shHrirs = shHrirs_.data();

    // The old record still describes the harmonics to convert, while the converted set supplies
    // all other tables.
    const HRTFDataSet firstOrderSet = std::exchange(firstOrderSet_, set_);
    if (firstOrderSet.shHrirs == set.shHrirs) return; // it has no harmonics of its own
    firstOrderShHrirs_ = convertHarmonics(firstOrderSet);
    firstOrderSet_.shOrder = firstOrderSet.shOrder;
    firstOrderSet_.shHrirs = firstOrderShHrirs_.data();
}

} // namespace QevHQ
