/*
 * Lays out bands whose centres lie a constant frequency ratio apart.
 */
#include "dsp/FrequencyBands.h"

#include <algorithm>
#include <cmath>

namespace qeva {

FrequencyBands::FrequencyBands(size_t count, float low, float high) {
    const float logLow = std::log(low);
    const float logWidth = (std::log(high) - logLow) / float(count);

    bands_.resize(count);
    for (size_t k = 0; k < count; ++k) {
        const float centre = std::exp(logLow + (float(k) + 0.5f) * logWidth);
        const float nextCentre = std::exp(logLow + (float(k) + 1.5f) * logWidth);
        const bool top = k + 1 == count;
        // Midway between two centres on a logarithmic scale lies their geometric mean: 100 and 400
        // Hz would meet at 200 Hz.
        bands_.addNew(centre, top ? std::max(20000.0f, centre) : std::sqrt(centre * nextCentre));
    }
}

} // namespace qeva
