/*
 * Renders the pair of HRIRs and delays for one source position. The position becomes angles and a
 * closeness to the head, and these choose one of three ways: a spread source from harmonics, a
 * near source seen separately from each ear, or a plain lookup in the measured directions. The
 * delays are computed last for all three, scaled by what the chosen way left to be added.
 */
#include "QEVAudio/hrtf/HRTF.h"

#include <algorithm>
#include <cmath>

#include "QEVAudio/signal/Dsp.h"
#include "QEVAudio/signal/IIR1Filter.h"

namespace QevHQ {
namespace {

/// 0 from the near field's border on, 1 at the surface of the head.
float closenessOf(float distance, const HRTFConfig& config) {
    const float radius = config.head.headRadius;
    const float border = config.nearFieldDistance;
    // Written as a negation so that a NaN among the values also means no near field.
    if (!(radius > 0.0f && radius < border && distance < border)) return 0.0f;
    // With a radius of 0.1 and a border of 1, a source at 0.55 gives 0.5. Inside the head it stays
    // at 1.
    return (border - std::max(radius, distance)) / (border - radius);
}

} // namespace

// Members depend on those declared before them: the resampler converts the host-rate set, and the
// interpolator works on that set. The volumetric part gets the original set.
HRTF::HRTF(const HRTFDataSet& set, int sampleRate)
    : sampleRate_(sampleRate),
      resampler_(set.sampleRate, sampleRate),
      hostRateSet_(set, sampleRate, resampler_),
      interpolator_(hostRateSet_.set()),
      volumetric_(set) {}

void HRTF::getHRTFInternal(QEV::Vector3<float> position, const HRTFConfig& config,
                           HRTFResult& result) {
    const DistanceAndAngles source = vectorToDistanceAndAngles(position);
    const float closeness = closenessOf(source.distance, config);
    // The caller may reuse a result, so values left by a near source must be cleared.
    std::fill_n(result.earGains, 2, 1.0f);
    std::fill_n(result.earFilterAmounts, 2, 0.0f);
    // Halfway to the head the reflections are down to 0.25, at its surface to 0.
    result.nearFieldGain = (1.0f - closeness) * (1.0f - closeness);

    float delayScale = 1.0f;
    // A spread source takes precedence over the near field: it gets no ear gains or shading,
    // though nearFieldGain still follows its distance.
    if (config.sourceRadius > 0.0f && HRTF_ModeSHMangitudeEnabled) {
        delayScale = volumetric_.calculateVolumetricHRTF(source, config.sourceRadius,
                                                         result.shCoefficients, result.hrir);
        // These responses come at the data set's rate, unlike those of the other two ways.
        for (float* hrir : result.hrir) resampler_.resampleFilter(hrir);
    } else if (closeness > 0.0f) {
        renderNear(source, closeness, config.head.headRadius, result);
    } else {
        for (const int ear : {0, 1}) {
            render(source.azimuth, source.elevation, config.method, ear, result.hrir[ear]);
        }
        // The HRIRs contain the interaural time difference.
        if (config.method == InterpolationMethod::MeasuredDelays &&
            interpolator_.hasMeasuredDelays()) {
            delayScale = 0.0f;
        }
    }
    getITD(position, config.head, sampleRate_, delayScale, result.delays);
}

/// Each ear sees the source from its own place. The head shades the far ear more than that of a
/// distant source.
void HRTF::renderNear(const DistanceAndAngles& source, float closeness, float headRadius,
                      HRTFResult& result) {
    const float azimuth = source.azimuth * kRadiansPerDegree;
    // A source inside the head is treated as lying on its surface.
    const float distance = std::max(headRadius, source.distance);
    // Straight above or below, the cosine is 0 and neither ear is shaded.
    const float sideways = closeness * std::cos(source.elevation * kRadiansPerDegree);
    for (const int ear : {0, 1}) {
        const float side = ear == 0 ? -1.0f : 1.0f;
        // Wrapping keeps the half angle within 90 degrees and its cosine from going negative. For
        // azimuth -170 and the right ear, -260 becomes 100, and the cosine of 50 is 0.64.
        const float offAxis = std::remainder(source.azimuth - side * 90.0f, 360.0f);
        const float facing = std::cos(offAxis / 2.0f * kRadiansPerDegree);
        result.earGains[ear] = 1.0f - sideways * (1.0f - facing);
        // The fourth power keeps the dulling slight until an ear is well shaded. At closeness 0.5
        // and ear level, the ear opposite the source has a gain of 0.5 but an amount of just
        // 0.0625.
        result.earFilterAmounts[ear] = std::pow(sideways * (1.0f - facing), 4.0f);

        // The source as seen from this ear, which sits headRadius to the side. For a radius of 0.1
        // and a source 0.2 straight ahead, the left ear looks 26.6 degrees to the right and the
        // right ear as far to the left.
        const float x = std::sin(azimuth) * distance - side * headRadius;
        const float z = std::cos(azimuth) * distance;
        float* const hrir = result.hrir[ear];
        render(std::atan2(x, z) * kDegreesPerRadian, source.elevation,
               InterpolationMethod::Bilinear, ear, hrir);
        // Each ear gets a filter of its own, so nothing of the left response runs on into the
        // right.
        Dsp::IIR1Filter(Dsp::FilterMode::LowPass, result.earFilterAmounts[ear])
            .processBuffer(hrir, hrir, kHrtfLengthDefault);
    }
}

void HRTF::render(float azimuth, float elevation, InterpolationMethod method, int ear,
                  float* hrir) {
    const InterpolationSample sample = angleToIndex(hostRateSet_.set(), azimuth, elevation);
    interpolator_.interpolateHRTF(sample, method, ear, hrir);
}

} // namespace QevHQ
