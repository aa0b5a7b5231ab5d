#pragma once

#include <cstddef>

#include "math/SIMDArray.h"

namespace qeva::math {

// QR decomposition by Householder reflections, step for step as LINPACK's SQRDC and SQRSL do it.
// QR and LeastSquares are built on it; nothing else should need it.
//
// Matrices are arrays in column-major order. A reduced m × n matrix holds R on and above its
// diagonal. Below the diagonal of column l stands the vector v of the reflection I − v vᵀ / v₀,
// whose first entry v₀ is qraux[l]; 0 there means no reflection. A P = Q R, where Q is the product
// of the reflections in order.

/// Reduces a in place. With pivots, the column with the largest remaining norm is taken at each
/// step, and pivots[l] becomes the original index of column l; norms is n floats of scratch.
/// Without pivots both are null and the columns keep their order.
void householderReduction(size_t m, size_t n, float* a, float* qraux, float* norms, size_t* pivots);

/// Writes the m × m matrix Q of a reduced matrix.
void householderQ(size_t m, size_t n, const float* a, const float* qraux, float* q);

/// The same row of sixteen right-hand sides, or of their solutions.
using SixteenSides = SIMDArray<float, 16>;

/// Solves m equations in n unknowns for sixteen right-hand sides at once and returns the rank.
///
/// n ≤ m: a is the pivoted reduction of the system matrix. x leaves the least residual; its rows
/// are in pivoted order. n > m: a is the pivoted reduction of the transpose, and the rows of b are
/// in pivoted order. x is the shortest solution.
///
/// The rank ends at the first diagonal entry of R that is at most `negligible`.
///
/// b is m rows, overwritten; x is n rows.
size_t householderLeastSquares(size_t m, size_t n, const float* a, const float* qraux,
                               float negligible, SixteenSides* b, SixteenSides* x);

} // namespace qeva::math
