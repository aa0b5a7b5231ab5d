#pragma once

#include "QEVAudio/signal/Fft.h"

#include <array>

namespace QevHQ {

/// The directivity of a talker, who from the side and from behind sounds quieter, and duller still.
///
/// Angles are in degrees between the direction that the source faces and the one to the listener,
/// -180 to 180; their sign doesn't matter.
class DirectivitySystem {
public:
    /// Designs the filters for HRIRs of this rate, at least 16000 Hz. Call it before the others.
    void initialize(int sampleRate);

    /// Filters two HRIRs of n samples, at most 128, in place; what would ring on after n samples is
    /// cut. Shares work buffers between calls: one thread at a time.
    void applyDirectivityFilter(float angle, float* left, float* right, int n);

    /// Writes the gains of four bands, the octaves around 125 and 250 Hz, 500 Hz and 1 kHz, 2 and
    /// 4 kHz, 8 and 16 kHz, relative to each band's mean level over all angles.
    void calculateDirectivityFactor(float angle, float* gains) const;

private:
    static constexpr int kAngles = 13; // every 15 degrees

    Fft fft_;
    std::array<Samples, kAngles> filters_; // spectra
    std::array<std::array<float, 4>, kAngles> bandGains_;

    Samples filter_;
    Samples signal_;
    Samples product_;
};

} // namespace QevHQ
