#include "dsp/MultibandIIRFilter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qeva {

template <typename T, size_t Bands>
void MultibandIIRFilter<T, Bands>::setGain(const math::SIMDArray<T, Bands, 4>& gains,
                                           const FrequencyBands& bands, T sampleRate) {
    // In this order of arguments NaN becomes the floor, too.
    auto g = max(gains, math::SIMDArray<T, Bands, 4>(T(0.00001)));
    for (size_t b = 1; b + 1 < Bands; ++b) {
        const auto [low, high] = std::minmax({g[b - 1], g[b + 1]});
        g[b] = std::clamp(g[b], T(0.2) * low, T(5) * high);
    }

    // In double precision: beside the square of c at a low edge, a float would lose the gains.
    for (size_t k = 0; k + 1 < Bands; ++k) {
        const double x = std::clamp(double(bands[k].upperEdge) / sampleRate, 0.0001, 0.499);
        const double c = 1.0 / std::tan(std::numbers::pi * x);
        const double step = double(g[k + 1]) / g[k];
        const double A = std::sqrt(1.0 / step), S = std::sqrt(A);
        const double slope = std::numbers::sqrt2 * c * S, slopeBelow = std::numbers::sqrt2 * c / S;

        // Swapped, b0 and b2 would give the same gains and the least phase. As they are, the zeros
        // lie outside the unit circle, and between equal gains the shelf is the all-pass filter
        // that the crossover's two slopes add up to.
        const double a0 = 1.0 / A + slopeBelow + c * c;
        shelves_[k] = {.b0 = T(step * (A - slope + c * c) / a0),
                       .b1 = T(step * 2.0 * (A - c * c) / a0),
                       .b2 = T(step * (A + slope + c * c) / a0),
                       .a1 = T(2.0 * (1.0 / A - c * c) / a0),
                       .a2 = T((1.0 / A - slopeBelow + c * c) / a0)};
    }
    // Every shelf leaves the lowest frequencies as they are, so the chain starts at their gain.
    shelves_[0].b0 *= g[0];
    shelves_[0].b1 *= g[0];
    shelves_[0].b2 *= g[0];
}

template <typename T, size_t Bands>
void MultibandIIRFilter<T, Bands>::getIR(T* output, size_t n) const {
    State state;
    for (size_t i = 0; i < n; ++i) output[i] = process(i == 0 ? T(1) : T(0), state);
}

template class MultibandIIRFilter<float, 4>;
template class MultibandIIRFilter<float, 8>;
template class MultibandIIRFilter<float, 12>;

} // namespace qeva
