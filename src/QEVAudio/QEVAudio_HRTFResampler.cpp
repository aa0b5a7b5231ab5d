#include "QEVAudio/QEVAudio_HRTFResampler.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "QEVAudio/QEVAudio_BuiltInHRTFs.h"
#include "QEVAudio/QEVAudio_Dsp.h"
#include "QEVAudio/QEVAudio_HRTFDataSet.h"

namespace QevHQ {
namespace {

constexpr int kLength = kHrtfLengthDefault;

/// The low-pass between two of its taps.
double lowPass(double tap) {
    const auto& taps = builtInHRTFs.polyPhaseIR.taps;
    const int i = int(std::floor(tap));
    if (i < 0 || i + 1 >= int(std::size(taps))) return 0.0;
    return std::lerp(double(taps[i]), double(taps[i + 1]), tap - i);
}

} // namespace

HRTFResampler::HRTFResampler(int fromRate, int toRate) {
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

    traces_.resize(kLength * kLength);
    const int outputs = std::min(kLength, int(kLength / inputsPerOutput));
    for (int in = 0; in < kLength; ++in) {
        for (int out = 0; out < outputs; ++out) {
            const double distance = (out - lead) * inputsPerOutput - in;
            traces_[in * kLength + out] = float(height * lowPass(delay + distance * tapsPerInput));
        }
    }
}

void HRTFResampler::resampleInPlace(float* hrir) const {
    if (traces_.empty()) return;
    float in[kLength];
    std::copy_n(hrir, kLength, in);
    std::fill_n(hrir, kLength, 0.0f);
    for (int i = 0; i < kLength; ++i) {
        Dsp::mixMono(&traces_[i * kLength], hrir, kLength, in[i]);
    }
}

} // namespace QevHQ
