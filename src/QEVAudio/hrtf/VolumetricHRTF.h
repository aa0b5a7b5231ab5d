#pragma once

#include <atomic>

#include "QEVAudio/hrtf/HRTFDataSet.h"
#include "QEVAudio/signal/Direction.h"
#include "QEVAudio/signal/MinimumPhase.h"
#include "qevAudio.h"

namespace QevHQ {

extern "C" {

// Settings of the application, for all contexts

/// Off, spread sources sound like points.
QEV_AUDIO_API extern std::atomic<int> HRTF_ModeSHMangitudeEnabled;
/// The highest harmonic that spread sources use. Read as 0 to kMaxShOrder.
QEV_AUDIO_API extern std::atomic<int> HRTF_SphericalHarmonicOrder;

} // extern "C"

/// The HRTF of a volumetric source, one that fills a sphere instead of a point. The larger it
/// looks, the more its direction blurs; from within, it sounds on all sides.
///
/// The mean over the covered directions is taken of magnitudes, as spherical harmonics.
class VolumetricHRTF {
public:
    explicit VolumetricHRTF(const HRTFDataSet& set);

    /// Writes the HRIRs of both ears at the set's rate, and the covered directions as harmonics up
    /// to kMaxShOrder. Returns the scale of the interaural time difference. A set whose magnitude
    /// length the transform can't take is silent.
    float calculateVolumetricHRTF(const DistanceAndAngles& source, float radius,
                                  float* shCoefficients, float (&hrir)[2][kHrtfLengthDefault]);

private:
    void design(const float* rows, const float* shCoefficients, int channels, float* hrir);

    HRTFDataSet set_;
    MinimumPhaseDesigner designer_;
    Samples magnitudes_;
};

/// What remains of the harmonics of degree n when a direction widens into a cap, times ¼. The cap's
/// half-angle has cosine c; it weighs most in the middle and nothing at its rim.
float shSphereIntegral(int n, float c);

} // namespace QevHQ
