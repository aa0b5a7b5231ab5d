#include "math/Householder.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace qeva::math {

namespace {

// Sums run in row order with one accumulator each, so that a result doesn't depend on how many
// columns or right-hand sides are worked on together.

float norm(const float* x, size_t rows) {
    float sum = 0.0f;
    for (size_t i = 0; i < rows; ++i) sum += x[i] * x[i];
    return std::sqrt(sum);
}

/// Applies the reflection with vector (v0, v[1], v[2], …) to x, whose rows are floats or groups of
/// right-hand sides.
template <typename Row>
void reflect(float v0, const float* v, Row* x, size_t rows) {
    Row sum = x[0] * v0;
    for (size_t i = 1; i < rows; ++i) sum = sum + x[i] * v[i];
    const Row t = -sum / v0;
    x[0] = x[0] + t * v0;
    for (size_t i = 1; i < rows; ++i) x[i] = x[i] + t * v[i];
}

/// Applies a reflection to neighbouring columns of a matrix.
void reflectColumns(float v0, const float* v, size_t rows, float* columns, size_t stride,
                    size_t count) {
    // Four sums at a time: one alone would wait for each of its additions.
    for (; count >= 4; count -= 4, columns += 4 * stride) {
        float* const x[4] = {columns, columns + stride, columns + 2 * stride, columns + 3 * stride};
        float t[4];
        for (size_t c = 0; c < 4; ++c) t[c] = x[c][0] * v0;
        for (size_t i = 1; i < rows; ++i)
            for (size_t c = 0; c < 4; ++c) t[c] += x[c][i] * v[i];
        for (size_t c = 0; c < 4; ++c) {
            t[c] = -t[c] / v0;
            x[c][0] += t[c] * v0;
            for (size_t i = 1; i < rows; ++i) x[c][i] += t[c] * v[i];
        }
    }
    for (; count > 0; --count, columns += stride) reflect(v0, v, columns, rows);
}

} // namespace

void householderReduction(size_t m, size_t n, float* a, float* qraux, float* norms,
                          size_t* pivots) {
    const auto column = [&](size_t j) { return a + j * m; };

    // While a column waits for its turn, qraux is the norm of its rows from l down, updated from
    // step to step, and norms the value that was last computed in full.
    if (pivots) {
        std::iota(pivots, pivots + n, size_t(0));
        for (size_t j = 0; j < n; ++j) qraux[j] = norms[j] = norm(column(j), m);
    }

    for (size_t l = 0; l < std::min(m, n); ++l) {
        if (pivots) {
            float largest = 0.0f;
            size_t p = l;
            for (size_t j = l; j < n; ++j) {
                if (qraux[j] > largest) {
                    largest = qraux[j];
                    p = j;
                }
            }
            if (p != l) {
                std::swap_ranges(column(l), column(l) + m, column(p));
                std::swap(pivots[l], pivots[p]);
                qraux[p] = qraux[l];
                norms[p] = norms[l];
            }
        }

        qraux[l] = 0.0f;
        if (l + 1 == m) break;
        float* v = column(l) + l;
        const size_t rows = m - l;
        float length = norm(v, rows);
        if (length == 0.0f) continue;
        if (v[0] != 0.0f) length = std::copysign(length, v[0]);
        const float scale = 1.0f / length;
        for (size_t i = 0; i < rows; ++i) v[i] *= scale;
        v[0] += 1.0f;

        reflectColumns(v[0], v, rows, v + m, m, n - l - 1);
        qraux[l] = v[0];
        v[0] = -length;

        if (!pivots) continue;
        for (size_t j = l + 1; j < n; ++j) {
            if (qraux[j] == 0.0f) continue;
            const float r = std::abs(column(j)[l]) / qraux[j];
            const float rest = std::max(0.0f, 1.0f - r * r);
            const float sinceFull = qraux[j] / norms[j];
            // Too little may be left of the norm for its update to mean anything.
            if (sinceFull * sinceFull * (rest * 0.05f) + 1.0f != 1.0f)
                qraux[j] *= std::sqrt(rest);
            else
                qraux[j] = norms[j] = norm(column(j) + l + 1, rows - 1);
        }
    }
}

void householderQ(size_t m, size_t n, const float* a, const float* qraux, float* q) {
    std::fill_n(q, m * m, 0.0f);
    for (size_t i = 0; i < m; ++i) q[i * m + i] = 1.0f;
    for (size_t l = std::min(m, n); l-- > 0;) {
        if (qraux[l] == 0.0f) continue;
        // The columns before l are still 0 in all the rows that this reflection touches.
        reflectColumns(qraux[l], a + l * m + l, m - l, q + l * m + l, m, m - l);
    }
}

size_t householderLeastSquares(size_t m, size_t n, const float* a, const float* qraux,
                               float negligible, SixteenSides* b, SixteenSides* x) {
    const size_t stride = std::max(m, n);
    const auto r = [&](size_t i, size_t j) { return a[j * stride + i]; };
    const auto applyReflection = [&](size_t l, SixteenSides* rows) {
        if (qraux[l] != 0.0f) reflect(qraux[l], a + l * stride + l, rows + l, stride - l);
    };

    // Pivoting leaves the dependent columns for last. From the first diagonal entry that is as good
    // as 0, R holds nothing but rounding errors: dividing by them would drown the solution.
    size_t rank = 0;
    while (rank < std::min(m, n) && !(std::abs(r(rank, rank)) <= negligible)) ++rank;

    if (n <= m) {
        for (size_t l = 0; l < rank; ++l) applyReflection(l, b);
        std::copy_n(b, rank, x);
        std::fill(x + rank, x + n, 0.0f);
        for (size_t i = rank; i-- > 0;) {
            x[i] /= r(i, i);
            for (size_t j = 0; j < i; ++j) x[j] -= x[i] * r(j, i);
        }
    } else {
        for (size_t i = 0; i < rank; ++i) {
            x[i] = b[i];
            for (size_t j = 0; j < i; ++j) x[i] -= x[j] * r(j, i);
            x[i] /= r(i, i);
        }
        std::fill(x + rank, x + n, 0.0f);
        for (size_t l = rank; l-- > 0;) applyReflection(l, x);
    }
    return rank;
}

} // namespace qeva::math
