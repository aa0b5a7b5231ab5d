#include "math/SHTDesign.h"

#include <algorithm>

namespace qeva::math {

namespace {

constexpr Vector<float, 3> allPoints[] = {
#include "math/SHTDesign.inc"
};

/// The points of one order. Order 0 uses those of order 1.
template <size_t L>
constexpr auto pointsOfOrder() {
    size_t first = 0;
    for (size_t order = 1; order < L; ++order) first += shTDesignCounts[order];
    std::array<Vector<float, 3>, shTDesignCounts[L]> points{};
    std::copy_n(allPoints + first, points.size(), points.begin());
    return points;
}

} // namespace

// Constant initialisation: the points are in place before any other code of the module runs.
template <typename T, size_t L>
constinit const std::array<Vector<T, 3>, shTDesignCounts[L]> SHOrderTDesign<T, L>::POINTS =
    pointsOfOrder<L>();

template struct SHOrderTDesign<float, 0>;
template struct SHOrderTDesign<float, 1>;
template struct SHOrderTDesign<float, 2>;
template struct SHOrderTDesign<float, 3>;
template struct SHOrderTDesign<float, 4>;
template struct SHOrderTDesign<float, 5>;
template struct SHOrderTDesign<float, 6>;
template struct SHOrderTDesign<float, 7>;
template struct SHOrderTDesign<float, 8>;
template struct SHOrderTDesign<float, 9>;
template struct SHOrderTDesign<float, 10>;

} // namespace qeva::math
