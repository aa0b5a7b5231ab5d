/*
 * Finds vertices that lie together by hashing them into a grid, then rewrites a mesh with one
 * vertex for each group. Large inputs are cut into slices: each is first welded with a table of
 * its own, then what is left is looked up in the tables of earlier slices. The remap leads from a
 * vertex to itself or to a lower index, and the compaction relies on that to resolve chains in one
 * ascending run.
 */
#include "geometry/simplification/VertexWelder.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>

#include "platform/ParallelFor.h"
#include "platform/Primes.h"

namespace qeva::math {

namespace {

constexpr uint32_t none = ConnectedMesh::INVALID_ID;

/// Vertices by their cells in a grid. Each is listed in every cell that lies within the tolerance
/// around it, so that a search needs to look into one cell only.
class CellTable {
public:
    void clear(uint32_t vertexCount, float tolerance) {
        tolerance_ = tolerance;
        // Adding 1.5 × 2²³ leaves no room for the digits behind the point. Cells much wider than
        // the tolerance seldom share a vertex; without a tolerance each position is a cell.
        scale_ = tolerance > 0.0f ? 0.125f / tolerance : 1.0f;
        // Adding 0 turns −0 into +0, so that both hash alike.
        shift_ = tolerance > 0.0f ? 12582912.0f : 0.0f;
        buckets_.resize(uint32_t(PRIMES_64[std::bit_width(vertexCount | 1) - 1]));
        std::fill_n(buckets_.data(), buckets_.size(), none);
        entries_.clear();
        entries_.resize(vertexCount);
    }

    /// The earliest vertex within the tolerance, or none.
    uint32_t find(const Vector4* vertices, Vector4 position) const {
        uint32_t earliest = none;
        const Vector4 cell = getCell(position);
        for (uint32_t i = buckets_[getBucket(cell)]; i != none; i = entries_[i].next) {
            const Vector4 apart = vertices[entries_[i].vertex] - position;
            const float squared = dot3(apart, apart);
            // Other cells can share the bucket, so the distance decides. At a tolerance of 0 only
            // the second test can pass; it looks at the differences themselves, as the square of a
            // tiny one such as 1e-30 vanishes.
            if (squared < tolerance_ * tolerance_ || maskBits(apart == Vector4()) == 15)
                earliest = std::min(earliest, entries_[i].vertex);
        }
        return earliest;
    }

    // At a tolerance of 0.001 a cell is 0.008 wide, so a vertex reaches into one or two cells per
    // axis. At x = 0.0203 the ends 0.0193 and 0.0213 scale to 2.41 and 2.66, which round to cells
    // 2 and 3.
    void add(uint32_t vertex, Vector4 position) {
        const Vector4 low = getCell(position - tolerance_), high = getCell(position + tolerance_);
        const int spread = ~maskBits(low == high) & 7;
        for (int corner = 0; corner < 8; ++corner) {
            // A `spread` of 5, for x and z, lets only corners 0, 1, 4 and 5 through, so no cell is
            // listed twice.
            if (corner & ~spread) continue;
            Vector4 cell = low;
            for (size_t axis = 0; axis < 3; ++axis)
                if (corner >> axis & 1) cell[axis] = high[axis];
            uint32_t& first = buckets_[getBucket(cell)];
            entries_.addNew(Entry{vertex, first});
            first = entries_.size() - 1;
        }
    }

private:
    struct Entry {
        uint32_t vertex, next;
    };

    Vector4 getCell(Vector4 position) const { return position * scale_ + shift_; }
    uint32_t getBucket(Vector4 cell) const {
        const auto bits = [&](size_t axis) { return std::bit_cast<uint32_t>(cell[axis]); };
        return (bits(0) * 0x8DA6B343 + bits(1) * 0xCB1AB31F + bits(2) * 0x6626DDFD) %
               buckets_.size();
    }

