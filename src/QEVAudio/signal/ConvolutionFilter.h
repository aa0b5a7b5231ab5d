#pragma once

#include "QEVAudio/signal/Fft.h"

#include <array>

namespace QevHQ {

/// Turns blocks of one or more channels into binaural sound: each ear has a filter for every
/// channel, and a delay. A new impulse response fades in over the old one, each with its own
/// delays, so that a moving source doesn't click.
///
/// The input passes through overlapping windows (overlap-save convolution). A filtered window is
/// exact but for its start, which is as long as the filters. So delays cost nothing: the output is
/// read that much before the window's end, and where that meets its start, from the window before.
class ConvolutionFilter {
public:
    /// Samples that the fade to a new response takes; 0 for none. It ends with its block at the
    /// latest.
    void setBlendLength(int samples) { blendLength_ = samples; }

    /// Writes the outputs: silence while there is no response. The input's channels follow each
    /// other, `frames` samples each. Allocates nothing.
    void process(const float* input, float* left, float* right, int frames);

    /// Forgets the input and the response; the next response starts without a fade.
    void reset();

protected:
    struct Ear {
        Samples filters; ///< The spectrum of the filter of each channel.
        int delay = 0;   ///< In samples, at most the window's length less that of the filters.
        Samples result;  ///< The newest window, filtered.
    };
    using Response = std::array<Ear, 2>;

    ConvolutionFilter(int channels, int taps, int windowLength);
    ~ConvolutionFilter() = default;

    /// Write filters and delays here, then let the next block fade to them.
    Response& nextResponse() { return responses_[1 - current_]; }
    void fadeToNextResponse() { changed_ = true; }

    bool hasResponse() const { return sounding_ || changed_; }

    Fft fft_;         // of a window
    Samples windows_; // the newest input of each channel

private:
    void takeIn(const float* input, int channelStride, int count);
    int samplesFromWindowBefore(const Ear& ear, int count) const;
    void filterWindow(Ear& ear);
    void render(Ear& ear, float* output, int count);

    int channels_;
    int exactLength_; // of a filtered window; also the most samples that one window takes in
    int blendLength_ = 1;

    Samples spectra_; // of the windows

    std::array<Response, 2> responses_;
    int current_ = 0;
    bool sounding_ = false; // the current response has been heard
    bool changed_ = false;  // the next response is complete
    Samples fading_;
};

/// The filter of a source at one place: its two head-related impulse responses (HRIRs).
class ConvolutionFilterMono : public ConvolutionFilter {
public:
    static constexpr int kTaps = 128;

    explicit ConvolutionFilterMono(int blockLength);

    /// Takes kTaps samples for each ear. Delays are clamped to 0..128 samples, or to 0..64 for
    /// blocks of 192.
    void setIR(const float* left, int leftDelay, const float* right, int rightDelay);

    /// Whether this input begins to sound after silence for as long as the filters are.
    bool isOnset(const float* input, int frames) const;
    /// Whether this input could be the next of the same sound. One that begins much more quietly
    /// than the last ended is another sound.
    bool goesOn(const float* input, int frames) const;

    /// 0 while there is no response.
    int irLength() const { return hasResponse() ? kTaps : 0; }

private:
    int maxDelay_;
};

} // namespace QevHQ
