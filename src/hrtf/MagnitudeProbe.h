#pragma once

#include "hrtf/HRTF.h"

namespace qeva {

/// Listens to an HRTF in one direction after another, in magnitudes. It uses the set's own scratch.
class MagnitudeProbe {
public:
    explicit MagnitudeProbe(const HRTF& set) : set_(set) {
        magnitudes_.resize(set.channelCount(), set.getOutputLength(HRTF::Domain::Magnitude));
        outputs_.resize(set.channelCount());
        delays_.resize(set.channelCount());
        for (size_t c = 0; c < set.channelCount(); ++c) outputs_[c] = magnitudes_.row(c);
    }

    /// The direction's length is its distance. False when the set has no filter there.
    bool listen(const HRTF::Direction& direction, HRTF::Interpolation interpolation) {
        return set_.interpolate(HRTF::Domain::Magnitude, HRTF::Phase::Minimum, interpolation,
                                direction, outputs_.data(), delays_.data(), nullptr) > 0;
    }

    /// Of the last direction, for bins 0 to `fftSize() / 2`.
    const float* magnitudes(size_t channel) const { return magnitudes_.row(channel); }

private:
    const HRTF& set_;
    HRTF::Rows magnitudes_;
    PODArray<float*> outputs_;
    PODArray<float> delays_;
};

} // namespace qeva
