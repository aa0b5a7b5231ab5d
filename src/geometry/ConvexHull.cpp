#include "geometry/ConvexHull.h"

#include <algorithm>
#include <cmath>

#include "platform/PODArray.h"

namespace qeva::math {

namespace {

using Corners = Vector<size_t, 3>;

/// In double precision: among dense directions, the rounding of floats is as high as the hull
/// rises above its faces.
struct Point {
    double x, y, z;

    friend Point operator-(const Point& a, const Point& b) {
        return {a.x - b.x, a.y - b.y, a.z - b.z};
    }
    friend Point operator/(const Point& a, double b) { return {a.x / b, a.y / b, a.z / b}; }
    friend double dot(const Point& a, const Point& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
    friend Point cross(const Point& a, const Point& b) {
        return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
    }
};

struct ConvexHullTriangle {
    double distance(const Point& p) const { return dot(normal, p) - offset; }

    Corners corners;
    /// The face across the edge that lies opposite each corner.
    Corners neighbours;
    Point normal;
    double offset;
    /// Points beyond this face. Each is kept by one of the faces that it lies beyond.
    ArrayList<size_t> outside;
    bool isCovered = false;
};

/// Takes the farthest point beyond a face, and covers all faces that it sees with a fan from it to
/// their outline, until no point is left outside. This is the Quickhull method.
class HullBuilder {
public:
    HullBuilder(const Vector<float, 3>* points, size_t count, float epsilon)
        : points_(points), count_(count) {
        double largest = 0.0;
        for (size_t i = 0; i < count; ++i) {
            for (float coordinate : points[i].elements)
                largest = std::max(largest, std::abs(double(coordinate)));
        }
        rounding_ = 1e-12 * largest;
        tolerance_ = std::max(double(epsilon), rounding_);
        startingAt_.resize(count);
        std::fill_n(startingAt_.data(), count, 0);
    }

    /// False if all points are the same.
    bool build() {
        Corners seeds;
        if (!findSeeds(seeds)) return false;
        for (size_t seed : seeds.elements) vertices.addNew(seed);

        // A triangle and its back, then the farthest point on either side of them.
        addFace(seeds, {1, 1, 1});
        addFace({seeds[2], seeds[1], seeds[0]}, {0, 0, 0});
        for (size_t side = 0; side < 2 && vertices.size() == 3; ++side) {
            for (size_t i = 0; i < count_; ++i) keep(i, side, side + 1);
            if (!faces[side].outside.isEmpty()) coverFrom(side);
        }
        if (vertices.size() == 3) return true;

        for (ConvexHullTriangle& face : faces) face.outside.clear();
        for (size_t i = 0; i < count_; ++i) keep(i, 0, faces.size());
        for (size_t f = 0; f < faces.size(); ++f)
            while (!faces[f].outside.isEmpty()) coverFrom(f);
        return true;
    }

    ArrayList<ConvexHullTriangle> faces;
    ArrayList<size_t> vertices;

private:
    /// Where a face that is covered borders on one that stays.
    struct Edge {
        size_t from, to;
        /// The covered face, and its corner that is not on the edge.
        size_t face, corner;
    };

    Point point(size_t index) const {
        const Vector<float, 3>& p = points_[index];
        return {p[0], p[1], p[2]};
    }

    /// Three points as far apart as is quickly found. The first of equals wins.
    bool findSeeds(Corners& seeds) const {
        size_t extremes[6] = {};
        for (size_t i = 1; i < count_; ++i) {
            for (size_t axis = 0; axis < 3; ++axis) {
                size_t &least = extremes[2 * axis], &greatest = extremes[2 * axis + 1];
                if (points_[i][axis] < points_[least][axis]) least = i;
                if (points_[i][axis] > points_[greatest][axis]) greatest = i;
            }
        }
        const size_t* second =
            std::find_if(extremes + 1, extremes + 6, [&](size_t i) { return i != extremes[0]; });
        if (second == extremes + 6) return false;

        const Point a = point(extremes[0]), line = point(*second) - a;
        double farthest = -1.0;
        seeds = {extremes[0], *second, 0};
        for (size_t i = 0; i < count_; ++i) {
            if (i == seeds[0] || i == seeds[1]) continue;
            const Point offLine = cross(line, point(i) - a);
            if (!(dot(offLine, offLine) > farthest)) continue;
            farthest = dot(offLine, offLine);
            seeds[2] = i;
        }
        return true;
    }

    void addFace(const Corners& corners, const Corners& neighbours) {
        // The widest corner gives the normal most precisely, which thin triangles need.
        Point across{};
        double longest = -1.0;
        for (size_t i = 0; i < 3; ++i) {
            const Point a = point(corners[i]);
            const Point b = point(corners[(i + 1) % 3]), c = point(corners[(i + 2) % 3]);
            if (!(dot(c - b, c - b) > longest)) continue;
            longest = dot(c - b, c - b);
            across = cross(b - a, c - a);
        }
        const Point normal = across / std::sqrt(dot(across, across));
        const double offset = dot(normal, point(corners[0]));
        faces.addNew(ConvexHullTriangle{corners, neighbours, normal, offset, {}, false});
    }

