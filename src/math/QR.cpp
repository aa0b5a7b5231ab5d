#include "math/QR.h"

#include "math/Householder.h"

namespace qeva::math {

bool QR::solve(const Matrix<float>& a, Matrix<float>& q, Matrix<float>& r) {
    if (a.isEmpty()) return false;
    r = a;
    const size_t m = r.rows(), n = r.cols();
    q.resize(m, m);
    qraux_.resize(n, 1);
    householderReduction(m, n, r.data(), qraux_.data(), nullptr, nullptr);
    householderQ(m, n, r.data(), qraux_.data(), q.data());
    for (size_t j = 0; j < n; ++j)
        for (size_t i = j + 1; i < m; ++i) r(i, j) = 0.0f;
    return true;
}

bool qrInverse(const Matrix<float>& a, Matrix<float>& result) {
    if (a.rows() != a.cols()) return false;
    Matrix<float> q, r;
    if (!QR().solve(a, q, r)) return false;

    // r becomes its own inverse from the last column on: the entries that a column needs from those
    // before it are still those of r.
    for (size_t c = r.cols(); c-- > 0;) {
        r(c, c) = 1.0f / r(c, c);
        for (size_t i = c; i-- > 0;) {
            float sum = r(i, c) * r(c, c);
            for (size_t k = c - 1; k > i; --k) sum += r(i, k) * r(k, c);
            r(i, c) = -sum / r(i, i);
        }
    }
    result = r * q.transpose();
    return true;
}

} // namespace qeva::math
