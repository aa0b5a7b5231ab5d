#include "tracing/SurfaceKey.h"

namespace qeva {

namespace {

using math::Vector4;

/// Rounded down, and wrapped like the key's other arithmetic. What no int holds is one more value.
uint32_t cell(float x) {
    const int truncated = _mm_cvtt_ss2si(_mm_set_ss(x));
    return uint32_t(truncated) - (x < float(truncated));
}

/// Normals go through a transform's cofactors. Through the axes themselves they would tilt where
/// the object is stretched, and the plane's offset would then change along the wall.
Vector4 transformNormal(const math::AffineTransform::Basis& basis, Vector4 normal) {
    const math::AffineTransform::Basis cofactors{cross(basis.y, basis.z), cross(basis.z, basis.x),
                                                 cross(basis.x, basis.y)};
    const Vector4 turned = normalize(cofactors.transform(normal));
    return dot3(basis.x, cofactors.x) < 0.0f ? -turned : turned;
}

} // namespace

uint32_t surfaceKey(uint32_t objectIndex, const math::AffineTransform& worldToObject,
                    Vector4 position, Vector4 normal, float unitScale) {
    const math::AffineTransform::Basis& axes = worldToObject.basis;
    const Vector4 localNormal = transformNormal(axes, normal);
    const float localPerSceneUnit = (length(axes.x) + length(axes.y) + length(axes.z)) / 3.0f;
    const float offsetMetres =
        -unitScale * dot3(localNormal, worldToObject.transform(position)) / localPerSceneUnit;

    // Walls tend to stand at round distances from their object's origin. A border between cells
    // must not, or rounding would deal one wall's hits to both sides of it.
    const uint32_t plane = cell(2.0f * offsetMetres + 0.37f);
    const Vector4 tilt = (localNormal + 1.0f) * 4.0f + 0.5f;
    return (objectIndex ^ 0xa0c0f28fu) *
           (cell(tilt.x()) * 0x8da6b343u + cell(tilt.y()) * 0xcb1ab31fu +
            cell(tilt.z()) * 0x6626ddfdu + plane * 0xf2950a5fu);
}

} // namespace qeva
