#pragma once

#include <array>
#include <cmath>
#include <cstddef>
#include <numbers>
#include <type_traits>

namespace qeva::math {

/// The highest order that has a closed form; SH::evaluateOrderRange continues from there.
inline constexpr size_t maxClosedFormOrder = 19;

/// Of a number that is at least 1. Only GCC evaluates `std::sqrt` at compile time.
template <typename T>
constexpr T constexprSqrt(T x) {
    if (!std::is_constant_evaluated()) return std::sqrt(x);
    // Newton's method comes down to the root from above.
    T root = x;
    for (T next = (x + 1) / 2; next < root; next = (root + x / root) / 2) root = next;
    return root;
}

/// Without its cosine or sine of m × azimuth, the harmonic (l, ±m) is a normalised Legendre factor
/// F(l, m), of which these two constants make the next:
///     F(m, m) = legendreDiagonal(m) × sin θ × F(m − 1, m − 1)
///     F(l, m) = legendreStep(l, m) × (cos θ × F(l − 1, m) − F(l − 2, m) ÷ legendreStep(l − 1, m))
template <typename T>
constexpr T legendreDiagonal(size_t m) {
    // From m = 0 to 1 a factor √2 joins in: the energy of one complex harmonic goes to two real
    // ones.
    return -constexprSqrt(T(2 * m + 1) / T(m == 1 ? 1 : 2 * m));
}
template <typename T>
constexpr T legendreStep(size_t l, size_t m) {
    return constexprSqrt(T(4 * l * l - 1) / T(l * l - m * m));
}
/// F(0, 0)
template <typename T>
inline constexpr T legendreStart = std::numbers::inv_sqrtpi_v<T> / 2;

/// The constants of the polynomial F(l, m) ÷ sinᵐθ in z = cos θ. Near the diagonal they are its
/// coefficients, from l = m + 4 on those of its recurrence.
template <typename T>
struct LegendrePolynomial {
    T a, b;
};

template <typename T>
constexpr auto makeLegendrePolynomials() {
    constexpr size_t count = maxClosedFormOrder + 1;
    std::array<std::array<LegendrePolynomial<T>, count>, count> polynomials{};
    long double diagonal = legendreStart<long double>;
    for (size_t m = 0; m < count; ++m) {
        if (m > 0) diagonal *= legendreDiagonal<long double>(m);
        // All in long double, so that each constant is rounded once.
        const long double linear = legendreStep<long double>(m + 1, m) * diagonal;
        long double quadratic = 0, constant = 0;
        for (size_t l = m; l < count; ++l) {
            const long double step = l > m ? legendreStep<long double>(l, m) : 0;
            const long double back = l > m + 1 ? -step / legendreStep<long double>(l - 1, m) : 0;
            long double a = step, b = back;
            if (l == m) {
                a = diagonal;
            } else if (l == m + 1) {
                a = linear;
            } else if (l == m + 2) {
                a = quadratic = step * linear;
                b = constant = back * diagonal;
            } else if (l == m + 3) {
                a = step * quadratic;
                b = step * constant + back * linear;
            }
            polynomials[l][m] = {T(a), T(b)};
        }
    }
    return polynomials;
}

template <typename T>
inline constexpr auto legendrePolynomials = makeLegendrePolynomials<T>();

// Unrolled code that a sanitizer instruments takes minutes to compile.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr int unrolledHarmonics = 1;
#else
inline constexpr int unrolledHarmonics = maxClosedFormOrder + 1;
#endif

/// Calls visit(channel, value) for every harmonic of orders 0 to L in the direction (x, y, z).
///
/// The order of the calls and the grouping of every product are part of the result: sums over the
/// harmonics come out the same to the last bit wherever they are formed. The loops unroll into
/// straight-line code, so a consumer sees each channel as a constant.
template <size_t L, typename T, typename Visitor>
[[gnu::always_inline]] inline void visitSphericalHarmonics(T x, T y, T z, Visitor visit) {
    static_assert(L <= maxClosedFormOrder);
    const T zz = z * z;
    T cosine = 1, sine = 0; // sinᵐθ × cos and sin of m × azimuth
#pragma GCC unroll unrolledHarmonics
    for (size_t m = 0; m <= L; ++m) {
        if (m == 1) {
            cosine = x;
            sine = y;
        } else if (m > 1) {
            const T next = x * cosine - y * sine;
            sine = x * sine + y * cosine;
            cosine = next;
        }
        T factor = 0, previous = 0;
#pragma GCC unroll unrolledHarmonics
        for (size_t l = m; l <= L; ++l) {
            const auto [a, b] = legendrePolynomials<T>[l][m];
            const size_t d = l - m;
            const T next = d == 0   ? a
                           : d == 1 ? a * z
                           : d == 2 ? a * zz + b
                           : d == 3 ? (a * zz + b) * z
                                    : (a * z) * factor + b * previous;
            previous = factor;
            factor = next;

            const size_t middle = l * (l + 1);
            if (m == 0) {
                visit(middle, factor);
            } else {
                visit(middle + m, factor * cosine);
                visit(middle - m, factor * sine);
            }
        }
    }
}

} // namespace qeva::math
