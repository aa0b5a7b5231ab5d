/*
 * Copies, merges and totals energy in distance bins, touching only those whose bit in
 * `reachedBins` is set, because the floats of the others may be stale. `merge` belongs to the time
 * when harmonics are still sums. `total` weighs them by energy and so needs them divided already.
 */
#include "scene/pairs/DirectIR.h"

namespace qeva {

DirectIR& DirectIR::operator=(const DirectIR& other) {
    if (this == &other) return *this;
    DirectPathSummary::operator=(other);
    binCount = reachedBins = 0;
    if (other.binCount == 0) return *this;

    // Clears `reachedBins`, so the other's mask is taken over after it, and before the copy, which
    // walks this record's mask.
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

void DirectIR::merge(const DirectIR& other) {
    using math::Vector4;
    other.forEachReachedBin([&](uint32_t i) {
        // Silences a bin that is new to this record, so that no old floats enter the sum.
        float* sums = reachBin(i);
        const float* added = other.bin(i);
        for (size_t at = 0, end = sampleFloats; at < end; at += 4)
            (Vector4::load(sums + at) + Vector4::load(added + at)).store(sums + at);
    });
    direction = other.direction;
    directionValid = other.directionValid;
}

void DirectIR::total(size_t bands, size_t order, float* energies, float* harmonics) const {
    using math::Vector4;
    std::fill_n(harmonics, math::shChannelCount(order) * bands, 0.0f);
    const size_t channels = math::shChannelCount(std::min<size_t>(order, shOrder));

    for (size_t band = 0; band < bands; band += 4) {
        Vector4 energy;
        forEachReachedBin([&](uint32_t i) { energy += Vector4::load(bin(i) + band); });
        energy.storeUnaligned(energies + band);

        // Each bin counts by its part of the band's energy: bins with 3 and 1 weigh 0.75 and 0.25.
        forEachReachedBin([&](uint32_t i) {
            // A quotient, because the reciprocal of what comes through thick walls may be infinite.
            const Vector4 share = (Vector4::load(bin(i) + band) / energy) & (energy > 0.0f);
            // Behind the energies lies a row of `bands` floats for each channel: with 8 bands, the
            // second group of four is at 4, 12, 20 and so on.
            const float* ofBin = bin(i) + bands;
            for (size_t at = band; at < channels * bands; at += bands)
                (Vector4::loadUnaligned(harmonics + at) + share * Vector4::load(ofBin + at))
                    .storeUnaligned(harmonics + at);
        });
    }
}

void DirectIR::reset() {
    DirectPathSummary::operator=({});
    binCount = reachedBins = 0;
}

} // namespace qeva
