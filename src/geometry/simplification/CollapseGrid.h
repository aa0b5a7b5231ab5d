#pragma once

#include "geometry/Range.h"

namespace qeva::math {

/// Cuts a box into cells, roughly cubes, that threads can work on side by side.
class CollapseGrid {
public:
    /// Of at least as many cells as wanted, and of at most 8 times as many. A single point has one.
    CollapseGrid(const Range<Vector4>& box, size_t wantedCells);

    size_t getCellCount() const { return counts_[0] * counts_[1] * counts_[2]; }
    size_t getCell(Vector4 position) const;

private:
    Vector4 origin_;
    /// From distances to numbers of cells.
    Vector4 scale_;
    size_t counts_[3];
};

} // namespace qeva::math
