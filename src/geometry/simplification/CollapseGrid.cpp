#include "geometry/simplification/CollapseGrid.h"

#include <algorithm>
#include <cmath>

namespace qeva::math {

CollapseGrid::CollapseGrid(const Range<Vector4>& box, size_t wantedCells) : origin_(box.min) {
    // In doubles: the volume of a large level overflows a float.
    double extents[3];
    for (size_t axis = 0; axis < 3; ++axis)
        extents[axis] = std::max(0.0, double(box.max[axis]) - box.min[axis]);

    // The edge of the largest cubes of which enough lie along the box, on its largest side or in
    // it. Ground gets a single layer: a border at one height would cut every hill.
    const auto [x, y, z] = extents;
    const double wanted = double(wantedCells);
    const double cellEdge =
        std::max({std::max({x, y, z}) / wanted, std::sqrt(std::max({x * y, y * z, z * x}) / wanted),
                  std::cbrt(x * y * z / wanted)});
    for (size_t axis = 0; axis < 3; ++axis) {
        const double count = extents[axis] > 0.0 ? std::ceil(extents[axis] / cellEdge) : 1.0;
        counts_[axis] = size_t(count);
        scale_[axis] = extents[axis] > 0.0 ? float(count / extents[axis]) : 0.0f;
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
