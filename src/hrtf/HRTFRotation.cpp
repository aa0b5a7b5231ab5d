/*
 * Turns a whole set about the head. Sampled sets keep their filters and only get new directions,
 * while harmonics have their coefficients mixed within each shell by a rotation matrix.
 */
#include <algorithm>

#include "hrtf/HRTF.h"
#include "math/SphericalHarmonicsRotation.h"

namespace qeva {

bool HRTF::rotate(HRTF& output, const math::MatrixN<float, 3, 3>& axes) const {
    if (shells_.isEmpty()) return false;
    if (representation_ == Representation::Sampled) {
        output = *this;
        // The axes are stored column by column: the direction (1, 0, 0) becomes (axes[0], axes[1],
        // axes[2]). The three new numbers are computed from the old direction before any is
        // replaced.
        for (size_t i = 0; i < output.shellCount(); ++i)
            for (Direction& d : output.editShell(i).directions)
                d = {axes[0] * d[0] + axes[3] * d[1] + axes[6] * d[2],
                     axes[1] * d[0] + axes[4] * d[1] + axes[7] * d[2],
                     axes[2] * d[0] + axes[5] * d[1] + axes[8] * d[2]};
        return true;
    }

    // Checked for all shells before the output is reset, so that a refusal leaves it untouched.
    for (const Shell* shell : shells_)
        if (shell->sampleCount > 0 && shell->order() > math::SHRotation::maxOrder) return false;

    output.reset(channelCount_, length_, sampleRate_, representation_, domain_);
    for (const Shell* source : shells_) {
        Shell& target = output.editShell(output.addShell(source->radius, source->sampleCount));
        if (source->sampleCount == 0) continue;
        // What is beyond the last complete order takes no part in the sum over the harmonics.
        std::fill_n(target.filters.data(), target.filters.size(), 0.0f);
        std::fill_n(target.delays.data(), target.delays.size(), 0.0f);

        const math::SHRotation rotation(source->order(), math::shRotationMatrix(axes));
        for (size_t channel = 0; channel < channelCount_; ++channel) {
            // Successive coefficients of a value lie stride_ floats apart, but delays lie side by
            // side.
            rotation.apply(source->filters.row(channel), target.filters.row(channel),
                           valuesPerFilter(), stride_);
            if (hasDelays())
                rotation.apply(source->delays.row(channel), target.delays.row(channel), 1, 1);
        }
    }
    return true;
}

} // namespace qeva
