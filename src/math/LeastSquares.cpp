/*
 * Solves linear systems through a pivoted QR reduction that is kept between calls. factor must
 * come before the solve for many sides: it reduces the matrix, or its transpose when unknowns
 * outnumber equations, and sizes the work arrays. Right-hand sides then pass through b_ and x_ in
 * groups of sixteen, so two threads can't solve with one object at once.
 */
#include "math/LeastSquares.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace qeva::math {

bool LeastSquares::factor(const Matrix<float>& a, Remainder negligible) {
    if (a.isEmpty()) return false;
    rows_ = a.rows();
    cols_ = a.cols();
    if (cols_ <= rows_)
        factor_ = a;
    else
        factor_ = a.transpose();
    qraux_.resize(factor_.cols(), 1);
    norms_.resize(factor_.cols(), 1);
    pivots_.resize(factor_.cols(), 1);
    householderReduction(factor_.rows(), factor_.cols(), factor_.data(), qraux_.data(),
                         norms_.data(), pivots_.data());
    negligible_ = std::numeric_limits<float>::epsilon();
    // Must follow the reduction, which leaves R's first diagonal entry here. With 100 rows and an
    // entry of 50 the limit is about 6e-4.
    if (negligible == Remainder::Relative)
        negligible_ *= float(factor_.rows()) * std::abs(factor_(0, 0));
    b_.resize(rows_, 1);
    x_.resize(cols_, 1);
    return true;
}

void LeastSquares::solve(const float* b, size_t bStride, float* x, size_t xStride, size_t sides) {
    // Pivoting has reordered the unknowns, or the equations when there are fewer of them.
    const bool unknownsMoved = cols_ <= rows_;
    const size_t* pivots = pivots_.data();
    for (size_t first = 0; first < sides; first += SixteenSides::size()) {
        const size_t count = std::min(sides - first, SixteenSides::size());
        for (size_t i = 0; i < rows_; ++i) {
            const float* row = b + (unknownsMoved ? i : pivots[i]) * bStride + first;
            SixteenSides& target = b_(i, 0);
            // The last group may be short: with 20 sides it fills 4 lanes, and the rest must not
            // keep old values.
            target = 0.0f;
            std::copy_n(row, count, &target[0]);
        }
        rank_ = householderLeastSquares(rows_, cols_, factor_.data(), qraux_.data(), negligible_,
                                        b_.data(), x_.data());
        // With pivots 2, 0, 1 for the unknowns, the first row of x_ goes to unknown 2.
        for (size_t j = 0; j < cols_; ++j)
            std::copy_n(&x_(j, 0)[0], count, x + (unknownsMoved ? pivots[j] : j) * xStride + first);
    }
}

bool LeastSquares::solve(const Matrix<float>& a, const Matrix<float>& b, Matrix<float>& x) {
    if (b.rows() != a.rows() || b.cols() != 1 || !factor(a)) return false;
    x.resize(a.cols(), 1);
    solve(b.data(), 1, x.data(), 1, 1);
    return true;
}

} // namespace qeva::math
