#pragma once

#include <algorithm>
#include <bit>

#include "platform/PODArray.h"
#include "scene/pairs/FatIRSample.h"

namespace qeva {

/// What the direct sound's rays have in common.
struct DirectPathSummary {
    enum PathFlags : uint32_t {
        unobstructed = 0x1, ///< some ray met no surface
        transmitted = 0x2,  ///< some ray passed through one
    };

    /// Of the shortest ray, even if it was blocked.
    float minDistance = 0.0f; ///< metres
    float minDelay = 0.0f;    ///< seconds
    /// Seconds by which the delay grows in a second.
    float dopplerRatio = 0.0f;
    /// To be added to `minDelay` and `dopplerRatio`. The tracer leaves both at 0.
    float delayOffset = 0.0f;
    float dopplerOffset = 0.0f;
    uint32_t pathFlags = 0;

    /// From the listener to the source, in the scene's frame; valid when all sound comes from
    /// there.
    math::Vector4 direction;
    bool directionValid = false;
};

/// The impulse response of the direct sound: what goes straight from sources to a listener and is
/// left after occlusion, in a few bins by its distance.
///
/// While rays are added the bins hold sums, as all samples do. The tracer then divides each bin's
/// harmonics by its energy. Most records get a single ray, so a bin costs nothing until one reaches
/// it.
struct DirectIR : DirectPathSummary {
    static constexpr uint32_t maxBinCount = 32;

    DirectIR() = default;
    DirectIR(const DirectIR& other) { *this = other; }
    /// Allocates only when the record has never been as large.
    DirectIR& operator=(const DirectIR& other);

    /// Gives the record 1 to `maxBinCount` silent bins, and leaves the summary as it is.
    void prepare(uint32_t bands, uint32_t order, uint32_t bins, float binWidthMetres);

    /// The last bin takes all that is farther.
    template <size_t B, size_t L>
    void add(float distanceMetres, math::SIMDArray<float, B> energy,
             const DirectionHarmonics<L>& direction) {
        const auto index = uint32_t(std::min(float(binCount - 1), distanceMetres * binsPerMetre_));
        FatIRSample<B, L, true>::at(reachBin(index), 0).add(energy, direction);
    }

    /// Adds the sums of a record that was prepared alike, and takes over its single direction.
    void merge(const DirectIR& other);

    /// Turns the sums of harmonics into means, when all rays have been added. A band that is all
    /// but silent in a bin has no direction there.
    template <size_t B, size_t L>
    void normalize() {
        forEachReachedBin([&](uint32_t i) {
            auto& sample = FatIRSample<B, L, true>::at(bin(i), 0);
            const auto scale = reciprocalOrZero(sample.energy);
#pragma GCC unroll 4
            for (auto& harmonic : sample.harmonics.elements) harmonic *= scale;
        });
    }

    /// All the direct sound of a finished record: the band energies summed over the bins, and the
    /// energy-weighted mean of their harmonics, which is 0 in a band without energy. B is the
    /// record's band count; channels beyond its order are 0.
    template <size_t B, size_t L>
    FatIRSample<B, L, true> total() const {
        FatIRSample<B, L, true> sample;
        total(B, L, &sample.energy[0], &sample.harmonics[0][0]);
        return sample;
    }
    /// The same into `bands` energies and (order + 1)² rows of `bands` harmonics.
    void total(size_t bands, size_t order, float* energies, float* harmonics) const;

    /// The floats of a bin's sample, which has harmonics for each band. From now on it counts as
    /// reached; if it didn't before, it is silent.
    float* reachBin(uint32_t index) {
        if (!(reachedBins >> index & 1)) std::fill_n(bin(index), sampleFloats, 0.0f);
        reachedBins |= 1u << index;
        return bin(index);
    }

    /// Calls `visit(index)` for each bin that has been reached, the nearest first.
    template <typename Visit>
    void forEachReachedBin(Visit visit) const {
        for (uint32_t left = reachedBins; left; left &= left - 1)
            visit(uint32_t(std::countr_zero(left)));
    }
    /// Has a meaning only for a bin that has been reached.
    float* bin(uint32_t index) { return bins_.data() + index * sampleFloats; }
    const float* bin(uint32_t index) const { return bins_.data() + index * sampleFloats; }

    /// No direct sound: no bins, and a summary of zeros. The memory is kept.
    void reset();

    /// 0 when no direct sound arrives.
    uint32_t binCount = 0;
    /// One bit for each bin, bin 0 lowest. The others are silent, whatever their floats hold.
    uint32_t reachedBins = 0;
    uint32_t bandCount = 0;
    uint32_t shOrder = 0;
    uint32_t sampleFloats = 0;
    float binWidth = 0.0f; ///< metres

private:
    float binsPerMetre_ = 0.0f;
    PODArray<float, 1, uint32_t, AlignedAllocator<16>> bins_;
};

} // namespace qeva
