#pragma once

#include "QEVAudio/hrtf/HRTFDataSet.h"
#include "QEVAudio/signal/ConvolutionFilter.h"
#include "math/SphericalHarmonicsRotation.h"

namespace QevHQ {

/// Hears a sound field of ambiX channels with a measured head, which may turn in it.
///
/// A head is a sum of harmonics like the field: each ear hears each channel through the response
/// of its harmonic. So it is these responses that turn, once for each movement, and not the signal.
class ConvolutionFilterAmbisonic : public ConvolutionFilter {
public:
    ConvolutionFilterAmbisonic(int blockLength, int order);

    /// The head, at the host's rate. Channels beyond its own order are silent. It is heard from the
    /// next setRotation on.
    void setSphericalHRTF(const HRTFDataSet& set);

    /// Element (i, j), row by row, is the cosine between axis i of the field and axis j of the
    /// head, where both count front, left and up. Does nothing while neither has changed.
    void setRotation(const qeva::math::MatrixN<float, 3, 3>& fieldToHead);

private:
    int channels_;
    std::array<Samples, 2> harmonics_; ///< The head's spectra for each ear, channel by channel.
    qeva::math::MatrixN<float, 3, 3> matrix_ = {};
    qeva::math::SHRotation rotation_;
    bool hrtfChanged_ = false;
};

} // namespace QevHQ
