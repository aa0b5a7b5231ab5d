/*
 * Checks matrix products and QR factorisation against results worked out by hand or identities
 * such as q · r = a. Products run on floats and on elements that are themselves vectors of eight
 * bands; most QR cases use repeatable noise and compare through expectNear.
 */
#include "math/Matrix.h"

#include <cmath>

#include "math/QR.h"
#include "math/SIMDArray.h"
#include "math/TestMatrices.h"

using namespace qeva::math;

namespace {

TEST(Matrix, Product) {
    const auto a = matrix({{1, 2, 3}, {4, 5, 6}});
    expectNear(a * a.transpose(), matrix({{14, 32}, {32, 77}}), 0);
    // Inner sizes 3 and 2 do not match, which gives an empty matrix. An inner size of 0 does
    // match, and its empty sums are zeros.
    EXPECT_TRUE((a * a).isEmpty());
    expectNear(Matrix<float>(2, 0) * Matrix<float>(0, 3), matrix({{0, 0, 0}, {0, 0, 0}}), 0);
}

TEST(Matrix, OfBandVectors) {
    using Bands = SIMDArray<float, 8>;
    Matrix<Bands> a(matrix({{1, 2}, {3, 4}}));
    a(0, 1)[5] = 10;
    const Matrix<Bands> square = a * a;
    // Only band 5 of one element was changed: band 0 gives 1·1 + 2·3 = 7, band 5 gives 1·1 + 10·3
    // = 31.
    EXPECT_EQ(square(0, 0)[0], 7.0f);
    EXPECT_EQ(square(0, 0)[5], 31.0f);
    EXPECT_EQ(square(1, 0)[7], 15.0f);
}

TEST(QR, FactorsEveryShape) {
    Matrix<float> zeroColumn = noise(5, 3);
    std::fill_n(zeroColumn.column(1), 5, 0.0f);
    QR qr;
    for (const auto& a : {noise(1, 3), noise(4, 9), noise(7, 7), noise(30, 11), zeroColumn}) {
        Matrix<float> q, r;
        ASSERT_TRUE(qr.solve(a, q, r));
        expectNear(q * r, a, 1e-6f);
        expectNear(q.transpose() * q, identity(a.rows()), 1e-6f);
        for (size_t j = 0; j < r.cols(); ++j)
            for (size_t i = j + 1; i < r.rows(); ++i) EXPECT_EQ(r(i, j), 0.0f);
    }
    Matrix<float> q, r;
    EXPECT_FALSE(qr.solve({}, q, r));
}

TEST(QR, Inverse) {
    const auto a = matrix({{2, -1, 0, 3}, {1, 1, 4, 0}, {0, 5, 1, 1}, {-2, 0, 1, 1}});
    Matrix<float> inverse;
    ASSERT_TRUE(qrInverse(a, inverse));
    expectNear(a * inverse, identity(4), 1e-6f);

    EXPECT_FALSE(qrInverse(noise(2, 3), inverse));
    EXPECT_FALSE(qrInverse({}, inverse));
    // The refused calls must leave the earlier inverse as it was.
    expectNear(a * inverse, identity(4), 1e-6f);

    ASSERT_TRUE(qrInverse(matrix({{0}}), inverse));
    EXPECT_EQ(inverse(0, 0), INFINITY);
}

} // namespace
