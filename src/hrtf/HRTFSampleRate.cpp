#include <algorithm>
#include <cmath>

#include "hrtf/HRTF.h"
#include "hrtf/Resampler.h"

namespace qeva {
namespace {

/// Input taps that an output tap sums when the rate changes.
constexpr size_t maxTapCount = 31;

/// Whether a delay would push much of its filter out of the set's taps.
bool hasLongDelays(const HRTF& set) {
    if (!set.hasDelays()) return false;
    for (size_t s = 0; s < set.shellCount(); ++s) {
        const HRTF::Rows& delays = set.shell(s).delays;
        for (size_t i = 0; i < delays.size(); ++i)
            if (2.0f * delays[i] > float(set.length())) return true;
    }
    return false;
}

/// Resamples the filters alone, and scales their delays.
bool convertBesideDelays(const HRTF& set, HRTF& output, size_t length, float sampleRate,
                         HRTF::ThreadLocalData& scratch) {
    HRTF undelayed = set;
    for (size_t s = 0; s < set.shellCount(); ++s) {
        HRTF::Rows& delays = undelayed.editShell(s).delays;
        std::fill_n(delays.data(), delays.size(), 0.0f);
    }
    if (!undelayed.convertSampleRate(output, length, sampleRate, scratch)) return false;
    for (size_t s = 0; s < set.shellCount(); ++s) {
        HRTF::Rows& delays = output.editShell(s).delays;
        for (size_t i = 0; i < delays.size(); ++i)
            delays[i] = set.shell(s).delays[i] * sampleRate / set.sampleRate();
    }
    return true;
}

} // namespace

bool HRTF::convertSampleRate(HRTF& output, size_t length, float sampleRate,
                             ThreadLocalData& scratch) const {
    if (sampleRate == sampleRate_) {
        convertLength(output, length, scratch);
        return true;
    }
    if (domain_ == Domain::Time) return convertSampleRateTimeDomain(output, length, sampleRate);
    if (hasLongDelays(*this))
        return convertBesideDelays(*this, output, length, sampleRate, scratch);

    // Filters rebuilt from magnitudes begin with their peak. Between the samples of a higher rate
    // it rings before that too, and would lose its lows without. What all are late by leaves no
    // trace in magnitudes and delays.
    const size_t lead = hasDelays() ? maxTapCount / 2 : 0;
    HRTF taps, resampled;
    return convertDomainInternal(taps, Domain::Time, Phase::Minimum, scratch) &&
           taps.convertSampleRateTimeDomain(resampled, length, sampleRate, lead) &&
           resampled.convertDomainInternal(output, domain_, Phase::Minimum, scratch);
}

bool HRTF::convertSampleRateTimeDomain(HRTF& output, size_t length, float sampleRate,
                                       size_t lead) const {
    output.reset(channelCount_, length, sampleRate, representation_, domain_);

    const float ratio = sampleRate / sampleRate_;
    if (!(ratio > 0.0f) || std::isinf(ratio)) return false;
    // Short filters would be pushed out by as much silence as long ones can take.
    lead = size_t(std::min(double(lead), 0.25 * double(length) / double(ratio)));
    const size_t tapCount = std::clamp<size_t>(2 * length_, 3, maxTapCount + 1) - 1;
    Resampler resampler;
    resampler.design(length_, length, ratio, tapCount, 0.499f * std::min(1.0f, ratio), lead);
    for (const Shell* source : shells_) {
        Shell& target = output.addShellLike(*source);
        for (size_t channel = 0; channel < channelCount_; ++channel)
            for (size_t sample = 0; sample < source->sampleCount; ++sample)
                resampler.apply(source->filter(channel, sample), target.filter(channel, sample));
    }
    return true;
}

void HRTF::convertLength(HRTF& output, size_t length, ThreadLocalData& scratch) const {
    output.reset(channelCount_, length, sampleRate_, representation_, domain_);

    // Spectra of as many bins hold all that they can already.
    const bool sameBins = domain_ != Domain::Time && output.fftSize_ == fftSize_;
    const size_t room = std::max(fftSize_, output.fftSize_);
    scratch.interpolationBuffer.resize(1, room);
    float* values = scratch.interpolationBuffer.data();
    const size_t kept = std::min(length_, length);
    for (const Shell* source : shells_) {
        Shell& target = output.addShellLike(*source);
        if (hasDelays()) target.delays = source->delays;
        for (size_t channel = 0; channel < channelCount_; ++channel) {
            for (size_t sample = 0; sample < source->sampleCount; ++sample) {
                const float* filter = source->filter(channel, sample);
                if (!sameBins) {
                    convertFilter(domain_, Domain::Time, Phase::Minimum, filter, values, scratch);
                    std::fill(values + kept, values + room, 0.0f);
                    output.convertFilter(Domain::Time, domain_, Phase::Minimum, values, values,
                                         scratch);
                    filter = values;
                }
                std::copy_n(filter, output.valuesPerFilter(), target.filter(channel, sample));
            }
        }
    }
}

} // namespace qeva
