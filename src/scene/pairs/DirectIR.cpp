#include "scene/pairs/DirectIR.h"

namespace qeva {

DirectIR& DirectIR::operator=(const DirectIR& other) {
    if (this == &other) return *this;
    DirectPathSummary::operator=(other);
    binCount = reachedBins = 0;
    if (other.binCount == 0) return *this;

    prepare(other.bandCount, other.shOrder, other.binCount, other.binWidth);
    reachedBins = other.reachedBins;
    forEachReachedBin([&](uint32_t i) { std::copy_n(other.bin(i), sampleFloats, bin(i)); });
    return *this;
}

void DirectIR::prepare(uint32_t bands, uint32_t order, uint32_t bins, float binWidthMetres) {
    binCount = bins;
    reachedBins = 0;
    bandCount = bands;
    shOrder = order;
    sampleFloats = fatIRSampleFloats(bands, order, true);
    binWidth = binWidthMetres;
    binsPerMetre_ = 1.0f / binWidthMetres;
    bins_.resize(bins * sampleFloats);
}

void DirectIR::reset() {
    DirectPathSummary::operator=({});
    binCount = reachedBins = 0;
}

} // namespace qeva
