#pragma once

#include "dsp/AudioBuffer.h"
#include "dsp/ChannelLayoutSH.h"
#include "render/GainRamp.h"

namespace qeva {

/// Ambisonic decoding: plays a sound field on loudspeakers, through a matrix that glides when the
/// listener turns.
class LayoutDecoder {
public:
    /// For matrices of this one's shape. It is silent until it gets one.
    explicit LayoutDecoder(const ChannelLayoutSH& shape);

    /// Until the first block has been decoded, a matrix holds at once.
    void setMatrix(const ChannelLayoutSH& matrix, float rampSeconds, float sampleRate);

    /// Adds to as many of the loudspeakers as the output has channels.
    void decode(const AudioBuffer& field, AudioBuffer& output);

private:
    PODArray<GainRamp, 2> gains_; ///< a row for each loudspeaker, a column for each harmonic
    bool hasPlayed_ = false;
};

} // namespace qeva
