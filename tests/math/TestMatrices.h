/*
 * Builds and compares the small float matrices that the tests use: written out, filled with
 * repeatable noise, or the identity.
 */
#pragma once

#include <gtest/gtest.h>

#include <initializer_list>

#include "math/Matrix.h"
#include "math/Random.h"

namespace qeva::math {

/// Written row by row.
inline Matrix<float> matrix(std::initializer_list<std::initializer_list<float>> rows) {
    // The first row sets the width, so there must be at least one row, and none may be longer than
    // the first.
    Matrix<float> result(rows.size(), rows.begin()->size());
    size_t i = 0;
    for (const auto& row : rows) {
        size_t j = 0;
        for (float value : row) result(i, j++) = value;
        ++i;
    }
    return result;
}

/// Values from −1 to 1, the same ones for the same shape.
inline Matrix<float> noise(size_t rows, size_t cols) {
    Matrix<float> result(rows, cols);
    // The shape is the seed. Shapes such as 1 × 120 and 2 × 20 share one, and thus the same
    // sequence.
    Random<float, Xoroshiro128Plus> random(rows * 100 + cols);
    for (size_t i = 0; i < result.size(); ++i) result.data()[i] = 2.0f * random.next() - 1.0f;
    return result;
}

inline void expectNear(const Matrix<float>& a, const Matrix<float>& b, float tolerance) {
    // Unequal shapes end the comparison before an element out of range is read, but the calling
    // test goes on. A tolerance of 0 demands equal values.
    ASSERT_EQ(a.rows(), b.rows());
    ASSERT_EQ(a.cols(), b.cols());
    for (size_t j = 0; j < a.cols(); ++j)
        for (size_t i = 0; i < a.rows(); ++i)
            EXPECT_NEAR(a(i, j), b(i, j), tolerance) << i << ", " << j;
}

inline Matrix<float> identity(size_t n) {
    Matrix<float> result(n, n);
    for (size_t j = 0; j < n; ++j)
        for (size_t i = 0; i < n; ++i) result(i, j) = i == j ? 1.0f : 0.0f;
    return result;
}

} // namespace qeva::math
