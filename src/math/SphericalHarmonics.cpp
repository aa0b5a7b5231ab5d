/*
 * Evaluates real spherical harmonics for an order chosen at run time. Low orders go through tables
 * of functions compiled for one order each. Higher ones come from a recurrence in double precision
 * that runs once for each m and serves the cosine and sine channels together. Sums over band
 * vectors take orders 0 to 9 from a table and add the rest from harmonics in a work array.
 */
#include "math/SphericalHarmonics.h"

#include <algorithm>

#include "math/WorkArray.h"

using namespace qeva::math;

namespace {

using EvaluateFunction = void (*)(float x, float y, float z, float* out);

constexpr std::array shEvaluateFunctions = []<size_t... L>(std::index_sequence<L...>) {
    return std::array<EvaluateFunction, sizeof...(L)>{SHOrder<float, float, L>::evaluate...};
}
(std::make_index_sequence<maxClosedFormOrder + 1>());

template <size_t Bands>
using DotFunction = SIMDArray<float, Bands> (*)(float x, float y, float z,
                                                const SIMDArray<float, Bands>* coefficients);

template <size_t Bands>
constexpr std::array shDotFunctions = []<size_t... L>(std::index_sequence<L...>) {
    return std::array<DotFunction<Bands>, sizeof...(L)>{
        SHOrder<float, SIMDArray<float, Bands>, L>::dot...};
}
(std::make_index_sequence<10>());

/// Calls visit(l, factor) for l = m to `last`, where factor is the harmonic (l, ±m) without its
/// cosine or sine of m × azimuth. Factorials would overflow; these factors stay near 1.
template <typename Visitor>
void visitLegendreFactors(int m, int last, double theta, Visitor visit) {
    const double cosTheta = std::cos(theta), sinTheta = std::abs(std::sin(theta));
    double factor = legendreStart<double>;
    // Climbs the diagonal from (0, 0) to (m, m); from there on m stays and l rises.
    for (int i = 1; i <= m; ++i) factor *= legendreDiagonal<double>(i) * sinTheta;
    // With previous at 0 the first quotient is 0, so previousStep just has to be something other
    // than 0.
    double previous = 0, previousStep = 1;
    // Visits before it tests, so visit would run once even for last < m; both callers rule that
    // out.
    for (int l = m;; ++l) {
        visit(l, factor);
        if (l >= last) return;
        const double step = legendreStep<double>(l + 1, m);
        const double next = step * (cosTheta * factor - previous / previousStep);
        previous = factor;
        previousStep = step;
        factor = next;
    }
}

} // namespace

namespace SH {

void cartesian(int order, float x, float y, float z, float* out) {
    if (order < 0) return;
    const int closed = std::min(order, int(maxClosedFormOrder));
    shEvaluateFunctions[closed](x, y, z, out);
    // The closed forms have filled the channels below (closed + 1)², and the recurrence fills
    // those from there on.
    if (order > closed) evaluateOrderRange(closed + 1, order, x, y, z, out);
}

void evaluateOrderRange(int first, int last, float x, float y, float z, float* out) {
    // Not the arccosine of z, which a fast normalisation can leave just outside ±1.
    const double theta = std::atan2(std::hypot(double(x), double(y)), double(z));
    const double azimuth = std::atan2(double(y), double(x));
    for (int m = 0; m <= last; ++m) {
        const double cosine = std::cos(m * azimuth), sine = std::sin(m * azimuth);
        // Starts at l = m even for a high first, since each factor needs the two before it.
        visitLegendreFactors(m, last, theta, [&](int l, double factor) {
            if (l < first) return;
            // In this order, since for m = 0 both are one channel.
            out[l * (l + 1) - m] = float(factor * sine);
            out[l * (l + 1) + m] = float(factor * cosine);
        });
    }
}

float Y(int l, int m, float theta, float phi) {
    const int column = std::abs(m);
    if (column > l) return 0;
    double harmonic = 0;
    // The visitor overwrites harmonic at each order, so the factor of order l, the last one
    // visited, remains.
    visitLegendreFactors(column, l, theta, [&](int, double factor) { harmonic = factor; });
    const double angle = column * double(phi);
    return float(harmonic * (m < 0 ? std::sin(angle) : std::cos(angle)));
}

template <size_t Bands>
SIMDArray<float, Bands> dot(size_t order, float x, float y, float z,
                            const SIMDArray<float, Bands>* coefficients) {
    constexpr auto& functions = shDotFunctions<Bands>;
    if (order < functions.size()) return functions[order](x, y, z, coefficients);

    SIMDArray<float, Bands> sum = functions.back()(x, y, z, coefficients);
    // For order 10, functions.back() has summed channels 0 to 99: first is 100, count is 121 and
    // the loop adds channels 100 to 120.
    const size_t first = functions.size() * functions.size(), count = (order + 1) * (order + 1);
    withWorkArray<float>(count, [&](float* harmonics) {
        cartesian(int(order), x, y, z, harmonics);
        for (size_t k = first; k < count; ++k) sum += coefficients[k] * harmonics[k];
    });
    return sum;
}

// The definition stands in this source file, so callers can link only to these band counts.
template SIMDArray<float, 4> dot(size_t, float, float, float, const SIMDArray<float, 4>*);
template SIMDArray<float, 8> dot(size_t, float, float, float, const SIMDArray<float, 8>*);
template SIMDArray<float, 12> dot(size_t, float, float, float, const SIMDArray<float, 12>*);

} // namespace SH
