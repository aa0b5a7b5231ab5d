#pragma once

#include "QEVAudio/signal/Fft.h"
#include "QEVAudio/signal/Vector.h"

namespace QevHQ {

/// Measures the spectrum of a signal while it plays, for each channel or, when the channels are an
/// ambisonic sound field, for one direction in it.
///
/// It looks at frames of `fftSize` samples through a Hamming window. There are fftSize ÷ 2 bins; a
/// sine of amplitude 1 on a bin measures 1 there. The first bin measures a constant twice, and half
/// the sample rate with it.
class SpectrumAnalyzer {
public:
    /// Analysers have at least one channel, a size that the transform takes, an overlap from 0 to
    /// that size, and a history that fits into memory.
    static bool accepts(int channels, int fftSize, int overlap);

    /// Frames share `overlap` samples with the next one, but always move on by one at least.
    SpectrumAnalyzer(int channels, int fftSize, int overlap);

    /// Forgets all it has heard.
    void reset();

    /// Hears the next frames of an interleaved signal. Channels that the input lacks are silent,
    /// surplus ones are dropped.
    ///
    /// There is room for fftSize + overlap frames between two queries. Of a block that is longer
    /// the last frames count, or the first when its number of channels isn't the analyser's.
    void processBuffer(const float* input, int frameCount, int inputChannels);

    /// Writes the magnitudes of all channels in the first bin, then in the next. Each new frame
    /// counts as much as all before it.
    void getSpectrumMultiChannel(float* magnitudes);

    /// Writes a magnitude for each bin of the sum of all channels, each times its coefficient. Only
    /// the last frame counts.
    void getSpectrumAmbisonic(const float* coefficients, float* magnitudes);

    /// The coefficients that listen in a direction: a unit vector with x to the right, y up and z
    /// to the back. There are (order + 1)² of them.
    static void calculateAmbisonicCoefficients(QEV::Vector3<float> direction, int order,
                                               float* coefficients);

private:
    /// Takes in all frames that are complete.
    void analyseFrames();
    /// The amplitude of a sine with this value in the transform.
    float magnitude(complex value) const;

    int historyLength() const { return fft_.length() + overlap_; }
    int bins() const { return fft_.length() / 2; }

    int channels_;
    int overlap_;
    Fft fft_;
    Samples window_;
    Samples frame_;
    Samples history_; ///< Interleaved, the newest frame last.
    int pending_;     ///< How many frames of the history still begin or continue a frame.

    // By bin, then by channel.
    Samples magnitudes_;      ///< Smoothed over frames.
    ComplexSamples spectrum_; ///< Of the last frame: a tone's phase differs from one to the next.
};

} // namespace QevHQ
