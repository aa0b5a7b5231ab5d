#pragma once

#include <array>
#include <cstddef>

#include "math/Vector.h"

namespace qeva::math {

inline constexpr size_t shTDesignMaxOrder = 10;
inline constexpr size_t shTDesignCounts[shTDesignMaxOrder + 1] = {6,  6,   12,  24,  48, 70,
                                                                  94, 120, 156, 204, 240};

/// Unit directions spread over the sphere so well that their mean integrates every product of two
/// spherical harmonics of order up to L exactly (a spherical design of degree 2L + 1): with N
/// points and orthonormal harmonics, 4π / N × Σ Ya(point) × Yb(point) is 1 for a = b and else 0.
template <typename T, size_t L>
struct SHOrderTDesign {
    static const std::array<Vector<T, 3>, shTDesignCounts[L]> POINTS;
};

extern template struct SHOrderTDesign<float, 0>;
extern template struct SHOrderTDesign<float, 1>;
extern template struct SHOrderTDesign<float, 2>;
extern template struct SHOrderTDesign<float, 3>;
extern template struct SHOrderTDesign<float, 4>;
extern template struct SHOrderTDesign<float, 5>;
extern template struct SHOrderTDesign<float, 6>;
extern template struct SHOrderTDesign<float, 7>;
extern template struct SHOrderTDesign<float, 8>;
extern template struct SHOrderTDesign<float, 9>;
extern template struct SHOrderTDesign<float, 10>;

/// The direction sets for an order that is known only at run time.
struct SHTDesign {
    template <typename T, size_t L>
    static void getOrder(const Vector<T, 3>*& points, size_t& count) {
        points = SHOrderTDesign<T, L>::POINTS.data();
        count = SHOrderTDesign<T, L>::POINTS.size();
    }
};

/// One for each order from 0 to shTDesignMaxOrder.
inline constexpr void (*shTDesignGetOrderFunctions[])(const Vector<float, 3>*&, size_t&) = {
    SHTDesign::getOrder<float, 0>, SHTDesign::getOrder<float, 1>, SHTDesign::getOrder<float, 2>,
    SHTDesign::getOrder<float, 3>, SHTDesign::getOrder<float, 4>, SHTDesign::getOrder<float, 5>,
    SHTDesign::getOrder<float, 6>, SHTDesign::getOrder<float, 7>, SHTDesign::getOrder<float, 8>,
    SHTDesign::getOrder<float, 9>, SHTDesign::getOrder<float, 10>};

} // namespace qeva::math
