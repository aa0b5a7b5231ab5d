#pragma once

#include "dsp/FrequencyBands.h"
#include "platform/ArrayList.h"
#include "platform/PODArray.h"

namespace qeva {

/// How much sound arrives from a source at a listener, in each frequency band over time: an even
/// grid of time bins, and single paths between them.
struct IntensityIR {
    using Values = PODArray<float, 1, size_t, AlignedAllocator<16>>;

    struct Path {
        float delay;            ///< seconds
        size_t intensityOffset; ///< of its first band in `pathIntensity`
    };

    /// Writes one band with the paths in their bins, and zeros beyond the end.
    void readBand(size_t band, float* bins, size_t length) const;

    FrequencyBands bands;
    Values intensity; ///< bin by bin, with a value for each band
    ArrayList<Path> paths;
    Values pathIntensity;

    size_t binCount = 0;
    float binsPerSecond = 0;
};

} // namespace qeva
