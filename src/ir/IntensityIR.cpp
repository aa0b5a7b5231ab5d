/*
 * Stores an echogram as flat arrays, with bins in one grid and paths in growing lists, and merges
 * the two only when a band is read. Bands and `binsPerSecond` must be set before paths are added,
 * as they decide how many values are copied and which bin a path falls in.
 */
#include "ir/IntensityIR.h"
#include "math/SphericalHarmonics.h"

#include <algorithm>
#include <cstdint>

namespace qeva {

namespace {

/// Grows by a quarter more than is asked: a response's length wavers from update to update.
void setSize(IntensityIR::Values& values, size_t size) {
    // The first resize makes room and the second sets the true size: asking for 100 reserves 125,
    // so that later sizes up to 125 fit.
    if (values.capacity() < size) values.resize(size + size / 4);
    values.resize(size);
}

/// Returns where the values begin.
size_t append(ArrayList<float>& list, const float* values, size_t count) {
    for (size_t i = 0; i < count; ++i) list.addNew(values[i]);
    return list.size() - count;
}

} // namespace

void IntensityIR::reset() {
    bands.clear();
    paths.clear();
    pathIntensity.clear();
    pathSH.clear();
    binCount = maxPathBin = shOrder = 0;
    binsPerSecond = 0;
}

void IntensityIR::allocate(const FrequencyBands& newBands, size_t newSHOrder, size_t newBinCount) {
    bands = newBands;
    shOrder = newSHOrder;
    binCount = newBinCount;
    setSize(intensity, binCount * bands.size());
    setSize(shIntensity, binCount * math::shChannelCount(shOrder) * bands.size());
}

void IntensityIR::addPath(Path path, const float* bandIntensity, const float* sh) {
    // Offsets stay valid when the lists grow and move their values, which pointers would not.
    path.intensityOffset = append(pathIntensity, bandIntensity, bands.size());
    path.shOffset = append(pathSH, sh, math::shChannelCount(path.shOrder) * bands.size());
    paths.addNew(path);

    const float bin = path.delay * binsPerSecond;
    // Tested as a float first, because converting a negative, huge or NaN value to an integer is
    // not defined. Such a path is still listed, but doesn't lengthen the response.
    if (bin >= 0 && bin < float(UINT32_MAX)) maxPathBin = std::max(maxPathBin, size_t(bin));
}

size_t IntensityIR::lengthWithPaths() const {
    // An index becomes a count: a last path in bin 7 needs 8 bins.
    return paths.isEmpty() ? binCount : std::max(binCount, maxPathBin + 1);
}

void IntensityIR::readBand(size_t band, float* bins, size_t length) const {
    const size_t filled = std::min(binCount, length);
    for (size_t i = 0; i < filled; ++i) bins[i] = intensity[i * bands.size() + band];
    std::fill(bins + filled, bins + length, 0.0f);

    for (const Path& path : paths) {
        const float bin = path.delay * binsPerSecond;
        // Rounds down, so at 100 bins a second a delay of 0.258 s lands in bin 25. Paths beyond
        // `length` are left out.
        if (bin >= 0 && bin < float(length))
            bins[size_t(bin)] += pathIntensity[path.intensityOffset + band];
    }
}

} // namespace qeva
