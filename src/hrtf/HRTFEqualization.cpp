/*
 * Evens out the tone of a set by multiplying each frequency bin of its filters by a factor.
 * `equalize` first makes a curve of `fftSize_ / 2 + 1` factors, for most kinds from the magnitudes
 * averaged over many random directions. Then `applyEQCurve` multiplies it into a copy of the set.
 * Sets whose values can't be scaled bin by bin are converted to a form that can, scaled there and
 * converted back.
 */
#include <cfloat>
#include <cmath>
#include <numbers>

#include "hrtf/MagnitudeProbe.h"
#include "math/Random.h"

namespace qeva {

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// Equal steps in height cut equal areas from a sphere, so an even z and an even azimuth spread the
// directions evenly. Two even angles would crowd them at the poles.
HRTF::Direction randomDirection(math::Random<float, math::Xoroshiro128Plus>& random) {
    const float z = 2.0f * random.next() - 1.0f;
    const float azimuth = 2.0f * pi * random.next();
    const float r = std::sqrt(1.0f - z * z);
    return {r * std::cos(azimuth), r * std::sin(azimuth), z};
}

/// A bell around the front, −z, 40° wide and 10° high (standard deviations).
float frontalWeight(const HRTF::Direction& d) {
    // Each angle is counted in standard deviations: 40° to the side weighs exp(−0.5) ≈ 0.61, 20°
    // up exp(−2) ≈ 0.14.
    constexpr float width = 40.0f * pi / 180.0f, height = 10.0f * pi / 180.0f;
    const float azimuth = std::atan2(d[0], -d[2]) / width;
    const float elevation = std::atan2(d[1], std::hypot(d[0], d[2])) / height;
    return std::exp(-0.5f * (azimuth * azimuth + elevation * elevation));
}

/// Per bin, what all channels together give on average over the sphere. Directions without a filter
/// don't count; false when there are no others. The same set always gives the same curve.
bool averageMagnitudes(const HRTF& set, bool frontal, PODArray<float>& curve) {
    constexpr int directionCount = 10000;

    // Shells are sorted by radius, so the last is the outermost. The caller makes sure that there
    // is one.
    const HRTF::Shell& outermost = set.shell(set.shellCount() - 1);
    // The seed comes from the set itself, which makes the curve repeatable.
    math::Random<float, math::Xoroshiro128Plus> random(outermost.sampleCount);
    MagnitudeProbe probe(set);
    std::fill_n(curve.data(), curve.size(), 0.0f);
    float total = 0.0f;
    for (int i = 0; i < directionCount; ++i) {
        const HRTF::Direction d = randomDirection(random);
        const float r = outermost.radius;
        if (!probe.listen({r * d[0], r * d[1], r * d[2]}, HRTF::Interpolation::Blend)) continue;
        const float weight = frontal ? frontalWeight(d) : 1.0f;
        total += weight;
        // Channels are added up, not averaged: two ears of magnitude 1 give 2.
        for (size_t c = 0; c < set.channelCount(); ++c)
            for (size_t k = 0; k < curve.size(); ++k) curve[k] += weight * probe.magnitudes(c)[k];
    }
    if (total == 0.0f) return false;
    for (size_t k = 0; k < curve.size(); ++k) curve[k] /= total;
    return true;
}

float mean(const PODArray<float>& curve) {
    float sum = 0.0f;
    for (size_t k = 0; k < curve.size(); ++k) sum += curve[k];
    return sum / float(curve.size());
}

/// Turns an average into the factors that make it 1 in each bin, within limits: noise isn't worth
/// more than 12 dB of gain, nor what lies below hearing more than 3 dB.
void invert(PODArray<float>& curve) {
    // The limits apply to the gain relative to the mean level, before it is divided by that level.
    // With a level of 2, a bin of 4 gets 0.5 / 2 = 0.25 and ends at 1. A bin of 0.1 would need a
    // gain of 20, is held at 3.98 and gets 1.99.
    constexpr float maxCut = 0.00001f, maxBoost = 3.9810719f, maxBoostOfLowest = 1.4125376f;

    const float level = mean(curve);
    // Written this way round, the test also stops at NaN.
    if (!(level > 0.0f)) return;
    for (size_t k = 0; k < curve.size(); ++k) {
        if (curve[k] <= FLT_EPSILON) continue;
        const float boost = k == 0 ? maxBoostOfLowest : maxBoost;
        curve[k] = std::clamp(level / curve[k], maxCut, boost) / level;
    }
}

} // namespace

