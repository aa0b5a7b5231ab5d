#pragma once

#include "QEVAudio/hrtf/HRTFDataSet.h"
#include "QEVAudio/signal/ConvolutionFilter.h"
#include "math/SphericalHarmonicsRotation.h"

namespace QevHQ {

/// The binaural decoder: hears ambisonics (ambiX channels) through an HRTF, with a head that may
/// turn.
///
/// The HRTF is a sum of spherical harmonics like the sound field: each ear hears each channel
/// through the impulse response of its harmonic. So it is these responses that turn, once for each
/// movement, and not the signal.
class ConvolutionFilterAmbisonic : public ConvolutionFilter {
public:
    ConvolutionFilterAmbisonic(int blockLength, int order);

    /// The HRTF, at the host's rate. Channels beyond its own order are silent. It is heard from the
    /// next setRotation on.
    void setSphericalHRTF(const HRTFDataSet& set);

    /// Element (i, j), row by row, is the cosine between axis i of the field and axis j of the
    /// head, where both count front, left and up. Does nothing while neither has changed.
    void setRotation(const qeva::math::MatrixN<float, 3, 3>& fieldToHead);

private:
    int channels_;
    std::array<Samples, 2> harmonics_; ///< The HRTF's spectra for each ear, channel by channel.
    qeva::math::MatrixN<float, 3, 3> matrix_ = {};
    qeva::math::SHRotation rotation_;
    bool hrtfChanged_ = false;
};

} // namespace QevHQ
