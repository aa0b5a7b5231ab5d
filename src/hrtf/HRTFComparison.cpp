/*
 * Measures how far the magnitudes of two HRTFs lie apart. `compareTo` checks that the sets match,
 * then hands `Differences` either the one direction asked for or each measured one. For each
 * direction, two probes deliver the magnitudes of both sets, and the differences within the chosen
 * channels and bins are gathered into extremes and a sum. `result` turns these into the answer at
 * the end.
 */
#include <cmath>
#include <limits>

#include "hrtf/MagnitudeProbe.h"

namespace qeva {

namespace {

/// Gathers what two HRTFs differ by, bin by bin and direction by direction.
class Differences {
public:
    Differences(const HRTF& a, const HRTF& b, const HRTF::Comparison& settings)
        : a_(a), b_(b), settings_(settings) {
        // Without channels the range stays empty; `channelCount() - 1` would wrap around below.
        if (a.channelCount() == 0) return;
        // The ends may come in either order. A last channel of `SIZE_MAX` is cut to the highest
        // there is.
        const auto [first, last] = std::minmax(settings.firstChannel, settings.lastChannel);
        firstChannel_ = std::min(first, a.channelCount() - 1);
        endChannel_ = std::min(last, a.channelCount() - 1) + 1;

        const auto [low, high] = std::minmax(settings.lowFrequency, settings.highFrequency);
        const float binsPerHz = float(a.fftSize()) / a.sampleRate();
        const float lastBin = float(a.fftSize() / 2);
        // Rounded outwards, so that the band's edges are inside: with 256 bins at 44100 Hz, 1000
        // to 20000 Hz are bins 5.8 to 116.1, which become 5 to 117. The limits come before the
        // cast, as a float out of range must not be converted.
        lowBin_ = size_t(std::min(std::max(0.0f, std::floor(low * binsPerHz)), lastBin));
        highBin_ = size_t(std::min(std::max(0.0f, std::ceil(high * binsPerHz)), lastBin));
    }

    void add(const HRTF::Direction& direction) {
        // A direction that either set can't answer is left out for both, and doesn't lower the
        // average.
        if (!a_.listen(direction, settings_.interpolation) ||
            !b_.listen(direction, settings_.interpolation))
            return;
        for (size_t c = firstChannel_; c < endChannel_; ++c)
            for (size_t k = lowBin_; k <= highBin_; ++k)
                add(a_.magnitudes(c)[k], b_.magnitudes(c)[k]);
    }

    // If nothing was added, the average is 0 and the extremes are still infinite, the minimum
    // above the maximum.
    HRTF::ComparisonResult result() const {
        const double average = count_ ? sum_ / double(count_) : 0.0;
        return {minimum_, maximum_, float(isLinear() ? std::sqrt(average) : average)};
    }

private:
    bool isLinear() const { return settings_.metric == HRTF::Comparison::Metric::Linear; }

    void add(float a, float b) {
        // The square keeps its sign for the extremes, while the sum takes it without. Linear
        // differences of 0.3 and −0.4 give 0.09 and −0.16, and an average of √0.125 ≈ 0.35.
        const float difference =
            isLinear() ? (a - b) * std::abs(a - b)
                       : 20.0f * std::log10(std::abs(a)) - 20.0f * std::log10(std::abs(b));
        minimum_ = std::min(minimum_, difference);
        maximum_ = std::max(maximum_, difference);
        sum_ += std::abs(difference);
        ++count_;
    }

    MagnitudeProbe a_, b_;
    const HRTF::Comparison& settings_;
    size_t firstChannel_ = 0, endChannel_ = 0;
    size_t lowBin_ = 0, highBin_ = 0;
    float minimum_ = std::numeric_limits<float>::infinity();
    float maximum_ = -std::numeric_limits<float>::infinity();
    double sum_ = 0.0;
    size_t count_ = 0;
};

} // namespace

bool HRTF::compareTo(const HRTF& other, const Comparison& settings,
                     ComparisonResult& result) const {
    if (shellCount() == 0 || other.shellCount() == 0 || channelCount_ != other.channelCount_ ||
        sampleRate_ != other.sampleRate_ || length_ != other.length_)
        return false;

    if (settings.metric > Comparison::Metric::Decibels) {
        result.minimum = std::numeric_limits<float>::infinity();
        result.maximum = -result.minimum;
        return true;
    }

    Differences differences(*this, other, settings);
    if (settings.direction != Direction{}) {
        differences.add(settings.direction);
    } else {
        // Where either was measured; two sets in harmonics have no such places.
        const HRTF& measured = representation_ == Representation::Sampled ? *this : other;
        for (size_t i = 0; i < measured.shellCount(); ++i) {
            const Shell& shell = measured.shell(i);
            for (const Direction& d : shell.directions) {
                // Directions have any length, but a probe takes the length as distance. (0, 0, −2)
                // on a shell of 1.5 m becomes (0, 0, −1.5).
                const float scale = shell.radius / std::hypot(d[0], d[1], d[2]);
                differences.add({d[0] * scale, d[1] * scale, d[2] * scale});
            }
        }
    }
    result = differences.result();
    return true;
}

} // namespace qeva