    /// Leaves a point with the first of these faces that it lies beyond, or drops it.
    void keep(size_t index, size_t firstFace, size_t endFace) {
        const Point p = point(index);
        for (size_t f = firstFace; f < endFace; ++f) {
            if (faces[f].isCovered || !(faces[f].distance(p) > tolerance_)) continue;
            faces[f].outside.addNew(index);
            return;
        }
    }

    /// Makes the farthest point beyond a face a part of the hull.
    void coverFrom(size_t start) {
        const size_t apex = takeFarthest(faces[start]);
        ArrayList<size_t> seen;
        ArrayList<Edge> outline;
        look(apex, start, seen, outline);
        if (!isClosed(outline)) {
            // Only rounding does this. The hull does without the point, and others take its place.
            for (size_t face : seen) faces[face].isCovered = false;
            return;
        }

        vertices.addNew(apex);
        const size_t fan = faces.size();
        for (const Edge& edge : outline) {
            const size_t behind = faces[edge.face].neighbours[edge.corner];
            for (size_t corner = 0; corner < 3; ++corner)
                if (faces[behind].corners[(corner + 1) % 3] == edge.to)
                    faces[behind].neighbours[corner] = faces.size();
            Corners corners = faces[edge.face].corners;
            corners[edge.corner] = apex;
            addFace(corners, {behind, behind, behind});
        }
        for (size_t i = 0; i < outline.size(); ++i) {
            const size_t next = startingAt_[outline[i].to];
            faces[fan + i].neighbours[(outline[i].corner + 1) % 3] = fan + next;
            faces[fan + next].neighbours[(outline[next].corner + 2) % 3] = fan + i;
        }
        for (size_t face : seen) {
            const ArrayList<size_t> outside = std::move(faces[face].outside);
            for (size_t index : outside) keep(index, fan, faces.size());
        }
    }

    size_t takeFarthest(ConvexHullTriangle& face) const {
        size_t farthest = 0;
        for (size_t i = 1; i < face.outside.size(); ++i) {
            if (face.distance(point(face.outside[i])) >
                face.distance(point(face.outside[farthest])))
                farthest = i;
        }
        const size_t index = face.outside[farthest];
        face.outside.removeAt(farthest);
        return index;
    }

    /// Covers all faces that a point sees, from one of them on; they are connected. The outline is
    /// where they end.
    void look(size_t index, size_t start, ArrayList<size_t>& seen, ArrayList<Edge>& outline) {
        const Point p = point(index);
        faces[start].isCovered = true;
        seen.addNew(start);
        for (size_t i = 0; i < seen.size(); ++i) {
            const ConvexHullTriangle& face = faces[seen[i]];
            for (size_t corner : {2, 0, 1}) {
                const size_t neighbour = face.neighbours[corner];
                if (faces[neighbour].isCovered) continue;
                if (faces[neighbour].distance(p) > rounding_) {
                    faces[neighbour].isCovered = true;
                    seen.addNew(neighbour);
                } else {
                    outline.addNew(Edge{face.corners[(corner + 1) % 3],
                                        face.corners[(corner + 2) % 3], seen[i], corner});
                }
            }
        }
    }

    /// Whether each edge of an outline ends where just one other starts.
    bool isClosed(const ArrayList<Edge>& outline) {
        for (size_t i = 0; i < outline.size(); ++i) startingAt_[outline[i].from] = i;
        for (size_t i = 0; i < outline.size(); ++i) {
            const size_t next = startingAt_[outline[i].to];
            if (startingAt_[outline[i].from] != i || next >= outline.size() ||
                outline[next].from != outline[i].to)
                return false;
        }
        return !outline.isEmpty();
    }

    const Vector<float, 3>* points_;
    size_t count_;
    /// How far beyond a face a point is seen from it, and how far it is worth a part of the hull.
    double rounding_, tolerance_;
    /// For each point of the last outline, the edge that starts there.
    PODArray<size_t> startingAt_;
};

} // namespace

bool buildConvexHull(const Vector<float, 3>* points, size_t count, float epsilon,
                     ArrayList<Vector<size_t, 3>>& triangles, ArrayList<size_t>* hullVertices) {
    if (count < 4) return false;
    HullBuilder hull(points, count, epsilon);
    if (!hull.build()) return false;

    triangles.clear();
    for (const ConvexHullTriangle& face : hull.faces)
        if (!face.isCovered) triangles.addNew(face.corners);
    if (hullVertices)
        for (size_t vertex : hull.vertices) hullVertices->addNew(vertex);
    return true;
}

} // namespace qeva::math
