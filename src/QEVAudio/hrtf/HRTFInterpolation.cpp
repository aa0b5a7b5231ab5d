/*
 * Finds the four measured directions around a source and blends their impulse responses into one.
 * angleToIndex picks two rings and two places on each, with bilinear weights; interpolateHRTF
 * turns these into table rows for an ear and combines the rows by the chosen method. The methods
 * differ in what they blend: samples as they stand, samples shifted by their delays, or magnitudes
 * and phases of the spectrum.
 */
#include "QEVAudio/hrtf/HRTFInterpolation.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>

#include "QEVAudio/signal/Dsp.h"
#include "platform/IndependentIterations.h"

namespace QevHQ {
namespace {

constexpr int kBins = kHrtfLengthDefault / 2;
constexpr float kTurn = 2.0f * std::numbers::pi_v<float>;
using Spectrum = std::array<complex, kBins>;

// A NaN becomes 1, because std::min keeps its first argument when the comparison fails.
float clampToUnit(float x) { return std::max(0.0f, std::min(1.0f, x)); }

struct RingNeighbours {
    int first;
    int second;
    float weightOfSecond;
};

/// `azimuth` lies between 0 and 180 degrees.
RingNeighbours neighboursOnRing(const HRTFDataSet& set, int ring, float azimuth) {
    const int before = std::accumulate(set.azimuthCounts, set.azimuthCounts + ring, 0);
    const int last = set.azimuthCounts[ring] - 1;
    // On a ring of 13 directions, 15 degrees apart, azimuth 40 has place 2.67: neighbours 2 and 3,
    // with weight 0.67 for the second. At 180 degrees and on a pole, both neighbours are the same
    // direction and the second has weight 0.
    const float place = azimuth * float(last) / 180.0f;
    const int first = std::min(int(place), last);
    return {before + first, before + std::min(first + 1, last), clampToUnit(place - float(first))};
}

/// Turns each pair of real and imaginary part into magnitude and phase. The first pair holds the
/// values at 0 Hz and at half the rate, which keep their proportion.
void convertToMagnitudePhase(Fft& fft, const float* samples, Spectrum& spectrum) {
    fft.forwardOrdered(samples, reinterpret_cast<float*>(spectrum.data()));
    for (complex& bin : spectrum) bin = {std::abs(bin), std::arg(bin)};
}

} // namespace

InterpolationSample angleToIndex(const HRTFDataSet& set, float azimuth, float elevation) {
    const int lastRing = set.ringCount - 1;
    // A single ring counts as one step, which avoids a division by 0 rings.
    const float step = (set.maxElevation - set.minElevation) / float(std::max(1, lastRing));
    // With rings every 15 degrees from -45, elevation 20 has place 4.33: ring 4 with weight 0.67
    // and ring 5 with 0.33. Below the lowest ring, the place stays 0; above the highest, both
    // rings are the last one. If all elevations are equal, the division gives a NaN or an
    // infinity, and both still end at a valid ring.
    const float place = std::max(0.0f, (elevation - set.minElevation) / step);
    const int lower = int(std::min(place, float(lastRing)));
    const int upper = std::min(lower + 1, lastRing);
    const float upperWeight = clampToUnit(place - float(lower));

    // Azimuth 270 becomes -90: the direction at 90 degrees is looked up and the ears are swapped.
    const float toTheRight = std::remainder(azimuth, 360.0f);
    const RingNeighbours below = neighboursOnRing(set, lower, std::fabs(toTheRight));
    const RingNeighbours above = neighboursOnRing(set, upper, std::fabs(toTheRight));
    return {{below.first, below.second, above.first, above.second},
            {(1.0f - below.weightOfSecond) * (1.0f - upperWeight),
             below.weightOfSecond * (1.0f - upperWeight),
             (1.0f - above.weightOfSecond) * upperWeight, above.weightOfSecond * upperWeight},
            toTheRight < 0.0f};
}

// Copies the record but not its tables, which must outlive the interpolator.
HRTFInterpolator::HRTFInterpolator(const HRTFDataSet& set)
    : set_(set),
      shortestDelay_(*std::min_element(set.delays, set.delays + 2 * directionCount(set))),
      longestDelay_(*std::max_element(set.delays, set.delays + 2 * directionCount(set))),
      fft_(Fft::Real, kHrtfLengthDefault) {}

void HRTFInterpolator::interpolateHRTF(const InterpolationSample& sample,
                                       InterpolationMethod method, int ear, float* hrir) {
    const int length = hrirLength(set_);
    const float* responses[4];
    int delays[4];
    for (int k = 0; k < 4; ++k) {
        // Each direction has a left row, then a right one, and mirroring flips the choice. For
        // neighbour 10, the left ear takes row 20, or row 21 when the source is on the left.
        const size_t row = 2 * size_t(sample.neighbours[k]) + size_t(sample.mirrored ^ ear);
        responses[k] = set_.hrirs + row * size_t(length);
        // Used by MeasuredDelays alone; the other methods leave the delays out.
        delays[k] = set_.delays[row];
    }

    // HRIRs at lower rates are shorter than the output, so the rest must be silent. MeasuredDelays
    // also adds onto these zeros.
    std::fill(hrir, hrir + kHrtfLengthDefault, 0.0f);
    switch (method) {
        case InterpolationMethod::Nearest: {
            // Of equal weights, the first wins.
            const auto largest = std::max_element(sample.weights, sample.weights + 4);
            std::copy_n(responses[largest - sample.weights], length, hrir);
            break;
        }
        case InterpolationMethod::MeasuredDelays:
            for (int k = 0; k < 4; ++k) {
                // All delays contain the way to the head, which says nothing about the direction.
                const int64_t delay = int64_t(delays[k]) - shortestDelay_;
                // What a delay pushes past the end is cut: of 128 samples delayed by 20, 108
                // remain. From a delay of 128 on, a neighbour adds nothing.
                const int64_t count = std::min<int64_t>(length, kHrtfLengthDefault - delay);
                if (count > 0) {
                    Dsp::mixMono(responses[k], hrir + delay, int(count), sample.weights[k]);
                }
            }
            break;
        case InterpolationMethod::MagnitudePhase:
        case InterpolationMethod::MagnitudePhase4:
        case InterpolationMethod::MagnitudePhase5:
            blendMagnitudesAndPhases(responses, sample.weights, hrir);
            break;
        case InterpolationMethod::Bilinear:
        default: {
            const auto [a, b, c, d] = responses;
            const auto [weightA, weightB, weightC, weightD] = sample.weights;
            INDEPENDENT_ITERATIONS
            for (int i = 0; i < length; ++i) {
                hrir[i] = weightA * a[i] + weightB * b[i] + weightC * c[i] + weightD * d[i];
            }
        }
    }
}

void HRTFInterpolator::blendMagnitudesAndPhases(const float* const responses[4],
                                                const float weights[4], float* hrir) {
    alignas(16) float samples[kHrtfLengthDefault] = {};
    alignas(16) Spectrum spectrum;
    Spectrum blend = {};
    float sum = 0.0f;
    for (int k = 0; k < 4; ++k) {
        // Saves a transform, and keeps 0 / 0 out of the running mean when the first weights are 0.
        if (weights[k] == 0.0f) continue;
        // The samples behind a shorter response are still 0 from the start.
        std::copy_n(responses[k], hrirLength(set_), samples);
        convertToMagnitudePhase(fft_, samples, spectrum);

        // A running mean, in which each phase takes the short way around the circle.
        sum += weights[k];
        // The first neighbour has weight / sum = 1 and is taken over whole. For phases 3.0 and
        // -3.0 of equal weight, the change is 0.28 rather than -6.0, so the mean is 3.14, not 0.
        for (int i = 0; i < kBins; ++i) {
            const float magnitudeChange = spectrum[i].real() - blend[i].real();
            const float phaseChange = std::remainder(spectrum[i].imag() - blend[i].imag(), kTurn);
            blend[i] += weights[k] / sum * complex(magnitudeChange, phaseChange);
        }
    }
    // std::polar needs a magnitude of at least 0, which a mean of magnitudes is.
    for (int i = 0; i < kBins; ++i) {
        spectrum[i] = std::polar(blend[i].real() / kHrtfLengthDefault, blend[i].imag());
    }
    fft_.inverseOrdered(reinterpret_cast<const float*>(spectrum.data()), samples);
    std::copy_n(samples, kHrtfLengthDefault, hrir);
}

} // namespace QevHQ
