#pragma once

#include "QEVAudio/hrtf/HRTFDataSet.h"
#include "QEVAudio/signal/Fft.h"

namespace QevHQ {

/// How the measured directions around a source become one HRIR. Applications choose by number; an
/// unknown one means Bilinear.
enum class InterpolationMethod : int {
    Nearest = 0,
    MeasuredDelays = 1, ///< The set's own delays, if it has any, instead of the head model's.
    Bilinear = 2,
    MagnitudePhase = 3,  ///< Magnitudes and phases apart.
    MagnitudePhase4 = 4, ///< The same.
    MagnitudePhase5 = 5, ///< The same.
};

/// The four measured directions around a source, and their weights, which sum to 1.
struct InterpolationSample {
    int neighbours[4]; ///< Two on the ring below, then two on the ring above.
    float weights[4];
    bool mirrored; ///< The source is on the left: its ears are those of the measured side swapped.
};

/// Finds the neighbours of a direction in degrees.
InterpolationSample angleToIndex(const HRTFDataSet& set, float azimuth, float elevation);

/// Interpolates an HRTF: blends the neighbours' impulse responses (HRIRs) into one.
class HRTFInterpolator {
public:
    explicit HRTFInterpolator(const HRTFDataSet& set);

    /// Writes kHrtfLengthDefault samples at the set's rate for ear 0, the left one, or 1.
    void interpolateHRTF(const InterpolationSample& sample, InterpolationMethod method, int ear,
                         float* hrir);

    /// False for a set that gives all directions and both ears the same delay.
    bool hasMeasuredDelays() const { return shortestDelay_ != longestDelay_; }

private:
    void blendMagnitudesAndPhases(const float* const responses[4], const float weights[4],
                                  float* hrir);

    HRTFDataSet set_;
    int shortestDelay_, longestDelay_;
    Fft fft_;
};

} // namespace QevHQ
