#include "math/LeastSquares.h"

#include <cmath>

#include "math/TestMatrices.h"

using namespace qeva::math;

namespace {

// A solution has the least residual when the residual is orthogonal to every column.
TEST(LeastSquares, LeavesTheLeastResidual) {
    struct Case {
        const char* name;
        Matrix<float> a, b;
        size_t rank;
        double residual;
    };
    const Case cases[] = {
        // The mean of the right-hand sides.
        {"one unknown", matrix({{1}, {1}, {1}}), matrix({{1}, {2}, {6}}), 1, std::sqrt(14)},
        {"square", matrix({{0, 2}, {3, 1}}), matrix({{4}, {5}}), 2, 0},
        {"twice the same column", matrix({{1, 0, 0}, {0, 1, 1}, {0, 0, 0}, {0, 0, 0}}),
         matrix({{1}, {2}, {3}, {4}}), 2, 5},
        // Every row of the first two columns but the last is met by x = (1, 1).
        {"a column that is the sum of two others",
         matrix({{0.5, 0, 0.5}, {0.25, 0.25, 0.5}, {0, 0.125, 0.125}, {0, 0, 0}}),
         matrix({{0.5}, {0.5}, {0.125}, {2}}), 2, 2},
        {"a column of zeros", matrix({{0, 1}, {0, 0}}), matrix({{3}, {4}}), 1, 4},
        {"nothing but zeros", matrix({{0, 0}, {0, 0}}), matrix({{3}, {4}}), 0, 5},
    };
    LeastSquares solver;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Matrix<float> x;
        ASSERT_TRUE(solver.solve(c.a, c.b, x));
        EXPECT_EQ(solver.rank(), c.rank);
        Matrix<float> residual = c.a * x;
        double sum = 0;
        for (size_t i = 0; i < residual.rows(); ++i) {
            residual(i, 0) -= c.b(i, 0);
            sum += residual(i, 0) * residual(i, 0);
        }
        EXPECT_NEAR(std::sqrt(sum), c.residual, 2e-6);
        const Matrix<float> alongColumns = c.a.transpose() * residual;
        for (size_t j = 0; j < x.rows(); ++j) EXPECT_NEAR(alongColumns(j, 0), 0, 2e-6);
    }
}

TEST(LeastSquares, FewerEquationsGiveTheShortestSolution) {
    LeastSquares solver;
    Matrix<float> x;
    // (1, −1, 1) solves the homogeneous system; the shortest solution is orthogonal to it.
    ASSERT_TRUE(solver.solve(matrix({{1, 1, 0}, {0, 3, 3}}), matrix({{1}, {6}}), x));
    expectNear(x, matrix({{0}, {1}, {1}}), 1e-6f);
    // The second equation says the same as the first.
    ASSERT_TRUE(solver.solve(matrix({{2, 0, 0}, {1, 0, 0}}), matrix({{6}, {3}}), x));
    EXPECT_EQ(solver.rank(), 1u);
    expectNear(x, matrix({{3}, {0}, {0}}), 1e-6f);
}

TEST(LeastSquares, TellsDependenceFromRoundingAtAnyScale) {
    // The last column is the sum of two others, but for rounding errors of about 1e-7 times the
    // scale. Were it taken for independent, they would be blown up into a large solution.
    for (const float scale : {1e-8f, 1.0f, 1e3f}) {
        Matrix<float> a = noise(300, 4);
        for (size_t i = 0; i < a.size(); ++i) a.data()[i] *= scale;
        for (size_t i = 0; i < a.rows(); ++i) a(i, 3) = a(i, 0) + a(i, 1);
        LeastSquares solver;
        ASSERT_TRUE(solver.factor(a, LeastSquares::Remainder::Relative));
        const Matrix<float> b = noise(300, 1);
        Matrix<float> x(4, 1);
        solver.solve(b.data(), 1, x.data(), 1, 1);
        EXPECT_EQ(solver.rank(), 3u) << scale;
        for (size_t j = 0; j < 4; ++j) EXPECT_LT(std::abs(x(j, 0)) * scale, 1) << scale;
    }
}

TEST(LeastSquares, ManySidesAtOnceAreTheSameBits) {
    constexpr size_t sides = 37, bStride = 40, xStride = 39;
    for (const auto& a : {noise(20, 9), noise(9, 20)}) {
        const Matrix<float> b = noise(bStride, a.rows());
        Matrix<float> x(xStride, a.cols());
        std::fill_n(x.data(), x.size(), 99.0f);
        LeastSquares together, alone;
        ASSERT_TRUE(together.factor(a));
        together.solve(b.data(), bStride, x.data(), xStride, sides);
        for (size_t side = 0; side < sides; ++side) {
            Matrix<float> bOfSide(a.rows(), 1), xOfSide;
            for (size_t i = 0; i < a.rows(); ++i) bOfSide(i, 0) = b(side, i);
            ASSERT_TRUE(alone.solve(a, bOfSide, xOfSide));
            for (size_t j = 0; j < a.cols(); ++j) ASSERT_EQ(x(side, j), xOfSide(j, 0));
        }
        for (size_t j = 0; j < a.cols(); ++j) EXPECT_EQ(x(sides, j), 99.0f);
    }
}

TEST(LeastSquares, RefusesOtherShapes) {
    LeastSquares solver;
    Matrix<float> x = matrix({{7}});
    EXPECT_FALSE(solver.solve(noise(3, 2), noise(3, 2), x));
    EXPECT_FALSE(solver.solve(noise(3, 2), noise(2, 1), x));
    EXPECT_FALSE(solver.solve({}, {}, x));
    expectNear(x, matrix({{7}}), 0);
}

} // namespace