bool HRTF::equalize(HRTF& output, Equalization kind) const {
    if (shellCount() == 0) return false;
    // The output must be another set, since this deletes its shells. If a later step fails, it may
    // stay empty.
    output.reset(channelCount_, length_, sampleRate_, representation_, domain_);

    PODArray<float> curve;
    curve.resize(fftSize_ / 2 + 1);
    switch (kind) {
        case Equalization::DiffuseField:
        case Equalization::Frontal:
            if (!averageMagnitudes(*this, kind == Equalization::Frontal, curve)) return false;
            invert(curve);
            break;
        case Equalization::ZeroFrequency:
            std::fill_n(curve.data(), curve.size(), 1.0f);
            // Where filters hold logarithms, this 0 becomes −∞, which stands for silence.
            curve[0] = 0.0f;
            break;
        case Equalization::Level: {
            if (!averageMagnitudes(*this, false, curve)) return false;
            const float level = mean(curve);
            if (level > 0.0f) std::fill_n(curve.data(), curve.size(), 1.0f / level);
            break;
        }
        default:
            return false;
    }

    // Taps have no bins, and the logarithms that harmonics sum up to can't be scaled one by one.
    const bool harmonics = representation_ == Representation::SphericalHarmonics;
    if (domain_ != Domain::Time && !(harmonics && domain_ == Domain::LogMagnitude)) {
        output = *this;
        return output.applyEQCurve(curve.data());
    }
    HRTF scaled;
    // Taps keep their representation and only change to spectra. Logarithms in harmonics keep
    // their domain but are sampled at directions, where adding to one scales the magnitude.
    const Representation through =
        domain_ == Domain::Time ? representation_ : Representation::Sampled;
    const Domain scaledDomain = domain_ == Domain::Time ? Domain::Spectrum : domain_;
    // The chain ends at the first step that fails. No scratch is passed, so the sets use their
    // own, which only one thread may do at a time.
    return convertFormat(scaled, length_, sampleRate_, through, scaledDomain, Phase::Minimum,
                         SHConversion{}, nullptr) &&
           scaled.applyEQCurve(curve.data()) &&
           scaled.convertFormat(output, length_, sampleRate_, representation_, domain_,
                                Phase::Minimum, SHConversion{}, nullptr);
}

bool HRTF::applyEQCurve(const float* curve) {
    if (domain_ == Domain::Time) return false;
    const size_t half = fftSize_ / 2;
    const auto apply = [&](float* filter) {
        switch (domain_) {
            case Domain::Time:
                break;
            case Domain::Magnitude:
                for (size_t k = 0; k <= half; ++k) filter[k] *= curve[k];
                break;
            case Domain::LogMagnitude:
                // Adding a logarithm multiplies the magnitude: a factor of 0.5 adds −0.301 bels.
                for (size_t k = 0; k <= half; ++k) filter[k] += std::log10(curve[k]);
                break;
            case Domain::Spectrum:
            case Domain::Polar:
                filter[0] *= curve[0];
                // The second float belongs to bin H, not to the phase of bin 0. A transform of
                // length 1 doesn't have it.
                if (half > 0) filter[1] *= curve[half];
                for (size_t k = 1; k < half; ++k) {
                    filter[2 * k] *= curve[k];
                    // The factors are real, so a phase stays as it is, while a spectrum needs both
                    // its parts scaled.
                    if (domain_ == Domain::Spectrum) filter[2 * k + 1] *= curve[k];
                }
                break;
        }
    };
    for (size_t i = 0; i < shellCount(); ++i) {
        // `editShell` rather than plain access, because it renews the serial number and caches
        // must read the scaled filters.
        Shell& shell = editShell(i);
        for (size_t c = 0; c < channelCount_; ++c)
            for (size_t s = 0; s < shell.sampleCount; ++s) apply(shell.filter(c, s));
    }
    return true;
}

} // namespace qeva
