#include "hrtf/PropagationDTF.h"

#include <algorithm>
#include <cmath>

namespace qeva {

namespace {

/// The mean of the line through the magnitudes of neighbouring bins, between two places that count
/// in bins and may be the same.
float meanBetween(const float* magnitudes, float from, float to) {
    const size_t first = size_t(from);
    if (!(from < to)) return magnitudes[first];
    float integral = 0.0f;
    for (size_t k = first; float(k) < to; ++k) {
        const float begin = std::max(0.0f, from - float(k)), end = std::min(1.0f, to - float(k));
        const float middle = 0.5f * (begin + end);
        integral += (end - begin) * std::lerp(magnitudes[k], magnitudes[k + 1], middle);
    }
    return integral / (to - from);
}

} // namespace

bool PropagationDTF::initialize(const HRTF* hrtf, const FrequencyBands& bands, size_t maxOrder) {
    hrtf_ = hrtf;
    HRTF harmonics;
    HRTF::ThreadLocalData scratch;
    if (!hrtf->convertFormat(harmonics, hrtf->length(), hrtf->sampleRate(),
                             HRTF::Representation::SphericalHarmonics, HRTF::Domain::Magnitude,
                             HRTF::Phase::Minimum, {.order = maxOrder}, &scratch) ||
        harmonics.channelCount() == 0 || harmonics.shellCount() == 0 ||
        harmonics.shell(harmonics.shellCount() - 1).sampleCount == 0)
        return false;
    copyDTF(harmonics, bands, maxOrder);
    return true;
}

void PropagationDTF::copyDTF(const HRTF& harmonics, const FrequencyBands& bands, size_t maxOrder) {
    const HRTF::Shell& shell = harmonics.shell(harmonics.shellCount() - 1);
    shOrder_ = std::min(shell.order(), maxOrder);
    bandCount_ = bands.size();
    const size_t harmonicCount = (shOrder_ + 1) * (shOrder_ + 1);
    coefficients_.resize(harmonicCount * bandCount_);

    const float binsPerHz = float(harmonics.fftSize()) / harmonics.sampleRate();
    const float lastBin = float(harmonics.fftSize() / 2);
    // The lowest band reaches down to 0 Hz. Those above half the sample rate hear its last bin.
    float from = 0.0f;
    for (size_t b = 0; b < bandCount_; ++b) {
        const float to = std::min(bands[b].upperEdge * binsPerHz, lastBin);
        for (size_t j = 0; j < harmonicCount; ++j)
            coefficients_[j * bandCount_ + b] = meanBetween(shell.filter(0, j), from, to);
        from = to;
    }
}

} // namespace qeva
