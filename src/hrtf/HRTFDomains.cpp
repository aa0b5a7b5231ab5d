/*
 * Converts a whole set from one domain to another, filter by filter. Each filter passes through
 * one row of scratch, and its values are then copied to the output's shell. Magnitudes keep a
 * delay beside the filter, while taps and spectra contain it, so the delay is measured, copied or
 * worked into the filter, depending on the two domains.
 */
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "hrtf/DelayMeter.h"

namespace qeva {
namespace {

/// Bins 0 and n / 2 are real and stay.
void delaySpectrum(float* spectrum, size_t n, float delay) {
    // A delay turns bin k by k times this angle. With n = 8 and a delay of 2 samples it is −π/2,
    // so bin 1 goes from 1 to −i. Fractions of a sample work too.
    const float anglePerBin = -2.0f * std::numbers::pi_v<float> * delay / float(n);
    for (size_t k = 1; k < n / 2; ++k) {
        const float cosine = std::cos(float(k) * anglePerBin);
        const float sine = std::sin(float(k) * anglePerBin);
        const float re = spectrum[2 * k], im = spectrum[2 * k + 1];
        spectrum[2 * k] = re * cosine - im * sine;
        spectrum[2 * k + 1] = re * sine + im * cosine;
    }
}

} // namespace

void HRTF::delayTaps(float* taps, size_t length, float delay) {
    // Sums over harmonics leave whole delays just above or below.
    constexpr float roundingError = 0.001f;
    // 2.9995 counts as 3, but 2.5 as 2. Negative delays move nothing, and the limit keeps the
    // shift within the filter.
    const size_t shift = delay > 0.0f ? size_t(std::min(delay + roundingError, float(length))) : 0;
    // From the end backwards, because the ranges overlap: copying forwards would overwrite taps
    // before they are read.
    std::copy_backward(taps, taps + length - shift, taps + length);
    std::fill_n(taps, shift, 0.0f);
}

bool HRTF::convertDomainInternal(HRTF& output, Domain domain, Phase phase,
                                 ThreadLocalData& scratch) const {
    // This deletes the output's shells, so the output must not be this set.
    output.reset(channelCount_, length_, sampleRate_, representation_, domain);
    if (domain > Domain::Polar) return false;

    scratch.interpolationBuffer.resize(1, fftSize_);
    float* values = scratch.interpolationBuffer.data();
    // A delay that leaves its place beside the filter goes into the filter, and the other way.
    const bool restoresDelays = hasDelays() && !hasDelays(domain);
    std::optional<DelayMeter> meter;
    if (!hasDelays() && hasDelays(domain)) meter.emplace(*this);

    for (const Shell* source : shells_) {
        Shell& target = output.addShellLike(*source);
        if (meter)
            meter->measure(*source, target.delays, scratch);
        else if (hasDelays(domain))
            target.delays = source->delays;

        for (size_t channel = 0; channel < channelCount_; ++channel) {
            for (size_t sample = 0; sample < source->sampleCount; ++sample) {
                const float* filter = source->filter(channel, sample);
                if (restoresDelays) {
                    const float delay = source->delays.row(channel)[sample];
                    const bool taps = domain == Domain::Time;
                    // Taps can only be shifted by whole samples, a spectrum by any delay. Polar
                    // therefore goes through Spectrum, and the second conversion takes it on from
                    // there in place.
                    const Domain delayed = taps ? Domain::Time : Domain::Spectrum;
                    convertFilter(domain_, delayed, phase, filter, values, scratch);
                    if (taps)
                        delayTaps(values, length_, delay);
                    else
                        delaySpectrum(values, fftSize_, delay);
                    convertFilter(delayed, domain, phase, values, values, scratch);
                } else {
                    convertFilter(domain_, domain, phase, filter, values, scratch);
                }
                // Taps made from magnitudes fill `fftSize_` floats, of which only the first
                // `length_` are kept.
                std::copy_n(values, output.valuesPerFilter(), target.filter(channel, sample));
            }
        }
    }
    return true;
}

} // namespace qeva
