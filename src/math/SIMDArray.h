#pragma once

#include <utility>

#include "math/SIMDScalar.h"

namespace qeva::math {

template <typename T, size_t N, size_t Lanes = 4>
class SIMDArray;

/// N floats in groups of four: one for each frequency band, or for each spherical-harmonic channel.
/// Arithmetic acts on whole groups, the spare lanes after the last element included.
template <size_t N>
class SIMDArray<float, N, 4> {
public:
    using Group = SIMDScalar<float, 4>;
    static constexpr size_t groupCount = (N + 3) / 4;

    /// All elements 0.
    SIMDArray() = default;
    SIMDArray(float all) {
        for (Group& group : groups) group = all;
    }

    static constexpr size_t size() { return N; }
    float& operator[](size_t i) { return groups[i / 4][i % 4]; }
    float operator[](size_t i) const { return groups[i / 4][i % 4]; }

    SIMDArray& operator+=(const SIMDArray& b) { return *this = *this + b; }
    SIMDArray& operator-=(const SIMDArray& b) { return *this = *this - b; }
    SIMDArray& operator*=(const SIMDArray& b) { return *this = *this * b; }
    SIMDArray& operator/=(const SIMDArray& b) { return *this = *this / b; }

    friend SIMDArray operator+(const SIMDArray& a, const SIMDArray& b) {
        return combine([](Group x, Group y) { return x + y; }, a, b);
    }
    friend SIMDArray operator-(const SIMDArray& a, const SIMDArray& b) {
        return combine([](Group x, Group y) { return x - y; }, a, b);
    }
    friend SIMDArray operator*(const SIMDArray& a, const SIMDArray& b) {
        return combine([](Group x, Group y) { return x * y; }, a, b);
    }
    friend SIMDArray operator/(const SIMDArray& a, const SIMDArray& b) {
        return combine([](Group x, Group y) { return x / y; }, a, b);
    }
    friend SIMDArray operator-(const SIMDArray& a) {
        return combine([](Group x) { return -x; }, a);
    }

    /// As for SIMDScalar: b where either is NaN.
    friend SIMDArray min(const SIMDArray& a, const SIMDArray& b) {
        return combine([](Group x, Group y) { return min(x, y); }, a, b);
    }
    friend SIMDArray max(const SIMDArray& a, const SIMDArray& b) {
        return combine([](Group x, Group y) { return max(x, y); }, a, b);
    }
    friend SIMDArray abs(const SIMDArray& a) {
        return combine([](Group x) { return abs(x); }, a);
    }
    friend SIMDArray sqrt(const SIMDArray& a) {
        return combine([](Group x) { return sqrt(x); }, a);
    }
    friend SIMDArray reciprocal(const SIMDArray& a) {
        return combine([](Group x) { return reciprocal(x); }, a);
    }
    friend SIMDArray reciprocalSqrt(const SIMDArray& a) {
        return combine([](Group x) { return reciprocalSqrt(x); }, a);
    }

    /// Of all elements and spare lanes: first the groups, then neighbouring lanes.
    friend float sum(const SIMDArray& a) {
        Group total = a.groups[0];
        for (size_t g = 1; g < groupCount; ++g) total += a.groups[g];
        total += _mm_shuffle_ps(total.lanes, total.lanes, _MM_SHUFFLE(2, 3, 0, 1));
        return (total + _mm_movehl_ps(total.lanes, total.lanes)).x();
    }

    /// Applies an operation on groups to each group of its arguments.
    template <typename Operation, typename... Arrays>
    static SIMDArray combine(Operation operation, const Arrays&... arrays) {
        // Unrolled here, so that small arrays live in registers whatever the optimiser does.
        return [&]<size_t... G>(std::index_sequence<G...>) {
            SIMDArray result;
            const auto one = [&](size_t g) { return operation(arrays.groups[g]...); };
            ((result.groups[G] = one(G)), ...);
            return result;
        }
        (std::make_index_sequence<groupCount>());
    }

    Group groups[groupCount];
};

/// N band vectors back to back, one for each spherical-harmonic channel.
template <size_t Bands, size_t N>
class SIMDArray<SIMDArray<float, Bands, 4>, N, 4> {
public:
    using Element = SIMDArray<float, Bands, 4>;

    static constexpr size_t size() { return N; }
    Element& operator[](size_t i) { return elements[i]; }
    const Element& operator[](size_t i) const { return elements[i]; }

    Element elements[N];
};

} // namespace qeva::math
