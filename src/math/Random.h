#pragma once

#include <bit>
#include <cstdint>

#include "platform/Time.h"

namespace qeva::math {

/// The xoroshiro128+ generator, with the constants of its first publication: 55, 14 and 36.
struct Xoroshiro128Plus {
    uint64_t s0, s1;

    uint64_t next() {
        const uint64_t out = s0 + s1;
        const uint64_t t = s0 ^ s1;
        s0 = std::rotl(s0, 55) ^ t ^ (t << 14);
        s1 = std::rotl(t, 36);
        return out;
    }
};

template <typename T, typename Generator>
class Random;

/// Evenly distributed floats. One thread at a time; each worker owns its own.
template <>
class Random<float, Xoroshiro128Plus> {
public:
    /// Seeded from the clock, in nanoseconds so that workers made together draw different numbers.
    Random() : Random(uint64_t(Time::getCurrent().nanoseconds)) {}
    explicit Random(uint64_t seed) {
        state.s0 = scramble(seed);
        state.s1 = scramble(state.s0);
    }

    /// A multiple of 2⁻²³ in [0, 1).
    float next() {
        const uint32_t mantissa = uint32_t(state.next()) & 0x7FFFFF;
        return std::bit_cast<float>(0x3F800000 | mantissa) - 1.0f;
    }

    /// Set both words for a run that can be repeated. Two zeros would yield nothing but zeros.
    Xoroshiro128Plus state;

private:
    static uint64_t scramble(uint64_t x) { return x * 1664525 + 1013904223; }
};

using RandomFloats = Random<float, Xoroshiro128Plus>;

} // namespace qeva::math
