#pragma once

#include <numbers>

#include "ir/ChannelSpectrum.h"
#include "scene/pairs/FatIRSample.h"

namespace qeva {

/// One partition of an impulse response before it is filtered: for each sample a pressure in each
/// band, and the spherical harmonics of the direction that it comes from.
template <size_t B, size_t L>
struct PartitionPressure {
    static constexpr size_t length = tuning::partitionLength;
    static constexpr size_t harmonicCount = math::shChannelCount(L);
    using Bin = FatIRSample<B, L, false>;
    using Reflection = FatIRSample<B, L, true>;

    /// Turns the first `count` bins into noise of their energy, and leaves silence after them.
    /// Null stands for silent bins. Returns whether any has energy.
    ///
    /// Bin i takes `noise[i]` for its pressure, and where it needs a random direction the i-th
    /// vector of harmonics that the noise can be read as. The noise begins at a 16-byte boundary
    /// and has a whole partition of these vectors.
    bool prepare(const Bin* bins, const float* noise, size_t count) {
        if (!bins) {
            std::fill_n(bandPressure, length, BandValues<B>());
            for (auto& weights : shWeights) std::fill_n(weights, length, 0.0f);
            return false;
        }
        Vector4 largestEnergy;
        for (size_t i = 0; i < count; i += 4) {
            for (size_t j = i; j < i + 4; ++j) bandPressure[j] = sqrt(bins[j].energy) * noise[j];
            const auto folded = [&](size_t j) {
                return ChannelSpectrum::fold<B>(bins[i + j].energy);
            };
            const Vector4 energy = sumsOfLanes(folded(0), folded(1), folded(2), folded(3));
            largestEnergy = max(largestEnergy, energy);
            prepareFourDirections(i, bins + i, energy,
                                  reinterpret_cast<const Harmonics*>(noise) + i);
        }
        for (size_t i = count; i < length; ++i) {
            bandPressure[i] = 0.0f;
            for (auto& weights : shWeights) weights[i] = 0.0f;
        }
        return maskBits(largestEnergy > 0.0f);
    }

    /// Adds a pulse to a sample, whose direction becomes the mean of both, weighted by energy.
    /// False when it is too faint for that.
    bool addEarlyReflection(size_t sample, const Reflection& reflection) {
        const float energy = sum(reflection.energy);
        if (!(energy > silentEnergy)) return false;
        BandValues<B>& pressure = bandPressure[sample];
        const float energyBefore = sum(pressure * pressure);
        pressure += sqrt(reflection.energy);
        for (size_t k = 0; k < harmonicCount; ++k) {
            float& weight = shWeights[k][sample];
            weight =
                (weight * energyBefore + sum(reflection.harmonics[k])) / (energy + energyBefore);
        }
        return true;
    }

    BandValues<B> bandPressure[length];
    /// A cache line more than needed, or all rows would compete for the same few places.
    alignas(16) float shWeights[harmonicCount][length + 16];

private:
    using Vector4 = math::Vector4;
    using Harmonics = typename Bin::Directivity;

    /// The harmonics of four samples, with a sample in each lane.
    struct FourDirections {
        [[gnu::always_inline]] FourDirections(const Harmonics& a, const Harmonics& b,
                                              const Harmonics& c, const Harmonics& d) {
#pragma GCC unroll 9
            for (size_t g = 0; g < Harmonics::groupCount; ++g) {
                Vector4* v = harmonics + 4 * g;
                v[0] = a.groups[g], v[1] = b.groups[g], v[2] = c.groups[g], v[3] = d.groups[g];
                _MM_TRANSPOSE4_PS(v[0].lanes, v[1].lanes, v[2].lanes, v[3].lanes);
            }
        }
        Vector4& operator[](size_t k) { return harmonics[k]; }

        Vector4 harmonics[4 * Harmonics::groupCount];
    };

    void prepareFourDirections(size_t first, const Bin* bins, Vector4 energy,
                               const Harmonics* random) {
        FourDirections mean(bins[0].harmonics, bins[1].harmonics, bins[2].harmonics,
                            bins[3].harmonics);
        const Vector4 isHeard = energy >= silentEnergy;
        const Vector4 scale = 1.0f / select(isHeard, energy, 1.0f);
#pragma GCC unroll 4
        for (size_t k = 0; k < harmonicCount; ++k) mean[k] *= scale;
        if constexpr (L > 0) scatterDiffuseSound(mean, isHeard, random);
#pragma GCC unroll 4
        for (size_t k = 0; k < harmonicCount; ++k) mean[k].store(shWeights[k] + first);
    }

    /// Sound from all around has a mean without a direction, and would be heard inside the head.
    /// Such samples come from random directions instead, the more so the more diffuse they are.
    [[gnu::always_inline]] static void scatterDiffuseSound(FourDirections& mean, Vector4 isHeard,
                                                           const Harmonics* random) {
        const Vector4 omnidirectional = mean[0] * mean[0];
        Vector4 directional;
#pragma GCC unroll 4
        for (size_t k = 1; k < harmonicCount; ++k) directional += mean[k] * mean[k];
        // 1 for a single direction.
        const Vector4 directivity = directional / (omnidirectional * float(harmonicCount - 1));
        const Vector4 isDiffuse = isHeard & (directivity < 0.5f);
        if (!maskBits(isDiffuse)) return;

        FourDirections scattered(random[0], random[1], random[2], random[3]);
        Vector4 squaredLength;
#pragma GCC unroll 4
        for (size_t k = 1; k < harmonicCount; ++k) {
            scattered[k] += mean[k];
            squaredLength += scattered[k] * scattered[k];
        }
        // Shortened to the length that one direction has, and never lengthened.
        constexpr float ofOneDirection = float(harmonicCount / (4 * std::numbers::pi));
        const Vector4 shortening =
            min(sqrt((ofOneDirection - omnidirectional) / squaredLength), 1.0f);

        const Vector4 meanShare = select(isDiffuse, directivity, 1.0f);
        const Vector4 scatteredShare = (1.0f - meanShare) * shortening;
#pragma GCC unroll 4
        for (size_t k = 1; k < harmonicCount; ++k)
            mean[k] = mean[k] * meanShare + scattered[k] * scatteredShare;
    }
};

} // namespace qeva