    float tolerance_, scale_, shift_;
    /// For each bucket, its last entry; each entry names the one before it.
    PODArray<uint32_t, 1, uint32_t> buckets_;
    ArrayList<Entry, uint32_t> entries_;
};

} // namespace

void VertexWelder::weld(const Vertices& vertices, const Parameters& parameters, Remap& remap) {
    const Vector4* positions = vertices.data();
    const uint32_t count = vertices.size();
    remap.resize(count);
    // A tolerance whose square vanishes tells nothing apart. Nor does one that isn't a number.
    const bool isExact = !(parameters.tolerance * std::abs(parameters.tolerance) >= FLT_MIN);
    const float tolerance = isExact ? 0.0f : parameters.tolerance;

    uint32_t slices = 1;
    if (parameters.threadPool && count > parameters.parallelThreshold)
        slices = std::max(uint32_t(parameters.threadPool->getThreadCount()), 1u);
    // The 1 makes the slices cover the remainder too: 200000 vertices on 8 threads give slices of
    // 25001, and 24993 for the last.
    const uint32_t sliceSize = count / slices + 1;
    ArrayList<CellTable> tables;
    tables.resize(slices);
    for (uint32_t i = 0; i < slices; ++i) tables.addNew();

    parallelFor(parameters.threadPool, slices, [&](size_t slice) {
        CellTable& table = tables[slice];
        table.clear(sliceSize, tolerance);
        const uint32_t first = uint32_t(slice) * sliceSize;
        for (uint32_t i = first; i < std::min(first + sliceSize, count); ++i) {
            remap[i] = i;
            if (!isFinite(positions[i])) continue;
            // Welded vertices don't enter the table, so groups can't creep along: with a tolerance
            // of 0.001 and vertices at 0, 0.0008 and 0.0016, the second joins the first and the
            // third stays.
            const uint32_t earlier = table.find(positions, positions[i]);
            if (earlier != none)
                remap[i] = earlier;
            else
                table.add(i, positions[i]);
        }
    });
    if (slices == 1) return;

    // What is left of each slice may yet lie where one of an earlier slice does.
    parallelFor(parameters.threadPool, slices, [&](size_t turn) {
        // Vertices of later slices have more tables to search, so the jobs take turns to share
        // that work. The tables are only read now, and a job touches no entries of the remap but
        // its own.
        for (uint32_t i = uint32_t(turn); i < count; i += slices) {
            if (remap[i] != i || !isFinite(positions[i])) continue;
            for (uint32_t slice = 0; slice < i / sliceSize && remap[i] == i; ++slice) {
                const uint32_t earlier = tables[slice].find(positions, positions[i]);
                if (earlier != none) remap[i] = earlier;
            }
        }
    });
}

// Input and output must be different meshes, as the output is cleared before the input's vertices
// are read.
void VertexWelder::compactMesh(const SimpleTriangleMesh& input, Remap& remap,
                               SimpleTriangleMesh& output) {
    const uint32_t count = input.vertices.size();
    output.vertices.clear();
    output.vertices.resize(count);
    for (uint32_t i = 0; i < count; ++i) {
        if (remap[i] == i) {
            remap[i] = output.vertices.size();
            output.vertices.addNew(input.vertices[i]);
        } else {
            // The earlier entry already holds its index in the output, so chains end here: {0, 0,
            // 2, 1} becomes {0, 0, 1, 0}.
            remap[i] = remap[remap[i]];
        }
    }

    const auto getNormal = [](const Vertices& vertices, const Vector<uint32_t, 3>& corners) {
        const Vector4 origin = vertices[corners[0]];
        return cross(vertices[corners[1]] - origin, vertices[corners[2]] - origin);
    };
    output.triangles.clear();
    output.triangles.resize(input.triangles.size());
    output.materials.clear();
    output.materials.resize(input.triangles.size());
    for (uint32_t i = 0; i < input.triangles.size(); ++i) {
        const Vector<uint32_t, 3>& corners = input.triangles[i];
        // The index is tested first, since a missing vertex has no position to read.
        if (std::any_of(corners.elements, corners.elements + 3, [&](uint32_t corner) {
                return corner >= count || !isFinite(input.vertices[corner]);
            }))
            continue;
        Vector<uint32_t, 3> welded{remap[corners[0]], remap[corners[1]], remap[corners[2]]};
        if (welded[0] == welded[1] || welded[1] == welded[2] || welded[2] == welded[0]) continue;
        // Welding can turn a thin triangle over. Its two normals then point opposite ways, and
        // swapping two corners turns it back.
        if (dot3(getNormal(input.vertices, corners), getNormal(output.vertices, welded)) < 0.0f)
            std::swap(welded[0], welded[1]);
        output.triangles.addNew(welded);
        output.materials.addNew(i < input.materials.size() ? input.materials[i] : none);
    }
}

} // namespace qeva::math
