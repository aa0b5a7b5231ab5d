#include "geometry/simplification/CollapseGrid.h"

#include <algorithm>
#include <cmath>

namespace qeva::math {

CollapseGrid::CollapseGrid(const Range<Vector4>& box, size_t wantedCells) : origin_(box.min) {
    // In doubles: the volume of a large level overflows a float.
    double extents[3], counts[3];
    for (size_t axis = 0; axis < 3; ++axis)
        extents[axis] = std::max(0.0, double(box.max[axis]) - box.min[axis]);
    const double cellEdge = std::cbrt(extents[0] * extents[1] * extents[2]);
    for (size_t axis = 0; axis < 3; ++axis)
        counts[axis] = std::max(1.0, std::ceil(extents[axis] / (cellEdge > 0.0 ? cellEdge : 1.0)));

    const auto getTotal = [&] { return counts[0] * counts[1] * counts[2]; };
    const double wanted = double(wantedCells);
    if (getTotal() < wanted) {
        const double growth = std::cbrt(wanted / getTotal());
        for (double& count : counts) count = std::ceil(count * growth);
    }
    // A flat box has no volume to tell the size of its cells from, and would get far too many.
    const double most = std::max(8.0 * wanted, 64.0);
    while (getTotal() > most) {
        const auto divided = std::count_if(counts, counts + 3, [](double n) { return n > 1.0; });
        const double factor = std::pow(most / getTotal(), 1.0 / double(divided));
        for (double& count : counts) count = std::max(1.0, std::floor(count * factor));
    }

    for (size_t axis = 0; axis < 3; ++axis) {
        counts_[axis] = size_t(counts[axis]);
        scale_[axis] = extents[axis] > 0.0 ? float(counts[axis] / extents[axis]) : 0.0f;
    }
}

size_t CollapseGrid::getCell(Vector4 position) const {
    const Vector4 cells = (position - origin_) * scale_;
    const auto along = [&](size_t axis) {
        return size_t(std::min(float(counts_[axis] - 1), cells[axis]));
    };
    return (along(0) * counts_[1] + along(1)) * counts_[2] + along(2);
}

} // namespace qeva::math
