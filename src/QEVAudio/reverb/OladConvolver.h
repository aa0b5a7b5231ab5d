#pragma once

#include "QEVAudio/reverb/IRmgr.h"
#include "QEVAudio/signal/Fft.h"

#include <array>

namespace QevHQ {

/// Convolves one signal with long impulse responses of four channels (partitioned overlap-add). The
/// work comes in one burst for each 2048 samples; that is also the delay of the output.
///
/// Responses have half the host's rate. Half of the input's spectrum is the spectrum at half the
/// rate, so the conversions come free with the transforms. Input blocks below −90 dB count as
/// silence and cost nothing.
class OladConvolver {
public:
    static constexpr int kChannels = 4;

    explicit OladConvolver(int hostSampleRate);

    /// Plays a response from the next burst on, as OladConv::IRmgr::setNextIR describes. One that
    /// doesn't fit, say for its sample rate, changes nothing; the first of these is logged.
    void setIR(const OladConv::IRheader* ir, float length, float transitionTime);

    /// Writes any number of frames of each channel. Returns false when all of them are silence.
    /// Allocates nothing.
    bool process(const float* input, const std::array<float*, kChannels>& outputs, int frames);

    /// Forgets the response and all sound.
    void reset();

    /// The part of the response that sounds, in samples at half the host's rate. While one response
    /// fades into another, that of the longer one.
    int irLength() const { return responses_.end() * OladConv::kBlockSize; }

private:
    /// At the host's rate.
    static constexpr int kHostBlock = 2 * OladConv::kBlockSize;
    static constexpr int kHostSpectrum = 2 * kHostBlock;

    bool checkIR(const OladConv::IRheader& ir) const;

    void convolveBlock();
    void spectralAnalysis();
    bool spectralConvolution();
    void spectralSynthesis();

    float* spectrumInHistory(int slot) { return &history_[slot * OladConv::kSpectrumSize]; }

    int sampleRate_; ///< Half the host's.
    bool hasRefused_ = false;
    OladConv::IRmgr responses_;
    Fft hostFft_{Fft::Real, kHostSpectrum};
    Fft fft_{Fft::Real, OladConv::kSpectrumSize};

    Samples input_; ///< The block that is filling, and as many zeros.
    int filled_ = 0;

    /// The spectra of the latest blocks, a ring.
    Samples history_;
    std::array<bool, OladConv::IRmgr::kMaxPartitions> audible_ = {};
    int newest_ = 0;

    Samples products_; ///< What comes out of the latest blocks: the spectrum of each channel.
    Samples work_;

    /// Of each channel, the block that is being read, and what goes on into the next.
    std::array<Samples, kChannels> outputs_;
    int blocksToRead_ = 0; ///< How many of the two aren't silent.
};

} // namespace QevHQ
