#pragma once

#include "math/SIMDScalar.h"

namespace qeva::math {

/// Maps a point p to p.x × x + p.y × y + p.z × z + translation.
struct AffineTransform {
    /// The axes alone: an orientation, or an orientation with scale.
    struct Basis {
        Vector4 x{1.0f, 0.0f, 0.0f};
        Vector4 y{0.0f, 1.0f, 0.0f};
        Vector4 z{0.0f, 0.0f, 1.0f};

        Vector4 transform(Vector4 direction) const {
            return x * direction.x() + y * direction.y() + z * direction.z();
        }
        /// Without the scale.
        Basis normalized() const { return {normalize(x), normalize(y), normalize(z)}; }
    };

    Basis basis;
    Vector4 translation;

    Vector4 transform(Vector4 point) const { return basis.transform(point) + translation; }

    /// First `inner`, then this one.
    AffineTransform operator*(const AffineTransform& inner) const {
        return {{basis.transform(inner.basis.x), basis.transform(inner.basis.y),
                 basis.transform(inner.basis.z)},
                transform(inner.translation)};
    }

    /// Not finite when the axes lie in a plane.
    AffineTransform inverse() const {
        Vector4 x = cross(basis.y, basis.z), y = cross(basis.z, basis.x),
                z = cross(basis.x, basis.y), w;
        const Vector4 scale = 1.0f / dot3(basis.x, x);
        _MM_TRANSPOSE4_PS(x.lanes, y.lanes, z.lanes, w.lanes);
        const Basis inverted{x * scale, y * scale, z * scale};
        return {inverted, Vector4() - inverted.transform(translation)};
    }

    bool isFinite() const {
        return math::isFinite(basis.x * 0.0f + basis.y * 0.0f + basis.z * 0.0f + translation);
    }
};

} // namespace qeva::math
