/*
 * Prepares the band filters, their spectra, the transforms and the noise from which impulse
 * responses are built. `update` stores the rate before it designs the filters, which depend on it.
 * Noise is only ever appended, so a seed set after the first samples would not make them
 * repeatable.
 */
#include "scene/Crossover.h"

#include <bit>
#include <cmath>

#include "dsp/BandValues.h"
#include "platform/DenormalGuard.h"

namespace qeva {

template <size_t B>
void Crossover::updateBands(const FrequencyBands& bands) {
    using BandVector = math::SIMDArray<float, B>;
    if (!std::holds_alternative<CrossoverBands<B>>(bands_)) bands_.emplace<CrossoverBands<B>>();
    auto& [crossover, bandFFT] = *std::get_if<CrossoverBands<B>>(&bands_);
    crossover.setBands(bands, sampleRate_);
    bandFFT.build(fftSize);

    bandResponses_.resize(B * fftSize);
    auto* responses = reinterpret_cast<BandVector*>(bandResponses_.data());
    // The scale sits in the impulse, so the spectra come out already divided by `fftSize`.
    const float impulse[fftSize] = {1.0f / fftSize};
    typename MultibandCrossover<float, B>::State silence;
    crossover.split(impulse, fftSize, silence, responses);
    bandFFT.forward(responses, responses);
}

void Crossover::update(const FrequencyBands& bands, float sampleRate, bool hasFixedSeed) {
    const DenormalGuard guard;
    bandCount_ = bands.size();
    sampleRate_ = sampleRate;
    scalarFFT_.build(fftSize);
    // Keeps the length a power of two times the base: 44100 Hz gives 1, 96000 Hz gives 2 and
    // 192000 Hz gives 4.
    const size_t timesLonger = std::bit_ceil(size_t(std::ceil(sampleRate_ / 48000)));
    shortFFT_.build(int(timesLonger * tuning::broadbandHRTFLength));
    withBandCount(bandCount_, [&]<size_t B>() { updateBands<B>(bands); });
    if (hasFixedSeed) random_ = math::RandomFloats(tuning::noiseSeed);
}

void Crossover::fixSeed() {
    if (noise_.isEmpty()) random_ = math::RandomFloats(tuning::noiseSeed);
}

void Crossover::growNoise(size_t extra, size_t channels) {
    // 5 channels, for example, round up to 8 partitions.
    const size_t length = (channels + 3) / 4 * 4 * tuning::partitionLength + extra;
    // Responses grow a little with each update.
    if (length > noise_.capacity()) noise_.resize(std::max(length, 2 * noise_.capacity()));
    while (noise_.size() < length) noise_.addNew(2 * random_.next() - 1);
}

} // namespace qeva
