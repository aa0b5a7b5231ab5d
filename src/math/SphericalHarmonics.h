#pragma once

#include "math/SIMDArray.h"
#include "math/SphericalHarmonicsVisitor.h"

/// Real spherical harmonics Y of a direction: to encode where a sound comes from, to add a path to
/// an ambisonic sound field, or to look up a directivity.
///
/// A direction is a unit vector (x, y, z) with z as the polar axis. The harmonics are orthonormal
/// over the sphere and carry the Condon–Shortley phase: order 1 is 0.4886 × (−y, z, −x). Harmonic m
/// of order l has channel l(l + 1) + m, and the orders 0 to L have (L + 1)² channels.

namespace qeva::math {

/// Of the orders 0 to `order`.
constexpr size_t shChannelCount(size_t order) { return (order + 1) * (order + 1); }

/// For an order known at compile time. `V` is what a channel holds: a number, or a band vector with
/// one number for each frequency band.
template <typename T, typename V, size_t L>
struct SHOrder {
    /// out[k] = Y_k, in every band
    static void evaluate(T x, T y, T z, V* out) {
        visitSphericalHarmonics<L>(x, y, z, [=](size_t k, T harmonic) { out[k] = V(harmonic); });
    }

    /// out[k] += Y_k × value
    static void accumulate(T x, T y, T z, const V& value, V* out) {
        visitSphericalHarmonics<L>(
            x, y, z, [=](size_t k, T harmonic) { out[k] = out[k] + V(harmonic) * value; });
    }

    /// The sum of Y_k × coefficients[k]
    static V dot(T x, T y, T z, const V* coefficients) {
        V sum;
        visitSphericalHarmonics<L>(x, y, z, [&](size_t k, T harmonic) {
            const V term = V(harmonic) * coefficients[k];
            sum = k == 0 ? term : sum + term;
        });
        return sum;
    }
};

} // namespace qeva::math

/// For an order known only at run time, without an upper limit.
namespace SH {

/// out[k] = Y_k for the channels of orders 0 to `order`; nothing when it is negative.
void cartesian(int order, float x, float y, float z, float* out);

/// The sum of Y_k × coefficients[k] over the channels of orders 0 to `order`, for 4, 8 or 12 bands.
template <size_t Bands>
qeva::math::SIMDArray<float, Bands> dot(size_t order, float x, float y, float z,
                                        const qeva::math::SIMDArray<float, Bands>* coefficients);

/// out[k] = Y_k for the channels of orders `first` to `last` alone.
void evaluateOrderRange(int first, int last, float x, float y, float z, float* out);

/// Harmonic m of order l at polar angle theta from +z and azimuth phi from +x towards +y; 0 when
/// there is none.
float Y(int l, int m, float theta, float phi);

} // namespace SH
