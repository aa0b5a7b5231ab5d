/*
 * Resampling is a matrix product: `design` works out a run of input taps and windowed-sinc weights
 * for each output tap, and `apply` only sums products. `design` comes first, and its result then
 * serves every filter with that input length.
 */
#include "hrtf/Resampler.h"

#include <cmath>
#include <numbers>

namespace qeva {

void Resampler::design(size_t inputLength, size_t outputLength, float ratio, size_t tapCount,
                       float cutoff, size_t lead) {
    constexpr double pi = std::numbers::pi;
    rows_.resize(outputLength);
    weights_.resize(outputLength, tapCount);
    // Dividing by the ratio keeps the gain: at ratio 2 there are twice as many output taps, each
    // half as high.
    const double height = 2.0 * cutoff / ratio;
    for (size_t j = 0; j < outputLength; ++j) {
        // With ratio 2 and a lead of 3, output tap 8 lies at input tap 8 / 2 − 3 = 1.
        const double position = double(j) / ratio - double(lead);
        const double first = std::floor(position - 0.5 * double(tapCount));
        Row& row = rows_[j];
        row = {0, 0};
        for (size_t i = 0; i < tapCount; ++i) {
            const double tap = first + double(i);
            // Taps outside the input count as silence. Those left are consecutive, so a first
            // index and a count describe them; a row without any gives 0.
            if (!(tap >= 0.0 && tap < double(inputLength))) continue;
            if (row.count == 0) row.first = size_t(tap);

            const double distance = tap - position;
            const double hann = 0.5 + 0.5 * std::cos(2.0 * pi * distance / double(tapCount));
            const double angle = 2.0 * pi * cutoff * distance;
            const double sinc = angle == 0.0 ? 1.0 : std::sin(angle) / angle;
            weights_.row(j)[row.count++] = float(height * hann * sinc);
        }
    }
}

void Resampler::apply(const float* input, float* output) const {
    for (size_t j = 0; j < rows_.size(); ++j) {
        const Row row = rows_[j];
        const float* weights = weights_.row(j);
        float sum = 0.0f;
        for (size_t i = 0; i < row.count; ++i) sum += input[row.first + i] * weights[i];
        output[j] = sum;
    }
}

} // namespace qeva
