#include <gtest/gtest.h>

#include <cmath>
#include <set>
#include <utility>
#include <vector>

#include "math/Icosahedron.h"
#include "math/SHTDesign.h"

using namespace qeva::math;

namespace {

// A set integrates the polynomials of degree k exactly when the Legendre polynomial P_k of the
// cosine between two of its points, averaged over all pairs, is 0.
TEST(SHTDesign, IntegratesProductsOfHarmonicsOfItsOrder) {
    for (size_t order = 0; order <= shTDesignMaxOrder; ++order) {
        SCOPED_TRACE(order);
        const Vector<float, 3>* points = nullptr;
        size_t count = 0;
        shTDesignGetOrderFunctions[order](points, count);
        ASSERT_EQ(count, shTDesignCounts[order]);

        const size_t degree = 2 * order + 1;
        std::vector<double> sums(degree + 2);
        for (size_t i = 0; i < count; ++i) {
            for (size_t j = 0; j < count; ++j) {
                double cosine = 0;
                for (size_t axis = 0; axis < 3; ++axis)
                    cosine += double(points[i][axis]) * points[j][axis];
                if (i == j) {
                    ASSERT_NEAR(cosine, 1, 3e-7);
                }
                double previous = 1, current = cosine;
                for (size_t k = 1; k < sums.size(); ++k) {
                    sums[k] += current;
                    const double next =
                        ((2 * k + 1) * cosine * current - k * previous) / double(k + 1);
                    previous = std::exchange(current, next);
                }
            }
        }
        const double pairs = double(count * count);
        for (size_t k = 1; k <= degree; ++k) EXPECT_LT(std::abs(sums[k]) / pairs, 1e-6) << k;
    }
}

TEST(Icosahedron, IsClosedAndFacesOutwards) {
    std::set<std::pair<unsigned, unsigned>> edges;
    for (const auto& triangle : UnitIcosahedron::TRIANGLES) {
        Vector4 corners[3];
        for (size_t i = 0; i < 3; ++i) {
            corners[i] = UnitIcosahedron::VERTICES[triangle[i]];
            edges.insert({triangle[i], triangle[(i + 1) % 3]});
        }
        const Vector4 edge = corners[1] - corners[0];
        EXPECT_NEAR(std::sqrt(dot3(edge, edge)), 1.0514622f, 1e-6f);
        // Six times the volume between a face and the centre; negative for a face turned inwards.
        EXPECT_NEAR(dot3(cross(edge, corners[2] - corners[0]), corners[0]), 0.7608453f, 1e-6f);
    }
    // Each of the 30 edges once in either direction.
    EXPECT_EQ(edges.size(), 60u);
    for (const auto& [from, to] : edges) EXPECT_TRUE(edges.contains({to, from}));
}

} // namespace
