#pragma once

#include "math/Vector.h"
#include "platform/ArrayList.h"

namespace qeva::math {

/// Wraps points in triangles without gaps or overlaps: a ray from inside meets exactly one. Each
/// names three points and is wound so that (b − a) × (c − a) points outwards.
///
/// Points within epsilon of the hull found so far may be left out. `hullVertices`, if given, gets
/// those on the hull appended. False, and nothing changes, for fewer than four points or when all
/// are the same.
bool buildConvexHull(const Vector<float, 3>* points, size_t count, float epsilon,
                     ArrayList<Vector<size_t, 3>>& triangles,
                     ArrayList<size_t>* hullVertices = nullptr);

} // namespace qeva::math
