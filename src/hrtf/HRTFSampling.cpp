/*
 * Resamples each shell at the directions of a spherical design chosen by its order: the shell is
 * interpolated there, and the results become the output's filters and, in domains that have them,
 * delays.
 */
#include <algorithm>

#include "hrtf/HRTF.h"
#include "math/SHTDesign.h"

namespace qeva {

bool HRTF::convertToSampled(HRTF& output, ThreadLocalData& scratch, size_t minimumOrder) const {
    output.reset(channelCount_, length_, sampleRate_, Representation::Sampled, domain_);
    Rows values;
    values.resize(channelCount_, valuesPerFilter());
    PODArray<float> delays;
    if (hasDelays()) delays.resize(channelCount_);

    for (const Shell* source : shells_) {
        const Direction* directions = nullptr;
        size_t count = 0;
        // A shell without samples keeps a count of 0 and still gets an empty counterpart, so shell
        // indices match between both sets.
        if (source->sampleCount > 0) {
            const size_t order = std::max(source->order(), minimumOrder);
            // Orders beyond the table get its largest design. A shell of order 4 with a minimum of
            // 10 gets that for 10.
            math::shTDesignGetOrderFunctions[std::min(order, math::shTDesignMaxOrder)](directions,
                                                                                       count);
        }
        Shell& target = output.editShell(output.addShell(source->radius, count));
        for (size_t sample = 0; sample < count; ++sample) {
            target.directions[sample] = directions[sample];
            interpolateShell(*source, 0.0f, Interpolation::Blend, directions[sample], values,
                             delays.data(), scratch);
            for (size_t channel = 0; channel < channelCount_; ++channel) {
                std::copy_n(values.row(channel), valuesPerFilter(), target.filter(channel, sample));
                if (hasDelays()) target.delays.row(channel)[sample] = delays[channel];
            }
        }
    }
    return true;
}

} // namespace qeva
