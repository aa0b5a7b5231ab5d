/*
 * Brings a set to another length, sample rate, domain and representation in one call. Harmonics
 * are first turned into samples where the conversion isn't linear, then the signals are resampled,
 * then they change domain, and harmonics are fitted last. Steps that change nothing are left out.
 */
#include <cmath>

#include "hrtf/HRTF.h"

namespace qeva {

bool HRTF::convertFormat(HRTF& output, size_t length, float sampleRate,
                         Representation representation, Domain domain, Phase phase,
                         const SHConversion& conversion, ThreadLocalData* scratch) const {
    // Written as a negation so that a rate that isn't a number fails too.
    if (length == 0 || !(sampleRate > 0.0f) || std::isinf(sampleRate)) return false;
    if (length == length_ && sampleRate == sampleRate_ && representation == representation_ &&
        domain == domain_) {
        output = *this;
        return true;
    }
    ThreadLocalData& work = scratch ? *scratch : threadLocalData_;
    // The output is cleared while this set has yet to be read, so the two must be different
    // objects.
    output.reset(channelCount_, length, sampleRate, representation, domain);
    if (representation > Representation::SphericalHarmonics) return false;

    // Harmonics stay what they are only through linear steps, from taps to spectra and back:
    // magnitudes would lose the signs of their coefficients.
    const auto isLinear = [](Domain d) { return d == Domain::Time || d == Domain::Spectrum; };
    const bool toHarmonics = representation == Representation::SphericalHarmonics;
    const HRTF* source = this;
    HRTF sampled;
    if (representation_ == Representation::SphericalHarmonics &&
        !(toHarmonics && isLinear(domain_) && isLinear(domain))) {
        if (!convertToSampled(sampled, work, toHarmonics ? conversion.order : 0)) return false;
        source = &sampled;
    }
    if (source->representation_ == representation)
        return source->convertSignals(output, length, sampleRate, domain, phase, work);

    // The fit sees the numbers in their final domain: from sampled taps to harmonics of log
    // magnitudes, the logarithms are taken first and then fitted.
    HRTF converted;
    return source->convertSignals(converted, length, sampleRate, domain, phase, work) &&
           converted.convertToSH(output, conversion, work);
}

bool HRTF::convertSignals(HRTF& output, size_t length, float sampleRate, Domain domain, Phase phase,
                          ThreadLocalData& scratch) const {
    if (length == length_ && sampleRate == sampleRate_)
        return convertDomainInternal(output, domain, phase, scratch);
    if (domain == domain_) return convertSampleRate(output, length, sampleRate, scratch);

    // Resampling happens in the domain the set already has; only its result changes domain.
    HRTF resampled;
    return convertSampleRate(resampled, length, sampleRate, scratch) &&
           resampled.convertDomainInternal(output, domain, phase, scratch);
}

} // namespace qeva
