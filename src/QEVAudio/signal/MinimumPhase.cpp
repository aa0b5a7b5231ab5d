/*
 * Derives a filter's phase from its magnitudes, then the filter from both. The log magnitudes are
 * transformed to the cepstrum, folded and transformed back, which leaves the phase in the
 * imaginary parts; a last inverse transform yields the samples. Every step overwrites the same
 * work array, so their order is fixed.
 */
#include "QEVAudio/signal/MinimumPhase.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace QevHQ {

MinimumPhaseDesigner::MinimumPhaseDesigner(int length) : fft_(Fft::Complex, length) {
    if (fft_) work_.resize(length);
}

void MinimumPhaseDesigner::design(const float* magnitudes, float* filter, int taps) {
    const int n = length();
    const int half = n / 2;
    float* const data = reinterpret_cast<float*>(work_.data());

    std::fill(work_.begin(), work_.end(), complex{});
    absLog(magnitudes, work_.data(), half + 1);
    // An even log spectrum makes the cepstrum real.
    for (int k = 1; k < half; ++k) work_[n - k] = work_[k];
    fft_.inverseOrdered(data, data);

    // The cepstrum's two halves are mirror images, so folding one onto the other doubles it.
    for (int k = 1; k < half; ++k) work_[k] *= 2.0f;
    // Entries 0 and `half` are their own mirror images, so they are neither doubled nor cleared.
    std::fill(work_.begin() + half + 1, work_.end(), complex{});
    fft_.forwardOrdered(data, data);

    // The two transforms so far have scaled the phases by n, which 1 ÷ n undoes.
    magPhaseToComplexInPlace(work_.data(), magnitudes, 1.0f / float(n), n);
    fft_.inverseOrdered(data, data);

    const int used = std::min(taps, n);
    for (int i = 0; i < used; ++i) filter[i] = work_[i].real() / float(n);
    std::fill(filter + used, filter + taps, 0.0f);
}

void absLog(const float* magnitudes, complex* spectrum, int n) {
    for (int k = 0; k < n; ++k) {
        // The smallest normal float keeps the logarithm of 0 at about −87.3.
        spectrum[k].real(std::log(std::fabs(magnitudes[k]) + std::numeric_limits<float>::min()));
    }
}

void magPhaseToComplexInPlace(complex* spectrum, const float* magnitudes, float phaseScale, int n) {
    for (int k = 0; k <= n / 2; ++k) {
        const float phase = phaseScale * spectrum[k].imag();
        spectrum[k] = {magnitudes[k] * std::cos(phase), magnitudes[k] * std::sin(phase)};
    }
    for (int k = 1; k < n / 2; ++k) spectrum[n - k] = std::conj(spectrum[k]);
}

} // namespace QevHQ
