#pragma once

#include "math/Matrix.h"

namespace qeva::math {

/// Factors matrices into an orthogonal and an upper triangular one. Keep one to factor many: it
/// keeps its scratch memory.
class QR {
public:
    /// a = q × r. False when a is empty, and then nothing changes. r may be a itself.
    bool solve(const Matrix<float>& a, Matrix<float>& q, Matrix<float>& r);

private:
    Matrix<float> qraux_;
};

/// False when a is empty or not square, and then result keeps its value. There is no test for
/// singular matrices: their inverse holds infinities or NaN.
bool qrInverse(const Matrix<float>& a, Matrix<float>& result);

} // namespace qeva::math
