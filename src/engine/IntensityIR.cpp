/*
 * Flattens one band of a response into time bins, with single paths added on top.
 */
#include "engine/IntensityIR.h"

#include <algorithm>

namespace qeva {

void IntensityIR::readBand(size_t band, float* bins, size_t length) const {
    const size_t filled = std::min(binCount, length);
    for (size_t i = 0; i < filled; ++i) bins[i] = intensity[i * bands.size() + band];
    std::fill(bins + filled, bins + length, 0.0f);

    for (const Path& path : paths) {
        // At 100 bins per second, a delay of 0.257 seconds falls into bin 25.
        const float bin = path.delay * binsPerSecond;
        if (bin >= 0 && bin < float(length))
            bins[size_t(bin)] += pathIntensity[path.intensityOffset + band];
    }
}

} // namespace qeva
