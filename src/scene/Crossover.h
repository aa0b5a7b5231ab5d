#pragma once

#include <span>
#include <variant>

#include "dsp/MultibandCrossover.h"
#include "math/FFTReal.h"
#include "math/Random.h"
#include "platform/PODArray.h"
#include "scene/Tuning.h"

namespace qeva {

/// What of a crossover works on band vectors.
template <size_t B>
struct CrossoverBands {
    MultibandCrossover<float, B> crossover;
    /// Of `Crossover::fftSize` elements.
    typename math::FFTRealBase<math::SIMDArray<float, B>>::Setup bandFFT;
};

/// The bridge between energy in bands, which is traced, and audio, which is rendered: the filters
/// that split a signal into a context's bands, their spectra, the transforms that impulse responses
/// are built with, and the noise that stands for diffuse sound in them.
///
/// Any number of threads may read it while none changes it.
class Crossover {
public:
    using FFT = math::FFTRealBase<float>::Setup;

    static constexpr size_t fftSize = 2 * tuning::partitionLength;

    /// Designs the filters for 4, 8 or 12 bands. With a fixed seed, the noise that is added from
    /// now on is the same in every run.
    void update(const FrequencyBands& bands, float sampleRate, bool hasFixedSeed);

    /// The same for an application that asks for it later. Noise that there is already stays.
    void fixSeed();

    /// Makes the noise long enough for a partition in each channel, their number rounded up to a
    /// multiple of 4, and `extra` samples more. What is there stays, but may move.
    void growNoise(size_t extra, size_t channels);

    size_t bandCount() const { return bandCount_; }
    float sampleRate() const { return sampleRate_; }

    /// B is `bandCount()`.
    template <size_t B>
    const CrossoverBands<B>& bands() const {
        return *std::get_if<CrossoverBands<B>>(&bands_);
    }

    const FFT& scalarFFT() const { return scalarFFT_; } ///< of `fftSize` samples
    const FFT& shortFFT() const { return shortFFT_; }   ///< as long as a broadband HRTF

    /// The spectrum of each band's filter, divided by `fftSize`: that many band vectors, as
    /// `bandFFT` writes them.
    const float* bandResponses() const { return bandResponses_.data(); }

    /// White, in [−1, 1), from a 16-byte boundary.
    std::span<const float> noise() const { return {noise_.data(), noise_.size()}; }

private:
    template <size_t B>
    void updateBands(const FrequencyBands& bands);

    std::variant<CrossoverBands<4>, CrossoverBands<8>, CrossoverBands<12>> bands_;
    size_t bandCount_ = 0;
    float sampleRate_ = 0;
    FFT scalarFFT_;
    FFT shortFFT_;
    PODArray<float, 1, size_t, AlignedAllocator<16>> bandResponses_;

    ArrayList<float, size_t, AlignedAllocator<16>> noise_;
    math::RandomFloats random_;
};

} // namespace qeva
