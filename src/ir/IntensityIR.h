#pragma once

#include "dsp/FrequencyBands.h"
#include "platform/ArrayList.h"
#include "platform/PODArray.h"

namespace qeva {

/// An energy impulse response, or echogram: how much sound arrives from a source at a listener, and
/// from where, in each frequency band over time. It has an even grid of time bins, and single paths
/// between them. No energy is in both. Time counts from the pair's base delay.
struct IntensityIR {
    using Values = PODArray<float, 1, size_t, AlignedAllocator<16>>;

    /// The direct sound or an early reflection.
    struct Path {
        float delay = 0;            ///< seconds
        float doppler = 0;          ///< seconds of delay for each second that passes
        size_t intensityOffset = 0; ///< of its first band in `pathIntensity`
        size_t shOffset = 0;        ///< of its first value in `pathSH`
        size_t shOrder = 0;
    };

    /// Leaves no bands, bins or paths, and keeps the memory.
    void reset();
    /// Sizes the bins, whose values the caller then writes.
    void allocate(const FrequencyBands& bands, size_t shOrder, size_t binCount);
    /// Appends a path with a value for each band, and as many for each of its harmonics. Sets its
    /// offsets. `binsPerSecond` must be known by now.
    void addPath(Path path, const float* bandIntensity, const float* sh);

    /// How many bins a reader needs to miss nothing: paths may come after the last bin.
    size_t lengthWithPaths() const;
    /// Writes one band with the paths in their bins, and zeros beyond the end.
    void readBand(size_t band, float* bins, size_t length) const;

    FrequencyBands bands;
    Values intensity;   ///< bin by bin, with a value for each band
    Values shIntensity; ///< bin by bin and channel by channel (ACN), with a value for each band

    ArrayList<Path> paths;
    ArrayList<float> pathIntensity;
    ArrayList<float> pathSH; ///< laid out as a bin's, but divided by the band's intensity

    size_t binCount = 0;
    size_t maxPathBin = 0; ///< the last bin that a path falls in
    size_t shOrder = 0;    ///< of `shIntensity`
    float binsPerSecond = 0;
};

} // namespace qeva
