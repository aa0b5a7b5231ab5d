#pragma once

#include <cmath>

#include "math/SIMDScalar.h"

namespace qeva::math {

/// The sum of a place's squared distances from a number of planes: the quadric error metric.
///
/// Far from the origin its terms are millions of times larger than their sum, hence the doubles.
class ErrorQuadric {
public:
    /// Of a normal with length 1; the plane's points p have normal · p + offset = 0.
    void addPlane(Vector4 normal, double offset) {
        const double x = normal.x(), y = normal.y(), z = normal.z();
        *this += {x * x, x * y,      x * z,      y * y,      y * z,
                  z * z, x * offset, y * offset, z * offset, offset * offset};
    }

    ErrorQuadric& operator+=(const ErrorQuadric& other) {
        xx += other.xx, xy += other.xy, xz += other.xz;
        yy += other.yy, yz += other.yz, zz += other.zz;
        x += other.x, y += other.y, z += other.z;
        constant += other.constant;
        return *this;
    }

    float getCost(Vector4 place) const {
        const double px = place.x(), py = place.y(), pz = place.z();
        return float(std::abs(px * (xx * px + 2.0 * (xy * py + xz * pz + x)) +
                              py * (yy * py + 2.0 * (yz * pz + y)) + pz * (zz * pz + 2.0 * z) +
                              constant));
    }

    /// 0 when all planes have a direction in common, 1 for three at right angles.
    double getDeterminant() const {
        return xx * (yy * zz - yz * yz) - xy * (xy * zz - yz * xz) + xz * (xy * yz - yy * xz);
    }

    /// Where the cost is least, if the determinant isn't 0.
    Vector4 getMinimum() const {
        const double scale = -1.0 / getDeterminant();
        const double a = yy * zz - yz * yz, b = xz * yz - xy * zz, c = xy * yz - xz * yy;
        const double d = xx * zz - xz * xz, e = xy * xz - xx * yz, f = xx * yy - xy * xy;
        return {float(scale * (a * x + b * y + c * z)), float(scale * (b * x + d * y + e * z)),
                float(scale * (c * x + e * y + f * z))};
    }

    double xx = 0.0, xy = 0.0, xz = 0.0, yy = 0.0, yz = 0.0, zz = 0.0;
    double x = 0.0, y = 0.0, z = 0.0;
    double constant = 0.0;
};

} // namespace qeva::math
