#pragma once

#include "geometry/simplification/ConnectedMesh.h"

namespace qeva::math {

/// All points within a radius of the line through start and end.
struct Cylinder {
    Vector4 start;
    Vector4 end;
    float radius = 0.0f;
};

/// The cylinder around a boundary. Its ends are two of the outermost vertices along the three axes,
/// those farthest apart. A single edge has a radius of 10⁻⁶; without edges all is 0.
Cylinder getBoundaryCylinder(const ConnectedMesh& mesh, const ConnectedMesh::IdList& edges);

} // namespace qeva::math
