#pragma once

#include "geometry/SimpleTriangleMesh.h"
#include "platform/ThreadPool.h"

namespace qeva::math {

/// Welds the vertices that lie within 1 mm, or the error if that is less, and collapses edges while
/// the surface stays within about the error. Borders between materials stay.
///
/// A negative error counts as 0, and a unit of 0 metres as 1. `helpers` may be null.
void simplifyMesh(SimpleTriangleMesh& mesh, float maxErrorMetres, float metresPerUnit,
                  ThreadPool* helpers);

} // namespace qeva::math
