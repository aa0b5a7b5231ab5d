#include "QEVAudio/hrtf/HRTFResampler.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "QEVAudio/hrtf/BuiltInHRTFs.h"
#include "QEVAudio/signal/Dsp.h"

namespace QevHQ {
namespace {

/// The low-pass between two of its taps.
double lowPass(double tap) {
    const auto& taps = builtInHRTFs.polyPhaseIR.taps;
    const int i = int(std::floor(tap));
    if (i < 0 || i + 1 >= int(std::size(taps))) return 0.0;
    return std::lerp(double(taps[i]), double(taps[i + 1]), tap - i);
}

} // namespace

HRTFResampler::HRTFResampler(int fromRate, int toRate, int length)
    : length_(length), filterGain_(float(fromRate) / float(toRate)) {
    if (fromRate == toRate) return;
    // The low-pass ends at half the rate of 44100 Hz, for input at 48000 Hz. Stretched, it ends at
    // half the lower rate for every pair.
    const double inputsPerOutput = double(fromRate) / toRate;
    const double tapsPerInput = PolyPhaseIR::kIn * std::min(1.0, 1.0 / inputsPerOutput);
    const double height = tapsPerInput / PolyPhaseIR::kOut;
    // Whole output samples make up for its delay, but for a fortieth of a sample.
    constexpr int delay = 11 * PolyPhaseIR::kIn;
    // Between the samples of a lower rate, the low-pass rings before a response's sudden start.
    // Without that part, the louder ear would lose its lows.
    const int lead = toRate > fromRate ? 3 * toRate / fromRate : 0;

    traces_.resize(length * length);
    const int outputs = std::min(length, int(length / inputsPerOutput));
    for (int in = 0; in < length; ++in) {
        for (int out = 0; out < outputs; ++out) {
            const double distance = (out - lead) * inputsPerOutput - in;
            traces_[in * length + out] = float(height * lowPass(delay + distance * tapsPerInput));
        }
    }
}

void HRTFResampler::resampleInPlace(float* hrir) const {
    if (traces_.empty()) return;
    float in[kShHrtfLengthDefault];
    std::copy_n(hrir, length_, in);
    std::fill_n(hrir, length_, 0.0f);
    for (int i = 0; i < length_; ++i) {
        Dsp::mixMono(&traces_[i * length_], hrir, length_, in[i]);
    }
}

void HRTFResampler::resampleFilter(float* hrir) const {
    resampleInPlace(hrir);
    Dsp::ampMono(hrir, hrir, length_, filterGain_);
}

} // namespace QevHQ
