/*
 * Collects the signal in a sliding history and transforms it when a result is asked for.
 * processBuffer just appends and counts; either query first runs analyseFrames, which works
 * through the complete frames and updates both the smoothed magnitudes and the last spectrum. The
 * two queries therefore share their progress: a frame taken in by one is not analysed again by the
 * other.
 */
#include "QEVAudio/ambisonics/SpectrumAnalyzer.h"

#include "math/AmbisonicCoefficients.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>

namespace QevHQ {

namespace {

/// The mean of the Hamming window, and so what it leaves of a sine.
constexpr float kWindowGain = 0.54f;

} // namespace

bool SpectrumAnalyzer::accepts(int channels, int fftSize, int overlap) {
    constexpr int64_t mostSamples = 1 << 28; // a gigabyte
    // Sum and product are taken in 64 bits, so large arguments can't wrap round to a small size.
    return channels > 0 && Fft::takesLength(Fft::Real, fftSize) && overlap >= 0 &&
           overlap <= fftSize && (int64_t(fftSize) + overlap) * channels <= mostSamples;
}

// The sizes below call historyLength() and bins(), which read overlap_ and fft_; those have to
// stay declared ahead of the buffers.
SpectrumAnalyzer::SpectrumAnalyzer(int channels, int fftSize, int overlap)
    : channels_(channels),
      overlap_(overlap),
      fft_(Fft::Real, fftSize),
      window_(fftSize),
      frame_(fftSize),
      history_(size_t(historyLength()) * channels),
      pending_(overlap),
      magnitudes_(size_t(bins()) * channels),
      spectrum_(size_t(bins()) * channels) {
    for (int i = 0; i < fftSize; ++i) {
        // Dividing by fftSize, not fftSize - 1, makes the window periodic, so its mean is exactly
        // kWindowGain. It runs from 0.08 at the start to 1 in the middle.
        const double angle = 2.0 * std::numbers::pi * i / fftSize;
        window_[i] = float(kWindowGain - (1.0 - kWindowGain) * std::cos(angle));
    }
}

void SpectrumAnalyzer::reset() {
    std::ranges::fill(history_, 0.0f);
    std::ranges::fill(magnitudes_, 0.0f);
    std::ranges::fill(spectrum_, complex());
    // The silence before the signal counts as an overlap already heard, so the first frame is
    // complete after fftSize - overlap new samples.
    pending_ = overlap_;
}

void SpectrumAnalyzer::processBuffer(const float* input, int frameCount, int inputChannels) {
    const int count = std::clamp(frameCount, 0, historyLength());
    // Counted in samples, not frames: what remains of the history once the oldest `count` frames
    // have gone.
    const size_t kept = history_.size() - size_t(count) * channels_;
    std::copy(history_.end() - kept, history_.end(), history_.begin());
    float* newest = history_.data() + kept;
    if (inputChannels == channels_) {
        input += size_t(frameCount - count) * channels_;
        std::copy_n(input, size_t(count) * channels_, newest);
    } else {
        const int shared = std::clamp(inputChannels, 0, channels_);
        for (int i = 0; i < count; ++i, newest += channels_) {
            std::copy_n(input + ptrdiff_t(i) * inputChannels, shared, newest);
            std::fill(newest + shared, newest + channels_, 0.0f);
        }
    }
    // When more comes in than the history holds, the oldest waiting frames are lost and never
    // analysed.
    pending_ = std::min(historyLength(), pending_ + count);
}

float SpectrumAnalyzer::magnitude(complex value) const {
    // A sine of amplitude 1 on a bin sums to fftSize / 2 * 0.54, which is 276.48 for 1024 samples;
    // the scale brings that back to 1.
    const float scale = 1.0f / (kWindowGain * bins());
    return std::sqrt(std::norm(value)) * scale;
}

void SpectrumAnalyzer::analyseFrames() {
    const int fftSize = fft_.length();
    // With a full overlap the hop would be 0 and the loop below would never end.
    const int hop = std::max(1, fftSize - overlap_);
    for (; pending_ >= fftSize; pending_ -= hop) {
        // The oldest waiting frame. With fftSize 8 and overlap 4 the history has 12 frames; once 8
        // wait, the window starts at 4, and 4 stay waiting for the next.
        const float* first = &history_[size_t(historyLength() - pending_) * channels_];
        for (int channel = 0; channel < channels_; ++channel) {
            for (int i = 0; i < fftSize; ++i) {
                frame_[i] = first[size_t(i) * channels_ + channel] * window_[i];
            }
            fft_.forwardOrdered(frame_.data(), frame_.data());
            for (int bin = 0; bin < bins(); ++bin) {
                const size_t i = size_t(bin) * channels_ + channel;
                spectrum_[i] = complex(frame_[2 * bin], frame_[2 * bin + 1]);
                // From silence, a steady tone of 1 reads 0.5, then 0.75, then 0.875.
                magnitudes_[i] = 0.5f * (magnitude(spectrum_[i]) + magnitudes_[i]);
            }
        }
    }
}

void SpectrumAnalyzer::getSpectrumMultiChannel(float* magnitudes) {
    analyseFrames();
    std::ranges::copy(magnitudes_, magnitudes);
}

void SpectrumAnalyzer::getSpectrumAmbisonic(const float* coefficients, float* magnitudes) {
    analyseFrames();
    const complex* channel = spectrum_.data();
    for (int bin = 0; bin < bins(); ++bin) {
        complex sum;
        // The channels are summed as complex values, so that their phases can cancel for
        // directions that the coefficients don't favour.
        for (int c = 0; c < channels_; ++c) sum += coefficients[c] * *channel++;
        magnitudes[bin] = magnitude(sum);
    }
}

void SpectrumAnalyzer::calculateAmbisonicCoefficients(QEV::Vector3<float> direction, int order,
                                                      float* coefficients) {
    SH::ambixHarmonics(order, direction.x, direction.y, direction.z, coefficients);
}

} // namespace QevHQ
