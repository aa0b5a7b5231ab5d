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
    };

    Basis basis;
    Vector4 translation;

    Vector4 transform(Vector4 point) const { return basis.transform(point) + translation; }
};

} // namespace qeva::math
