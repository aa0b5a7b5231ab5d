/*
 * Turns vertex and index arrays of many scalar types into one triangle mesh. decodeMesh checks
 * pointers, types and counts first, then picks a vertex decoder and a face decoder from tables and
 * numbers each group's triangles as their material. The decoded indices are still unchecked, so
 * hasValidIndices has to pass before dropNonFiniteTriangles, which looks up corners through them.
 */
#include "geometry/MeshDecoding.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cstring>
#include <iterator>

namespace qeva {

namespace {

using math::SimpleTriangleMesh;
using Triangle = math::Vector<uint32_t, 3>;

/// IEEE 754 binary16. Every value has an exact float.
struct Float16 {
    explicit operator float() const {
        // Rebiasing the exponent from 15 to 127 is enough for normal numbers: 0x3C00 has exponent
        // 15, which becomes 127, and so gives 1.0. Exponent 0x1F maps to 0xFF to keep infinities
        // and NaNs. Exponent 0 has no implicit leading 1, so zeros and subnormals are scaled from
        // the fraction instead: 0x0001 gives 2^-24.
        const uint32_t exponent = bits >> 10 & 0x1F, fraction = bits & 0x3FF;
        const uint32_t floatExponent = exponent == 0x1F ? 0xFF : exponent + (127 - 15);
        const float magnitude = exponent == 0
                                    ? float(fraction) * 0x1p-24f
                                    : std::bit_cast<float>(floatExponent << 23 | fraction << 13);
        return bits & 0x8000 ? -magnitude : magnitude;
    }

