#pragma once

#include <cstddef>
#include <cstdint>

#include "geometry/Range.h"
#include "platform/ArrayList.h"

namespace qeva::math {

/// A ray's question and its answer. Applications hand in this record as it is, so its layout is
/// part of the interface.
///
/// Distances are multiples of the direction's length. Points and directions have a fourth lane
/// of 0.
struct GeometryRay {
    static constexpr uint32_t noPrimitive = 0xFFFFFFFF;

    bool hasHit() const { return primitiveIndex != noPrimitive; }

    Vector4 origin;
    Vector4 direction;
    /// Hits lie between these. tMin is at least 0; a closest hit moves tMax to itself.
    float tMin = 0.0f;
    float tMax = FLT_MAX;
    uint32_t spare = 0;
    /// The triangle that was hit, or 0 for a sphere. The caller resets it before each query.
    uint32_t primitiveIndex = noPrimitive;
    /// At right angles to the surface, of any length, on either side of it.
    Vector4 normal;
    /// Weights of the triangle's second and third corner.
    float u = 0.0f;
    float v = 0.0f;
    /// The user data of the geometry that was hit.
    void* hitGeometry = nullptr;
    /// Its place in the scene's `GeometryArray`.
    uint32_t geometryIndex = 0;
};

static_assert(offsetof(GeometryRay, normal) == 48 && offsetof(GeometryRay, geometryIndex) == 80);

/// What every ray and box meets: a mesh, a sphere or a whole scene begins with this table, and its
/// operations take the table's own address. Any number of threads may call them at once.
struct Geometry {
    using PrimitiveList = ArrayList<uint32_t, uint32_t>;

    /// Finds the nearest hit. A miss leaves the ray as it was.
    void (*intersectRay)(const Geometry*, GeometryRay*) = nullptr;
    /// Finds whether there is any hit; of the answer only `primitiveIndex` has a meaning.
    void (*intersectRayAnyHit)(const Geometry*, GeometryRay*) = nullptr;
    /// Whether any primitive overlaps the box.
    bool (*testRange)(const Geometry*, const Range<Vector4>&) = noOpRangeTest;
    /// Appends the primitives that overlap the box.
    void (*queryRange)(const Geometry*, const Range<Vector4>&, PrimitiveList&) = noOpRangeQuery;
    /// The box around all primitives.
    Range<Vector4> (*getAABB)(const Geometry*) = nullptr;
    /// Handed to whoever hits this geometry.
    void* userData = nullptr;

    /// For geometry that answers no questions about boxes.
    static bool noOpRangeTest(const Geometry*, const Range<Vector4>&) { return false; }
    static void noOpRangeQuery(const Geometry*, const Range<Vector4>&, PrimitiveList&) {}
};

} // namespace qeva::math
