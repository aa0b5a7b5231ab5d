#pragma once

#include "math/SIMDScalar.h"
#include "math/Vector.h"

namespace qeva::math {

/// A regular icosahedron in the unit sphere, to divide the directions into twenty equal parts.
/// Every face is counter-clockwise seen from outside.
template <typename Point, typename Scalar, typename Triangle, typename Index>
struct Icosahedron {
    /// 1 and the golden ratio, scaled to a vector of length 1.
    static constexpr Scalar a = Scalar(0.5257311), b = Scalar(0.8506508);

    static constexpr Point VERTICES[12] = {
        {b, a, 0},  {-b, a, 0},  {b, -a, 0}, {-b, -a, 0}, {a, 0, b},  {a, 0, -b},
        {-a, 0, b}, {-a, 0, -b}, {0, b, a},  {0, -b, a},  {0, b, -a}, {0, -b, -a},
    };

    static constexpr Triangle TRIANGLES[20] = {
        {0, 8, 4},  {0, 5, 10}, {2, 4, 9},  {2, 11, 5}, {1, 6, 8},  {1, 10, 7}, {3, 9, 6},
        {3, 7, 11}, {0, 10, 8}, {1, 8, 10}, {2, 9, 11}, {11, 9, 3}, {4, 2, 0},  {5, 0, 2},
        {6, 1, 3},  {7, 3, 1},  {8, 6, 4},  {9, 4, 6},  {10, 5, 7}, {11, 7, 5},
    };
};

using UnitIcosahedron = Icosahedron<SIMDScalar<float, 4>, float, Vector<unsigned, 3>, unsigned>;

} // namespace qeva::math
