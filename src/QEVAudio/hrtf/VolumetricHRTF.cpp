/*
 * Designs a pair of HRIRs for a source that has a size. The source's direction becomes
 * spherical-harmonic coefficients, which are damped by degree according to the part of the sphere
 * it covers. They then weight the set's magnitude rows, and the sum for each ear becomes a filter.
 */
#include "QEVAudio/hrtf/VolumetricHRTF.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "QEVAudio/signal/Dsp.h"
#include "math/AmbisonicCoefficients.h"

namespace QevHQ {

std::atomic<int> HRTF_ModeSHMangitudeEnabled = 1;
std::atomic<int> HRTF_SphericalHarmonicOrder = kMaxShOrder;

namespace {

/// Widens a direction, given as harmonics, over the part of the sphere that the source covers.
void widen(float* shCoefficients, int order, float distance, float radius) {
    constexpr float smallest = 1.0f * kRadiansPerDegree; // below, a source is a point
    const bool isOutside = distance > radius;
    // A radius of 1 at distance 2 gives 30 degrees. At the surface the angle reaches 90 degrees
    // and stays there inside.
    const float halfAngle =
        isOutside ? std::asin(radius / distance) : std::numbers::pi_v<float> / 2.0f;
    if (halfAngle <= smallest) return;

    for (int degree = 0; degree <= order; ++degree) {
        // Degree 0 keeps a share of 1, so the overall level stays. At 90 degrees, degree 1 keeps
        // 2/3.
        float share = 4.0f * shSphereIntegral(degree, std::cos(halfAngle));
        // From the source's surface to its centre, the directions even out.
        if (!isOutside && degree > 0) share *= distance / radius;
        for (int m = -degree; m <= degree; ++m) *shCoefficients++ *= share;
    }
}

} // namespace

VolumetricHRTF::VolumetricHRTF(const HRTFDataSet& set)
    : set_(set),
      designer_(set.shMagnitudeLength),
      magnitudes_(size_t(set.shMagnitudeLength / 2 + 1)) {}

float VolumetricHRTF::calculateVolumetricHRTF(const DistanceAndAngles& source, float radius,
                                              float* shCoefficients,
                                              float (&hrir)[2][kHrtfLengthDefault]) {
    // Read once, so both ears get the same order even if the setting changes meanwhile.
    const int order =
        std::clamp<int>(HRTF_SphericalHarmonicOrder, 0, std::min(set_.shOrder, kMaxShOrder));
    // Always clears 81 coefficients, so the caller's array must hold that many whatever the order.
    std::fill_n(shCoefficients, ambisonicChannelCount(kMaxShOrder), 0.0f);
    const QEV::Vector3<float> direction = directionOf(source.azimuth, source.elevation);
    SH::ambixHarmonics(order, direction.x, direction.y, -direction.z, shCoefficients);
    widen(shCoefficients, order, source.distance, radius);

    // The right ear's rows start after all of the set's channels, not just the rendered ones: at
    // row 81 for a set of order 8, even if order 3 is rendered.
    const int channels = ambisonicChannelCount(set_.shOrder);
    for (const int ear : {0, 1}) {
        const float* rows = set_.shMagnitudes + size_t(ear * channels) * set_.shMagnitudeLength;
        design(rows, shCoefficients, ambisonicChannelCount(order), hrir[ear]);
    }
    // 1 outside the source, falling towards 0 at its centre: distance 0.5 in a radius of 2 gives
    // 0.25.
    return std::min(1.0f, source.distance / radius);
}

void VolumetricHRTF::design(const float* rows, const float* shCoefficients, int channels,
                            float* hrir) {
    if (!designer_) {
        std::fill_n(hrir, kHrtfLengthDefault, 0.0f);
        return;
    }
    std::fill(magnitudes_.begin(), magnitudes_.end(), 0.0f);
    for (int k = 0; k < channels; ++k, rows += set_.shMagnitudeLength) {
        // Rows lie shMagnitudeLength apart, but only the first half and one more value are summed.
        Dsp::mixMono(rows, magnitudes_.data(), int(magnitudes_.size()), shCoefficients[k]);
    }
    // Where the ear hears next to nothing, the sum of the harmonics can swing below 0.
    for (float& magnitude : magnitudes_) magnitude = std::fabs(magnitude);
    designer_.design(magnitudes_.data(), hrir, kHrtfLengthDefault);
}

// Sums a finite series in x, each term made from the one before. For n = 1 and c = 0, x is 0.5 and
// the sum 0.25 - 0.083 = 0.167. For c = 1, it is 0.25 at every n.
float shSphereIntegral(int n, float c) {
    const double x = (1.0 - c) / 2.0;
    double term = 0.5;
    double sum = 0.0;
    for (int k = 0; k <= n; ++k) {
        sum += term / ((k + 1) * (k + 2));
        term *= -x * (n - k) * (n + k + 1) / ((k + 1) * (k + 1));
    }
    return float(sum);
}

} // namespace QevHQ
