#pragma once

#include "QEVAudio/QEVAudio_Fft.h"
#include "QEVAudio/QEVAudio_IRmgr.h"

#include <array>

namespace QevHQ {

/// Convolves one signal with long responses of up to four channels (partitioned overlap-add). The
/// work comes in one burst for each 2048 samples; that is also the delay of the output.
///
/// Responses have half the host's rate. Half of the input's spectrum is the spectrum at half the
/// rate, so the conversions come free with the transforms. Input blocks below −45 dB count as
/// silence and cost nothing.
class OladConvolver {
public:
    static constexpr int kChannels = 4;

    explicit OladConvolver(int hostSampleRate);

    /// Plays a response from the next burst on, as OladConv::IRmgr::setNextIR describes. One that
    /// doesn't fit, say for its sample rate, is logged and changes nothing.
    void setIR(const OladConv::IRheader* ir, float fadeStart, float fadeLength,
               float transitionTime);

    /// Writes any number of frames. Channels that the response lacks are silent. Returns false when
    /// all are. Allocates nothing.
    bool process(const float* input, const std::array<float*, kChannels>& outputs, int frames);

    /// Forgets the response and all sound.
    void reset();

    /// The part of the response that sounds, in samples at half the host's rate.
    int irLength() const { return responses_.currentEnd() * OladConv::kBlockSize; }

private:
    /// At the host's rate.
    static constexpr int kHostBlock = 2 * OladConv::kBlockSize;
    static constexpr int kHostSpectrum = 2 * kHostBlock;

    bool checkIR(const OladConv::IRheader& ir) const;
    void convolveBlock();
    bool spectralAnalysis();
    bool spectralConvolution();
    void spectralSynthesis(bool sounds);

    const int sampleRate_; ///< Half the host's.
    OladConv::IRmgr responses_;
    Fft hostFft_, fft_;

    Samples input_; ///< The block that is filling, and zeros.
    int filled_ = 0;

    /// The spectra of the last input blocks, a ring.
    Samples history_;
    std::array<bool, OladConv::IRmgr::kMaxPartitions> audible_ = {};
    int newest_ = 0;

    std::array<Samples, kChannels> sums_; ///< Spectra of the block that comes out.
    /// The block that is being read, and what rings on into the next one.
    std::array<Samples, kChannels> outputs_;
    int blocksToRing_ = 0; ///< Of the two.
    Samples work_;
};

} // namespace QevHQ
