/*
 * Writes a triangle mesh and its materials through a serializer, and reads them back. Both
 * directions follow one order: header, counts, vertices, triangles, materials. The writer sends
 * single values, while the reader takes whole records and rows and then unpacks them into the
 * mesh's own lists. The counts read near the start decide how much each later step reads, so no
 * step can be skipped or moved. A failed read or write ends the whole call with false, and after a
 * failed read the mesh and the material list may be partly filled.
 */
#include "scene/MeshFile.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "geometry/MeshDecoding.h"
#include "platform/Serializer.h"

namespace qeva {

namespace {

// The default values are what the writer sends and what the reader compares with.
struct Header {
    std::array<char, 8> magic{'Q', 'E', 'V', 'A', 'M', 'E', 'S', 'H'};
    uint8_t flag = 0;
    uint8_t reservedByte = 0;
    uint16_t version = 1;
    uint32_t reservedWord = 0;
};

struct Counts {
    uint32_t vertices, triangles, materials;
};

struct TriangleRecord {
    math::Vector<uint32_t, 3> corners;
    uint32_t material;
};

// The reader fills these structs in one piece, but the writer sends their fields one by one. A gap
// between fields would shift all that follows, so the sizes must be the plain sums, as in 8 + 1 +
// 1 + 2 + 4 = 16.
static_assert(sizeof(Header) == 16 && sizeof(Counts) == 12 && sizeof(TriangleRecord) == 16);

/// Each with a call of its own.
template <typename... Values>
bool writeValues(const qevAudioSerializer& to, const Values&... values) {
    // The fold runs from left to right and stops at the first value that fails.
    return (writeValue(to, values) && ...);
}

bool writeSpectrum(const qevAudioSerializer& to, const AudioSpectrum& spectrum) {
    if (!writeValue(to, uint32_t(spectrum.size()))) return false;
    for (const auto& [frequency, value] : spectrum)
        if (!writeValues(to, frequency, value)) return false;
    return true;
}

bool writeMaterial(const qevAudioSerializer& to, const AudioMaterial& material) {
    return writeSpectrum(to, material.absorption) && writeSpectrum(to, material.scattering) &&
           writeSpectrum(to, material.transmission) &&
           writeValues(to, material.medium.speedOfSound, material.medium.density) &&
           writeSpectrum(to, material.medium.damping);
}

// The file has three floats for a vertex and the mesh has wider vectors, so the row is read into
// packed records first. The mesh is touched only once the whole row has arrived.
bool readVertices(const qevAudioSerializer& from, uint32_t count, math::SimpleTriangleMesh& mesh) {
    PODArray<math::Vector<float, 3>, 2> records;
    if (!readRow(from, count, records)) return false;
    mesh.vertices.resize(count);
    for (uint32_t i = 0; i < count; ++i)
        mesh.vertices.addNew(records[i][0], records[i][1], records[i][2]);
    return true;
}

// Splits each record over two parallel lists: element i of `materials` belongs to triangle i.
bool readTriangles(const qevAudioSerializer& from, uint32_t count, math::SimpleTriangleMesh& mesh) {
    PODArray<TriangleRecord, 2> records;
    if (!readRow(from, count, records)) return false;
    mesh.triangles.resize(count);
    mesh.materials.resize(count);
    for (uint32_t i = 0; i < count; ++i) {
        mesh.triangles.addNew(records[i].corners);
        mesh.materials.addNew(records[i].material);
    }
    return true;
}

bool readSpectrum(const qevAudioSerializer& from, AudioSpectrum& spectrum) {
    uint32_t count;
    PODArray<AudioSpectrum::Point, 2> points;
    if (!readValue(from, count) || !readRow(from, count, points)) return false;

    // Added out of order, each point would move all the others. Of two at one frequency the later
    // stays.
    ArrayList<std::pair<float, uint32_t>, uint32_t> order;
    order.resize(count);
    for (uint32_t i = 0; i < count; ++i) {
        // This has to come before the sort, as a NaN has no place in an order.
        if (!std::isfinite(points[i].frequency) || !std::isfinite(points[i].value)) return false;
        order.addNew(points[i].frequency, i);
    }
    // Pairs compare by frequency and then by index. Points at 500, 250 and 500 Hz get the order 1,
    // 0, 2, so the last one is added after the first, which has the same frequency.
    std::ranges::sort(order);
    for (const auto& [frequency, i] : order) spectrum.addPoint(frequency, points[i].value);
    return true;
}

bool readMedium(const qevAudioSerializer& from, AudioMedium& medium) {
    float speedOfSound, density;
    AudioSpectrum damping;
    if (!readValue(from, speedOfSound) || !readValue(from, density) ||
        !std::isfinite(speedOfSound) || !std::isfinite(density) || !readSpectrum(from, damping))
        return false;
    // Assigned only when all parts have been read, so a failure leaves the medium as it was.
    medium = AudioMedium(speedOfSound, density, std::move(damping));
    return true;
}

bool readMaterial(const qevAudioSerializer& from, AudioMaterial& material) {
    return readSpectrum(from, material.absorption) && readSpectrum(from, material.scattering) &&
           readSpectrum(from, material.transmission) && readMedium(from, material.medium);
}

} // namespace

bool writeMeshFile(const qevAudioSerializer& to, const math::SimpleTriangleMesh& mesh,
                   const ArrayList<AudioMaterial, uint32_t>& materials) {
    const Header header;
    const auto& [vertices, triangles, materialIndices] = mesh;
    // The counts go out in the lists' own size type, which must have 32 bits to match `Counts`.
    if (!writeValues(to, header.magic, header.flag, header.reservedByte, header.version,
                     header.reservedWord) ||
        !writeValues(to, vertices.size(), triangles.size(), materials.size()))
        return false;

    for (const math::Vector4& vertex : vertices)
        if (!writeValues(to, vertex.x(), vertex.y(), vertex.z())) return false;
    // There must be a material index for each triangle, as the loop runs by the triangles alone.
    for (uint32_t i = 0; i < triangles.size(); ++i)
        if (!writeValues(to, triangles[i][0], triangles[i][1], triangles[i][2], materialIndices[i]))
            return false;
    for (const AudioMaterial& material : materials)
        if (!writeMaterial(to, material)) return false;
    return true;
}

bool readMeshFile(const qevAudioSerializer& from, math::SimpleTriangleMesh& mesh,
                  ArrayList<AudioMaterial, uint32_t>& materials) {
    const Header expected;
    Header header;
    // Only the magic and the version decide. The flag and the reserved fields may hold other
    // values than the writer's.
    if (!readValue(from, header) || header.magic != expected.magic ||
        header.version != expected.version)
        return false;

    Counts counts;
    // Checked before the rows are read, so that a count beyond the limits asks for no memory.
    if (!readValue(from, counts) || counts.vertices > maxMeshVertices ||
        counts.triangles > maxMeshTriangles)
        return false;

    if (!readVertices(from, counts.vertices, mesh) || !readTriangles(from, counts.triangles, mesh))
        return false;
    // The list grows with each material instead of being sized by the count, so a count larger
    // than the data ends at the first short read. The loop counts from the list's present size,
    // which is why it must start empty.
    while (materials.size() < counts.materials)
        if (!readMaterial(from, *materials.addNew())) return false;
    return true;
}

} // namespace qeva
