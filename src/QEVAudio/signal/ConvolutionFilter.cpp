/*
 * Filters the sound of one or more channels into two ears by FFT (overlap-save), and cross-fades
 * when the filters change. Each piece of input slides into a window per channel, whose spectrum is
 * multiplied by an ear's filters, summed over the channels and transformed back once; an ear's
 * delay comes from reading earlier in that result. Both responses share the windows, so old and
 * new hear the same past. The mono tests compare new input with the window, so they belong before
 * process() takes that input in.
 */
#include "QEVAudio/signal/ConvolutionFilter.h"

#include "QEVAudio/signal/Dsp.h"

#include <algorithm>
#include <limits>

namespace QevHQ {

// In a circular convolution the first taps − 1 samples wrap around, so only the last windowLength
// − taps are used. That must be above 0, or process() would never advance.
ConvolutionFilter::ConvolutionFilter(int channels, int taps, int windowLength)
    : fft_(Fft::Real, windowLength),
      windows_(channels * windowLength),
      channels_(channels),
      exactLength_(windowLength - taps),
      spectra_(channels * windowLength),
      fading_(exactLength_) {
    for (Response& response : responses_) {
        for (Ear& ear : response) {
            ear.filters.resize(channels * windowLength);
            ear.result.resize(windowLength);
        }
    }
}

void ConvolutionFilter::process(const float* input, float* left, float* right, int frames) {
    if (!hasResponse()) {
        std::fill_n(left, frames, 0.0f);
        std::fill_n(right, frames, 0.0f);
        return;
    }

    int fade = 0;
    if (changed_) {
        // The first response has nothing to fade from and starts at full level. A fade never
        // outlasts this call.
        if (sounding_) fade = std::min(blendLength_, frames);
        current_ = 1 - current_;
        for (Ear& ear : responses_[current_]) {
            const int firstCount = std::min(frames, exactLength_);
            // The new response's result is stale. If its delay reaches into the window before,
            // that is filtered now, as takeIn() will overwrite the spectra.
            if (samplesFromWindowBefore(ear, firstCount) > 0) filterWindow(ear);
        }
        changed_ = false;
        sounding_ = true;
    }

    for (int done = 0; done < frames;) {
        const int count = std::min(frames - done, exactLength_);
        takeIn(input + done, frames, count);
        for (const int side : {0, 1}) {
            float* const output = (side == 0 ? left : right) + done;
            render(responses_[current_][side], output, count);
            if (done < fade) {
                render(responses_[1 - current_][side], fading_.data(), count);
                const float step = 1.0f / float(fade);
                // With a fade of 256 in pieces of 128, the second piece starts at 0.5. Samples
                // past the fade keep the new response alone.
                Dsp::crossFadeMono(fading_.data(), output, output, std::min(fade - done, count),
                                   float(done) * step, step);
            }
        }
        done += count;
    }
}

void ConvolutionFilter::reset() {
    if (!hasResponse()) return; // it has heard nothing
    std::fill(windows_.begin(), windows_.end(), 0.0f);
    // A change of response filters these before new input comes, so old sound would return through
    // them.
    std::fill(spectra_.begin(), spectra_.end(), 0.0f);
    sounding_ = false;
    changed_ = false;
}

void ConvolutionFilter::takeIn(const float* input, int channelStride, int count) {
    const int length = fft_.length();
    for (int channel = 0; channel < channels_; ++channel) {
        float* const window = &windows_[channel * length];
        std::copy(window + count, window + length, window);
        std::copy_n(input + channel * channelStride, count, window + length - count);
        fft_.forward(window, &spectra_[channel * length]);
    }
}

int ConvolutionFilter::samplesFromWindowBefore(const Ear& ear, int count) const {
    return std::max(0, ear.delay + count - exactLength_);
}

void ConvolutionFilter::filterWindow(Ear& ear) {
    const int length = fft_.length();
    std::fill(ear.result.begin(), ear.result.end(), 0.0f);
    for (int at = 0; at < channels_ * length; at += length) {
        fft_.multiplyAdd(&spectra_[at], &ear.filters[at], ear.result.data(), 1.0f / float(length));
    }
    fft_.inverse(ear.result.data(), ear.result.data());
}

void ConvolutionFilter::render(Ear& ear, float* output, int count) {
    const int before = samplesFromWindowBefore(ear, count);
    // This must precede filterWindow(), which replaces the result. With 128 exact samples, a delay
    // of 40 and a count of 128, the old result's last 40 come first, then 88 of the new one,
    // ending 40 before its end.
    std::copy_n(ear.result.end() - ear.delay, before, output);
    filterWindow(ear);
    std::copy_n(ear.result.end() - ear.delay - count + before, count - before, output + before);
}

// One window of 384 samples holds a block of 192, its filters and 64 samples of delay. That is a
// sixth faster than two windows of 256.
ConvolutionFilterMono::ConvolutionFilterMono(int blockLength)
    : ConvolutionFilter(1, kTaps, blockLength == 192 ? 384 : 256),
      maxDelay_(blockLength == 192 ? 64 : 128) {}

void ConvolutionFilterMono::setIR(const float* left, int leftDelay, const float* right,
                                  int rightDelay) {
    const auto fill = [&](Ear& ear, const float* taps, int delay) {
        ear.delay = std::clamp(delay, 0, maxDelay_);
        std::copy_n(taps, kTaps, ear.filters.begin());
        // The zeros confine the wrap-around to the start of the window.
        std::fill(ear.filters.begin() + kTaps, ear.filters.end(), 0.0f);
        fft_.forward(ear.filters.data(), ear.filters.data());
    };
    fill(nextResponse()[0], left, leftDelay);
    fill(nextResponse()[1], right, rightDelay);
    fadeToNextResponse();
}

bool ConvolutionFilterMono::isOnset(const float* input, int frames) const {
    const auto isSilent = [](const float* samples, int count) {
        // What has decayed in a filter may stay subnormal for ever.
        return Dsp::getPeakLevelMono(samples, count) < std::numeric_limits<float>::min();
    };
    return isSilent(windows_.data() + windows_.size() - kTaps, kTaps) && !isSilent(input, frames);
}

bool ConvolutionFilterMono::goesOn(const float* input, int frames) const {
    // Even of a hum, as many samples hold a quarter of the peak.
    const float last = Dsp::getPeakLevelMono(windows_.data() + windows_.size() - kTaps, kTaps);
    // After a peak of 0.8 this takes 0.2; after zeros, even silence passes.
    return Dsp::getPeakLevelMono(input, std::min(frames, kTaps)) >= 0.25f * last;
}

} // namespace QevHQ
