#include "geometry/MeshSampler.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

namespace qeva {

namespace {

/// In double, where the products of finite floats can't overflow.
double getArea(const math::Vector<math::Vector4, 3>& corners) {
    double u[3], v[3];
    for (size_t axis = 0; axis < 3; ++axis) {
        u[axis] = double(corners[1][axis]) - corners[0][axis];
        v[axis] = double(corners[2][axis]) - corners[0][axis];
    }
    const double x = u[1] * v[2] - u[2] * v[1];
    const double y = u[2] * v[0] - u[0] * v[2];
    const double z = u[0] * v[1] - u[1] * v[0];
    return std::sqrt(x * x + y * y + z * z) / 2;
}

} // namespace

// A sum in float would stop growing where small triangles follow large ones.
void MeshSampler::update(const math::SimpleTriangleMesh& mesh) {
    ArrayList<double, uint32_t> sums;
    sums.resize(mesh.getTriangleCount());
    double total = 0;
    for (uint32_t triangle = 0; triangle < mesh.getTriangleCount(); ++triangle)
        sums.addNew(total += getArea(mesh.getCorners(triangle)));

    cumulativeArea.clear();
    cumulativeArea.resize(sums.size());
    const double scale = total > 0 ? 1 / total : 0;
    for (const double sum : sums) cumulativeArea.addNew(float(sum * scale));
    totalArea = float(std::min<double>(total, FLT_MAX));
}

} // namespace qeva
