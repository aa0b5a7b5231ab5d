/*
 * Turns triangles from whole corners into lanes of x, y and z, so that one pass tests four of them
 * against a box; a lane that was never set keeps its NaN corner, fails the comparisons and yields
 * a 0 bit.
 */
#include "geometry/CachedTriangle.h"

namespace qeva::math {

void CachedTriangle::set(size_t lane, const Vector<Vector4, 3>& corners, uint32_t triangleIndex) {
    const Vector4 e1 = corners[1] - corners[0], e2 = corners[2] - corners[0], n = cross(e1, e2);
    for (int axis = 0; axis < 3; ++axis) {
        corner[axis][lane] = corners[0][axis];
        edge1[axis][lane] = e1[axis];
        edge2[axis][lane] = e2[axis];
        normal[axis][lane] = n[axis];
    }
    index[lane] = triangleIndex;
}

// The separating-axis test: two convex shapes overlap unless their shadows on some axis don't. The
// axes are the box's sides, the triangle's normal, and the products of the edges of both.
unsigned CachedTriangle::overlap(const Range<Vector4>& box) const {
    const Vector4 centre = (box.min + box.max) * 0.5f;
    const Vector4 halfSize = (box.max - box.min) * 0.5f;
    const Vector4 half[3] = {halfSize.x(), halfSize.y(), halfSize.z()};
    Vector4 corners[3][3], edge3[3];
    for (int axis = 0; axis < 3; ++axis) {
        corners[0][axis] = corner[axis] - centre[axis];
        corners[1][axis] = corners[0][axis] + edge1[axis];
        corners[2][axis] = corners[0][axis] + edge2[axis];
        edge3[axis] = edge2[axis] - edge1[axis];
    }

    // All corners have the same product with the normal, so one stands for the triangle. Both sums
    // scale with the normal's length, so it needn't be 1.
    Vector4 plane = 0.0f, reach = 0.0f;
    for (int axis = 0; axis < 3; ++axis) {
        plane += normal[axis] * corners[0][axis];
        reach += half[axis] * abs(normal[axis]);
    }
    Vector4 overlaps = abs(plane) <= reach;

    const Vector4* const edges[] = {edge1, edge2, edge3};
    for (int axis = 0; axis < 3; ++axis) {
        const Vector4 a = corners[0][axis], b = corners[1][axis], c = corners[2][axis];
        // Strict, so that a triangle lying in the side at 2 of a box with half size 2 fails 2 < 2.
        overlaps = overlaps & (min(min(a, b), c) < half[axis]) & (max(max(a, b), c) > -half[axis]);

        const int j = (axis + 1) % 3, k = (axis + 2) % 3;
        for (const Vector4* edge : edges) {
            const auto shadow = [&](const Vector4* p) { return p[k] * edge[j] - p[j] * edge[k]; };
            const Vector4 p = shadow(corners[0]), q = shadow(corners[1]), r = shadow(corners[2]);
            const Vector4 radius = half[j] * abs(edge[k]) + half[k] * abs(edge[j]);
            // Not strict: an edge that runs along this axis has a product of zero with it, and 0
            // <= 0 has to pass or overlapping triangles would be lost.
            overlaps = overlaps & (min(min(p, q), r) <= radius) & (max(max(p, q), r) >= -radius);
        }
    }
    return unsigned(maskBits(overlaps));
}

} // namespace qeva::math
