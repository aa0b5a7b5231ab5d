/*
 * Keeps the HRTF's harmonics as unrotated spectra and derives from them the responses that the
 * base class convolves with. setSphericalHRTF replaces the spectra and raises a flag; setRotation
 * then mixes them for the head's new position and starts a fade. Every turn starts from the
 * originals, so rounding errors don't add up.
 */
#include "QEVAudio/ambisonics/ConvolutionFilterAmbisonic.h"

#include <algorithm>

namespace QevHQ {
namespace {

using qeva::math::MatrixN;

/// Windows that take in a whole block need the fewest transforms. Beyond this, little is gained.
constexpr int kLongestIntake = 1024;

int windowLengthFor(int blockLength) {
    // A block of 4000 counts as 1024 here. The loop then goes up to the next length that the
    // transform takes.
    int length = kShHrtfLengthDefault + std::min(blockLength, kLongestIntake);
    while (!Fft::takesLength(Fft::Real, length)) ++length;
    return length;
}

} // namespace

ConvolutionFilterAmbisonic::ConvolutionFilterAmbisonic(int blockLength, int order)
    : ConvolutionFilter(ambisonicChannelCount(order), kShHrtfLengthDefault,
                        windowLengthFor(blockLength)),
      channels_(ambisonicChannelCount(order)),
      rotation_(order, matrix_) {
    for (Samples& spectra : harmonics_) spectra.resize(channels_ * fft_.length());
}

void ConvolutionFilterAmbisonic::setSphericalHRTF(const HRTFDataSet& set) {
    const int stored = ambisonicChannelCount(set.shOrder);
    const int taps = shHrirLength(set);
    for (const int ear : {0, 1}) {
        Samples& spectra = harmonics_[ear];
        // The zeros pad each response to the transform's length, and silence channels that the set
        // doesn't have.
        std::fill(spectra.begin(), spectra.end(), 0.0f);
        for (int channel = 0; channel < std::min(stored, channels_); ++channel) {
            float* const spectrum = &spectra[channel * fft_.length()];
            // Rows are counted by the set's order, not the filter's: with 81 stored channels,
            // channel 2 of the right ear is row 83.
            std::copy_n(set.shHrirs + (ear * stored + channel) * taps, taps, spectrum);
            fft_.forward(spectrum, spectrum);
        }
    }
    hrtfChanged_ = true;
}

void ConvolutionFilterAmbisonic::setRotation(const MatrixN<float, 3, 3>& fieldToHead) {
    const bool turned = !std::ranges::equal(fieldToHead.elements, matrix_.elements);
    // Without a response the first call must go through, even if its matrix equals the initial
    // zeros.
    if (hasResponse() && !hrtfChanged_ && !turned) return;
    matrix_ = fieldToHead;
    hrtfChanged_ = false;

    rotation_.setMatrix(matrix_);
    const int length = fft_.length();
    for (const int ear : {0, 1}) {
        // A rotation is a weighted sum of channels, so it can work on the spectra directly and
        // needs no new transform.
        rotation_.apply(harmonics_[ear].data(), nextResponse()[ear].filters.data(), length, length);
    }
    fadeToNextResponse();
}

} // namespace QevHQ
