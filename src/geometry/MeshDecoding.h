#pragma once

#include "geometry/SimpleTriangleMesh.h"
#include "qevAudio.h"

namespace qeva {

/// The largest mesh, from an upload or a file: its vertices, and its triangles at 48 bytes each,
/// take less than 4 GB.
constexpr uint32_t maxMeshVertices = 0xFFFFFFFF / 16;
constexpr uint32_t maxMeshTriangles = 0xFFFFFFFF / 48;

/// Whether no array is missing that has something to be read from. An empty `std::vector` has none.
bool hasItsArrays(const qevAudioMesh& input);

/// Turns an application's arrays into triangles, each with the number of its group as its material.
/// False, before any vertex or index is read, for a missing array, an unknown scalar type or a mesh
/// beyond the limits. The indices are still to be checked.
bool decodeMesh(const qevAudioMesh& input, math::SimpleTriangleMesh& mesh);

/// Whether every triangle names vertices and a material that exist.
bool hasValidIndices(const math::SimpleTriangleMesh& mesh, uint32_t materialCount);

/// Removes the triangles with a corner that isn't finite. The others keep their order.
void dropNonFiniteTriangles(math::SimpleTriangleMesh& mesh);

} // namespace qeva
