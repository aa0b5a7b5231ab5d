#include "dsp/MultibandCrossover.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/DenormalGuard.h"

namespace qeva {

template <size_t Bands>
void MultibandCrossover<float, Bands, 4>::setBands(const FrequencyBands& bands, float sampleRate) {
    if (bands.size() < 2) return;
    for (size_t k = 0; k + 1 < Bands; ++k) {
        const size_t edge = std::min(k, bands.size() - 2);
        // In double precision: the lowest edges put the poles so close to 1 that each rounding of a
        // coefficient is heard as a change in level.
        const double x = std::clamp(double(bands[edge].upperEdge) / sampleRate, 0.0, 0.499);
        const double K = std::tan(std::numbers::pi * x);
        const double scale = 1.0 / (1.0 + std::numbers::sqrt2 * K + K * K);

        Section& section = sections_[k];
        section.a1 = float(2.0 * (K * K - 1.0) * scale);
        section.a2 = float((1.0 - std::numbers::sqrt2 * K + K * K) * scale);
        for (size_t band = 0; band < Bands; ++band) {
            const bool lowPass = band <= edge;
            section.b0[band] = float(lowPass ? K * K * scale : scale);
            section.b1[band] = (lowPass ? 2.0f : -2.0f) * section.b0[band];
        }
    }
}

template <size_t Bands>
void MultibandCrossover<float, Bands, 4>::split(const float* input, size_t frames, State& state,
                                                BandVector* output) const {
    using Group = typename BandVector::Group;
    const DenormalGuard guard;

    for (size_t frame = 0; frame < frames; ++frame) {
        BandVector signal(input[frame]);
        auto* history = state.signals;

        // Unrolled, so that the signal stays in registers. Each edge is filtered twice.
#pragma GCC unroll 22
        for (size_t pass = 0; pass < 2 * (Bands - 1); ++pass, ++history) {
            const Section& section = sections_[pass / 2];
            // Above the edges passed so far all bands are still one signal, so whole groups of them
            // can wait until an edge tells them apart.
            const size_t distinct = pass / 2 + 2;
#pragma GCC unroll 3
            for (size_t g = 0; 4 * g < distinct; ++g) {
                const Group x = signal.groups[g];
                const Group x1 = history[0].last.groups[g], x2 = history[0].beforeLast.groups[g];
                const Group y1 = history[1].last.groups[g], y2 = history[1].beforeLast.groups[g];
                const Group b0 = section.b0.groups[g], b1 = section.b1.groups[g];
                // The past is summed first: the next pass then waits for one product and one sum.
                signal.groups[g] =
                    b0 * x + ((b1 * x1 + b0 * x2) - (section.a1 * y1 + section.a2 * y2));
                history[0].beforeLast.groups[g] = x1;
                history[0].last.groups[g] = x;
            }
            if (pass % 2 == 1 && distinct % 4 == 0 && distinct < Bands)
                signal.groups[distinct / 4] = Group(signal.groups[distinct / 4 - 1].w());
        }
        history->beforeLast = history->last;
        history->last = signal;
        output[frame] = signal;
    }
}

template class MultibandCrossover<float, 4, 4>;
template class MultibandCrossover<float, 8, 4>;
template class MultibandCrossover<float, 12, 4>;

} // namespace qeva
