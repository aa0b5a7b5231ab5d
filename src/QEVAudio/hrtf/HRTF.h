#pragma once

#include "QEVAudio/hrtf/HRTFInterpolation.h"
#include "QEVAudio/hrtf/HRTFResampler.h"
#include "QEVAudio/hrtf/HeadModel.h"
#include "QEVAudio/hrtf/HostRateHRTFDataSet.h"
#include "QEVAudio/hrtf/VolumetricHRTF.h"
#include "QEVAudio/signal/Direction.h"

namespace QevHQ {

/// A source, and the head that hears it.
struct HRTFConfig {
    InterpolationMethod method = InterpolationMethod::Bilinear;
    SnowmanConfig head;
    float nearFieldDistance = 1.0f; ///< Closer sources get the near field. Metres from the centre
                                    ///< of the head; up to its radius there is no near field.
    float sourceRadius = 0.0f;      ///< In metres. Above 0, the source is spread over a sphere.
};

/// What a source sounds like at the two ears, left first: an HRIR and a delay for each.
struct HRTFResult {
    alignas(16) float hrir[2][kHrtfLengthDefault] = {}; ///< At the host's rate, without the gains.
    int delays[2] = {};                                 ///< In samples of the host's rate.

    // The near field: 1, 0 and 1 for sources outside it.
    float earGains[2] = {1.0f, 1.0f};
    float earFilterAmounts[2] = {}; ///< How far the head dulls the sound, 0 to 1; hrir contains it.
    float nearFieldGain = 1.0f;     ///< For the source's reflections: close to the head they fade.

    /// The directions that a spread source covers, as harmonics. Other sources leave them alone.
    float shCoefficients[ambisonicChannelCount(kMaxShOrder)] = {};
};

/// Finds the head-related impulse responses (HRIRs) of one HRTF data set for any place of a source,
/// at the host's sample rate.
///
/// It works for one thread at a time; all voices of a context share one. Only the constructor
/// allocates.
class HRTF {
public:
    HRTF(const HRTFDataSet& set, int sampleRate);

    /// `position` is the source's place in the listener's frame, in metres.
    void getHRTFInternal(QEV::Vector3<float> position, const HRTFConfig& config,
                         HRTFResult& result);

    /// The set whose harmonics decode ambisonic fields of so many channels, at the host's rate.
    const HRTFDataSet& setForField(int channels) const {
        const bool isFirstOrder = channels <= ambisonicChannelCount(1);
        return isFirstOrder ? hostRateSet_.firstOrderSet() : hostRateSet_.set();
    }

private:
    void renderNear(const DistanceAndAngles& source, float closeness, float headRadius,
                    HRTFResult& result);
    void render(float azimuth, float elevation, InterpolationMethod method, int ear, float* hrir);

    int sampleRate_;
    HRTFResampler resampler_;
    HostRateHRTFDataSet hostRateSet_;
    HRTFInterpolator interpolator_;
    VolumetricHRTF volumetric_;
};

} // namespace QevHQ