    uint16_t bits;
};

/// N numbers from any address.
template <typename T, size_t N>
math::Vector<T, N> load(const std::byte* source) {
    math::Vector<T, N> values;
    std::memcpy(&values, source, sizeof(values));
    return values;
}

template <typename Component>
void decodeVertices(const qevAudioMesh& input, SimpleTriangleMesh& mesh) {
    const std::byte* first =
        static_cast<const std::byte*>(input.vertexData) + input.vertexByteOffset;
    // A stride of 0 means tightly packed vertices, 12 bytes apart for float and 6 for Float16.
    const uint64_t stride = input.vertexStride ? input.vertexStride : 3 * sizeof(Component);
    for (uint64_t vertex = 0, count = input.vertexCount; vertex < count; ++vertex) {
        const auto xyz = load<Component, 3>(first + vertex * stride);
        mesh.vertices.addNew(float(xyz[0]), float(xyz[1]), float(xyz[2]));
    }
}

template <typename Index>
void decodeFaces(const qevAudioMesh& input, qevAudioMeshGroup group, SimpleTriangleMesh& mesh) {
    // The mesh's offset is in bytes, but a group's offset counts indices: with uint16_t indices, a
    // group offset of 6 skips 12 bytes.
    const std::byte* next = static_cast<const std::byte*>(input.indexData) + input.indexByteOffset +
                            group.indexOffset * sizeof(Index);
    const auto add = [&](Index a, Index b, Index c) {
        mesh.triangles.addNew(Triangle{uint32_t(a), uint32_t(b), uint32_t(c)});
    };
    if (group.faceType == qevAudioFaceType_Triangles) {
        for (uint64_t face = 0; face < group.faceCount; ++face, next += 3 * sizeof(Index)) {
            const auto corners = load<Index, 3>(next);
            add(corners[0], corners[1], corners[2]);
        }
    } else if (group.faceType == qevAudioFaceType_Quads) {
        for (uint64_t face = 0; face < group.faceCount; ++face, next += 4 * sizeof(Index)) {
            const auto corners = load<Index, 4>(next);
            // A quad 0 1 2 3 becomes 0 1 2 and 2 3 0, which share the diagonal and keep the quad's
            // winding.
            add(corners[0], corners[1], corners[2]);
            add(corners[2], corners[3], corners[0]);
        }
    }
}

// Both by qevAudioScalarType.
constexpr decltype(&decodeVertices<float>) vertexDecoders[] = {
    decodeVertices<int8_t>,   decodeVertices<uint8_t>,  decodeVertices<int16_t>,
    decodeVertices<uint16_t>, decodeVertices<int32_t>,  decodeVertices<uint32_t>,
    decodeVertices<int64_t>,  decodeVertices<uint64_t>, decodeVertices<Float16>,
    decodeVertices<float>,    decodeVertices<double>,
};
// Shorter than the vertex table, so that the size check in decodeMesh refuses the floating-point
// types as indices.
constexpr decltype(&decodeFaces<uint32_t>) faceDecoders[] = {
    decodeFaces<int8_t>,  decodeFaces<uint8_t>,  decodeFaces<int16_t>, decodeFaces<uint16_t>,
    decodeFaces<int32_t>, decodeFaces<uint32_t>, decodeFaces<int64_t>, decodeFaces<uint64_t>,
};

/// False beyond the limit, which is tested group by group so that nothing wraps.
bool countTriangles(const qevAudioMesh& input, uint32_t& count) {
    count = 0;
    for (uint64_t index = 0; index < input.groupCount; ++index) {
        const qevAudioMeshGroup& group = input.groups[index];
        // Such a group counts nothing because decodeFaces adds nothing for it; the total has to
        // match what is decoded.
        if (group.faceType > qevAudioFaceType_Quads) continue;
        const uint32_t perFace = group.faceType == qevAudioFaceType_Quads ? 2 : 1;
        // Dividing the room that is left avoids a product that could overflow. With room for 5
        // more triangles, 5 / 2 lets 2 quads in and refuses 3, which would need 6.
        if (group.faceCount > (maxMeshTriangles - count) / perFace) return false;
        count += uint32_t(group.faceCount) * perFace;
    }
    return true;
}

} // namespace

bool hasItsArrays(const qevAudioMesh& input) {
    if ((!input.vertexData && input.vertexCount > 0) || (!input.groups && input.groupCount > 0))
        return false;
    const auto hasFaces = [](const qevAudioMeshGroup& group) { return group.faceCount > 0; };
    // Null groups get here only with a count of 0, so the range is then empty and nothing is read.
    // Index data may be missing as long as no group has faces.
    return input.indexData || std::none_of(input.groups, input.groups + input.groupCount, hasFaces);
}

bool decodeMesh(const qevAudioMesh& input, SimpleTriangleMesh& mesh) {
    if (!hasItsArrays(input)) return false;
    if (input.vertexType >= std::size(vertexDecoders) || input.indexType >= std::size(faceDecoders))
        return false;
    uint32_t triangleCount;
    // Groups are counted in 32 bits below and their numbers stored as 32-bit materials; with more
    // groups than that, the loop's counter would wrap and never reach the end.
    if (input.vertexCount > maxMeshVertices || input.groupCount > UINT32_MAX ||
        !countTriangles(input, triangleCount))
        return false;

    mesh = {};
    mesh.vertices.resize(uint32_t(input.vertexCount));
    mesh.triangles.resize(triangleCount);
    mesh.materials.resize(triangleCount);
    vertexDecoders[input.vertexType](input, mesh);
    for (uint32_t group = 0; group < input.groupCount; ++group) {
        // The triangles just added are those still without a material, so filling up to the same
        // length labels exactly this group's. Two quads in group 0 and one triangle in group 1
        // give 0 0 0 0 1.
        faceDecoders[input.indexType](input, input.groups[group], mesh);
        while (mesh.materials.size() < mesh.triangles.size()) mesh.materials.addNew(group);
    }
    return true;
}

bool hasValidIndices(const SimpleTriangleMesh& mesh, uint32_t materialCount) {
    for (uint32_t index = 0; index < mesh.getTriangleCount(); ++index) {
        const auto [a, b, c] = mesh.triangles[index].elements;
        // An index equal to the size is already out of range: with 3 vertices, 2 passes and 3
        // fails. A mesh without triangles passes.
        if (std::max({a, b, c}) >= mesh.vertices.size() || mesh.materials[index] >= materialCount)
            return false;
    }
    return true;
}

// Needs valid indices, since corners are looked up through them. The vertices stay where they are,
// even those no longer used, so the remaining indices keep their meaning.
void dropNonFiniteTriangles(SimpleTriangleMesh& mesh) {
    const auto isFinite = [](math::Vector4 point) { return math::isFinite(point); };
    if (std::ranges::all_of(mesh.vertices, isFinite)) return;
    uint32_t kept = 0;
    for (uint32_t index = 0; index < mesh.getTriangleCount(); ++index) {
        if (!std::ranges::all_of(mesh.getCorners(index).elements, isFinite)) continue;
        // Compacts in place: kept never exceeds index, so no triangle is overwritten before it has
        // been read. If only triangle 1 of 4 is dropped, 2 moves to 1 and 3 to 2, and the last
        // place is removed below. Materials move in step to stay parallel.
        mesh.triangles[kept] = mesh.triangles[index];
        mesh.materials[kept++] = mesh.materials[index];
    }
    while (mesh.triangles.size() > kept) {
        mesh.triangles.removeLast();
        mesh.materials.removeLast();
    }
}

} // namespace qeva
