#pragma once

#include "math/Householder.h"
#include "math/Matrix.h"

namespace qeva::math {

/// Solves a × x = b: with the least residual when there are more equations than unknowns, with the
/// shortest x when there are fewer. Keep one to solve many systems: it keeps its memory.
///
/// Unknowns whose columns depend on others are 0, and equations that depend on others are left out.
class LeastSquares {
public:
    /// How little must remain of a column or an equation, once the others are taken out of it, for
    /// it to count as dependent on them.
    enum class Remainder {
        Absolute, ///< 1.2e-7: rounding errors in a matrix of large values can hide dependence.
        Relative, ///< The rounding errors to expect in a matrix of such size and values.
    };

    /// Factors a, once for all right-hand sides that come with it. False when a is empty, and then
    /// nothing changes.
    bool factor(const Matrix<float>& a, Remainder negligible = Remainder::Absolute);

    /// Solves for many right-hand sides side by side: equation i of side k is b[i × bStride + k],
    /// and unknown j of its solution x[j × xStride + k]. Each solution is the same as if it had
    /// been solved for alone.
    void solve(const float* b, size_t bStride, float* x, size_t xStride, size_t sides);

    /// Factors a and solves for the single column b. False when a is empty or b has another shape,
    /// and then nothing changes.
    bool solve(const Matrix<float>& a, const Matrix<float>& b, Matrix<float>& x);

    /// The number of independent columns or equations that the last solution found.
    size_t rank() const { return rank_; }

private:
    size_t rows_ = 0;
    size_t cols_ = 0;
    float negligible_ = 0.0f;
    Matrix<float> factor_;
    Matrix<float> qraux_;
    Matrix<float> norms_;
    Matrix<size_t> pivots_;
    Matrix<SixteenSides> b_;
    Matrix<SixteenSides> x_;
    size_t rank_ = 0;
};

} // namespace qeva::math
