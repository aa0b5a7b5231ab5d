/*
 * Multiplies an ambisonic field by a matrix of gains, one for each pair of loudspeaker and
 * harmonic: setMatrix aims them, and decode plays a block through them and then moves them on.
 */
#include "render/LayoutDecoder.h"

namespace qeva {

LayoutDecoder::LayoutDecoder(const ChannelLayoutSH& shape) {
    gains_.resize(shape.channelCount(), shape.fieldChannelCount());
    std::fill_n(gains_.data(), gains_.size(), GainRamp());
}

void LayoutDecoder::setMatrix(const ChannelLayoutSH& matrix, float rampSeconds, float sampleRate) {
    for (size_t c = 0; c < gains_.extent(0); ++c)
        for (size_t m = 0; m < gains_.extent(1); ++m)
            gains_.row(c)[m].rampTo(matrix.coefficients.row(c)[m], hasPlayed_ ? rampSeconds : 0.0f,
                                    sampleRate);
}

void LayoutDecoder::decode(const AudioBuffer& field, AudioBuffer& output) {
    for (size_t c = 0; c < gains_.extent(0); ++c) {
        for (size_t m = 0; m < gains_.extent(1); ++m) {
            GainRamp& gain = gains_.row(c)[m];
            if (c < output.channels())
                gain.mix(field.channel(m), output.channel(c), field.frames());
            // Outside the condition, so that the rows of loudspeakers the output lacks finish
            // their glide together with the others.
            gain.advance(field.frames());
        }
    }
    hasPlayed_ = true;
}

} // namespace qeva
