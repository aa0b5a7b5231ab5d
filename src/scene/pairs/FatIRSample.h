#pragma once

#include <cstdint>
#include <type_traits>

#include "math/SphericalHarmonics.h"

namespace qeva {

/// Less traced energy than this counts as silence, and isn't divided by.
constexpr float silentEnergy = 1e-15f;

/// Band by band; 0 in those below `silentEnergy`.
template <size_t B>
math::SIMDArray<float, B> reciprocalOrZero(const math::SIMDArray<float, B>& bands) {
    return math::SIMDArray<float, B>::combine(
        [](math::Vector4 x) { return (1.0f / x) & (x >= silentEnergy); }, bands);
}

/// The spherical harmonics of one direction, followed by zeros up to a whole group of four.
template <size_t L>
struct DirectionHarmonics {
    static constexpr size_t channelCount = math::shChannelCount(L);

    [[gnu::always_inline]] explicit DirectionHarmonics(math::Vector4 direction) {
        math::SHOrder<float, float, L>::evaluate(direction.x(), direction.y(), direction.z(),
                                                 values);
    }

    float values[(channelCount + 3) / 4 * 4] = {};
};

/// The size of a `FatIRSample`, in floats. Its first floats are the band energies.
constexpr uint32_t fatIRSampleFloats(size_t bands, size_t order, bool perBand) {
    const size_t channels = math::shChannelCount(order);
    return uint32_t(bands + (perBand ? bands * channels : (channels + 3) / 4 * 4));
}

/// An element of an energy impulse response: the traced energy of one time bin or one reflection,
/// and the directions that it arrives from.
///
/// The harmonics are sums of energy × Y(direction) in the scene's frame: divided by their energy
/// they give the mean over the directions. With `PerBand` each band has its own; without, one set
/// stands for the energy of all bands together.
template <size_t B, size_t L, bool PerBand>
struct FatIRSample {
    static constexpr size_t channelCount = math::shChannelCount(L);
    using Bands = math::SIMDArray<float, B>;
    using Directivity = math::SIMDArray<std::conditional_t<PerBand, Bands, float>, channelCount>;

    /// Sample number `index` of a record's floats.
    static FatIRSample& at(float* samples, size_t index) {
        static_assert(sizeof(FatIRSample) == sizeof(float) * fatIRSampleFloats(B, L, PerBand) &&
                      alignof(FatIRSample) == 16);
        return reinterpret_cast<FatIRSample*>(samples)[index];
    }
    static const FatIRSample& at(const float* samples, size_t index) {
        return at(const_cast<float*>(samples), index);
    }

    [[gnu::always_inline]] void add(Bands arriving, const DirectionHarmonics<L>& direction) {
        energy += arriving;
        const float* y = direction.values;
        if constexpr (PerBand) {
#pragma GCC unroll 4
            for (size_t k = 0; k < channelCount; ++k) harmonics[k] += arriving * y[k];
        } else {
            const math::Vector4 total = sum(arriving);
#pragma GCC unroll 9
            for (size_t g = 0; g < Directivity::groupCount; ++g, y += 4)
                harmonics.groups[g] += total * math::Vector4(y[0], y[1], y[2], y[3]);
        }
    }

    Bands energy;
    Directivity harmonics;
};

/// What the samples of a pair's reverberation are like. It is fixed for the pair's life.
struct FatIRFormat {
    uint32_t bandCount = 4; ///< 4, 8 or 12
    uint32_t shOrder = 1;   ///< 0 to 5
    float sampleRate = 44100.0f;
};

} // namespace qeva
