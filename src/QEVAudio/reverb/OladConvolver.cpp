/*
 * Convolves a mono signal with room responses at half the host's rate, by overlap-add of equal
 * blocks. process collects input into host blocks and meanwhile hands out earlier results, so the
 * sound comes one block late. For each full block, convolveBlock puts the spectrum into history_,
 * a ring whose latest slot is newest_, multiplies partition p with the block p slots back, and
 * turns the sum into sound at the host's rate. audible_ tells which slots count; spectra in the
 * others may be stale.
 */
#include "QEVAudio/reverb/OladConvolver.h"

#include "QEVAudio/signal/Dsp.h"
#include "QEVAudio/signal/HalfFloats.h"
#include "platform/Log.h"

#include <emmintrin.h>
#include <algorithm>
#include <cmath>
#include <utility>

namespace QevHQ {

using namespace OladConv;

namespace {

constexpr float kSilence = 3.1622777e-5f; // −90 dB

/// sums += gain × input × response, for all channels of one partition. The transform's own order
/// takes turns between four real and four imaginary parts.
void multiplyAdd(const float* input, const uint16_t* response, float gain, float* sums) {
    // Correcting the scale of the unpacked halfs in the input takes one multiplication for all
    // channels.
    const __m128 gains = _mm_set1_ps(gain * Dsp::kUnpackedHalfsGain);
    for (int i = 0; i < kSpectrumSize; i += 8) {
        const __m128 re = _mm_mul_ps(gains, _mm_load_ps(input + i));
        const __m128 im = _mm_mul_ps(gains, _mm_load_ps(input + i + 4));
        for (int channel = 0; channel < OladConvolver::kChannels; ++channel) {
            const auto [a, b] = Dsp::unpackHalfs(response + channel * kSpectrumSize + i);
            float* const sum = sums + channel * kSpectrumSize + i;
            const __m128 real = _mm_sub_ps(_mm_mul_ps(re, a), _mm_mul_ps(im, b));
            const __m128 imaginary = _mm_add_ps(_mm_mul_ps(re, b), _mm_mul_ps(im, a));
            _mm_store_ps(sum, _mm_add_ps(_mm_load_ps(sum), real));
            _mm_store_ps(sum + 4, _mm_add_ps(_mm_load_ps(sum + 4), imaginary));
        }
    }
}

const uint16_t* partitionOf(const IRheader& ir, int partition) {
    return ir.spectra() + size_t(partition) * OladConvolver::kChannels * kSpectrumSize;
}

} // namespace

OladConvolver::OladConvolver(int hostSampleRate)
    : sampleRate_(hostSampleRate / 2),
      responses_(float(sampleRate_) / kBlockSize),
      input_(kHostSpectrum),
      history_(IRmgr::kMaxPartitions * kSpectrumSize),
      products_(kChannels * kSpectrumSize),
      work_(kHostSpectrum) {
    // The first half is being handed out, the second is the tail that runs into the next block.
    outputs_.fill(Samples(2 * kHostBlock));
}

void OladConvolver::setIR(const IRheader* ir, float length, float transitionTime) {
    // Null passes, as it asks for silence. A refused response leaves the present one playing.
    if (ir && !checkIR(*ir)) {
        // A room that changes asks again and again, on the audio thread.
        if (!std::exchange(hasRefused_, true))
            qevAudioInternal_Log("checkIR",
                                 "\nQevHQ::OladConvolver::checkIR( %s ): incompatible IR format!",
                                 ir->name);
        return;
    }
    responses_.setNextIR(ir, length, transitionTime);
}

bool OladConvolver::checkIR(const IRheader& ir) const {
    // Nobody hears by a room that it plays a tenth too slowly, as at 44100 Hz.
    const int rate = int(ir.sampleRate);
    // A host at 44100 Hz gives 22050 here: a response at 24000 Hz is 1950 off, within its tenth of
    // 2400.
    return ir.blockSize == kBlockSize && ir.partitionCount > 0 && ir.channelCount == kChannels &&
           std::abs(rate - sampleRate_) <= rate / 10 && ir.scale > 0.0f &&
           ir.flags == IRheader::kHalfFloats && ir.version == IRheader::kVersion;
}

void OladConvolver::reset() {
    // This forgets the response too, so setIR has to follow. The spectra can stay, since a slot is
    // written anew before it is flagged audible again.
    responses_ = IRmgr(float(sampleRate_) / kBlockSize);
    audible_.fill(false);
    for (Samples& output : outputs_) std::fill(output.begin(), output.end(), 0.0f);
    blocksToRead_ = 0;
    filled_ = 0;
}

bool OladConvolver::process(const float* input, const std::array<float*, kChannels>& outputs,
                            int frames) {
    bool sounds = false;
    for (int done = 0; done < frames;) {
        const int count = std::min(frames - done, kHostBlock - filled_);
        std::copy_n(input + done, count, &input_[filled_]);
        for (int channel = 0; channel < kChannels; ++channel) {
            std::copy_n(&outputs_[channel][filled_], count, outputs[channel] + done);
        }
        // Asked before convolveBlock, because the samples just copied belong to earlier results.
        sounds |= blocksToRead_ > 0;
        done += count;
        filled_ += count;
        if (filled_ == kHostBlock) convolveBlock();
    }
    return sounds;
}

void OladConvolver::convolveBlock() {
    filled_ = 0;
    newest_ = (newest_ + 1) % IRmgr::kMaxPartitions;
    spectralAnalysis();
    const bool sounds = spectralConvolution();
    for (Samples& output : outputs_) {
        // The old tail moves to the front, where the start of the new result is added to it.
        std::copy_n(&output[kHostBlock], kHostBlock, output.begin());
        std::fill_n(&output[kHostBlock], kHostBlock, 0.0f);
    }
    if (sounds) spectralSynthesis();
    // A result is two blocks long. After the last one that sounds the count goes 2, 1, 0, so
    // process reports its tail as well.
    blocksToRead_ = sounds ? 2 : std::max(0, blocksToRead_ - 1);

    // The next impulse response must not be convolved with input from before the silence.
    if (responses_.updateIrTransition()) audible_.fill(false);
}

void OladConvolver::spectralAnalysis() {
    // Cleared first, so that either early return leaves a slot that spectralConvolution skips.
    audible_[newest_] = false;
    if (responses_.end() == 0) return;
    if (Dsp::getPeakLevelMono(input_.data(), kHostBlock) <= kSilence) return;

    // process fills only the first half of input_. The rest is padding, without which the end of
    // the convolution would wrap round to its start.
    hostFft_.forwardOrdered(input_.data(), work_.data());
    // The sum of all samples. One that isn't a number must not ring for seconds.
    audible_[newest_] = std::isfinite(work_[0]);
    // multiplyAdd takes pairs as complex numbers, but the first two values are both real. With 0
    // as the second, the product at 0 Hz comes out right.
    work_[1] = 0.0f; // the value at half the rate
    // Takes just the lower half of the host's spectrum, which halves the sample rate.
    fft_.unorder(work_.data(), spectrumInHistory(newest_));
}

/// Returns false when nothing sounds.
bool OladConvolver::spectralConvolution() {
    bool sounds = false;
    for (int partition = 0; partition < responses_.end(); ++partition) {
        // With newest_ at 1, partition 3 meets slot (1 − 3 + 120) % 120 = 118.
        const int slot = (newest_ - partition + IRmgr::kMaxPartitions) % IRmgr::kMaxPartitions;
        if (!audible_[slot]) continue;
        if (!sounds) std::fill(products_.begin(), products_.end(), 0.0f);
        sounds = true;

        const auto gains = responses_.partitionGains(partition);
        for (int layer = 0; layer < IRmgr::kLayers; ++layer) {
            // Also guards the reads below: the gain is 0 for an idle layer, whose response is
            // null, and beyond a response's last partition.
            if (gains[layer] == 0.0f) continue;
            multiplyAdd(spectrumInHistory(slot),
                        partitionOf(*responses_.response(layer), partition), gains[layer],
                        products_.data());
        }
    }
    return sounds;
}

/// Adds the products to the outputs.
void OladConvolver::spectralSynthesis() {
    for (int channel = 0; channel < kChannels; ++channel) {
        fft_.order(&products_[channel * kSpectrumSize], work_.data());
        work_[1] = 0.0f; // lies above the responses' band, like the rest
        // The empty upper half brings the sound back to the host's rate.
        std::fill(&work_[kSpectrumSize], work_.data() + kHostSpectrum, 0.0f);
        hostFft_.inverseOrdered(work_.data(), work_.data());
        Dsp::accumulateSignals(work_.data(), outputs_[channel].data(), kHostSpectrum);
    }
}

} // namespace QevHQ
