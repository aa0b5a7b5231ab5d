/*
 * Finds the three samples around a direction, and their weights, by sending a ray from the origin
 * through the convex hull of all sample directions. The first search builds the hull and its tree
 * under a lock; later ones read them without it.
 */
#include "hrtf/DirectionHull.h"

#include <mutex>

#include "geometry/AABBTree4.h"
#include "geometry/ConvexHull.h"

namespace qeva {

struct DirectionHull::Built {
    uint32_t getTriangleCount() const { return uint32_t(triangles.size()); }
    math::Vector<math::Vector4, 3> getCorners(uint32_t triangle) const {
        const math::Vector<size_t, 3>& corners = triangles[triangle];
        return {corner(corners[0]), corner(corners[1]), corner(corners[2])};
    }
    math::Vector4 corner(size_t sample) const {
        const Direction& d = directions[sample];
        return {d[0], d[1], d[2], 0.0f};
    }

    const ArrayList<Direction>& directions;
    ArrayList<math::Vector<size_t, 3>> triangles = {};
    math::AABBTree4<Built> tree = {};
};

// Copies nothing, since a hull refers to the list of directions it was built from; the next search
// builds a new one.
DirectionHull& DirectionHull::operator=(const DirectionHull&) {
    discard();
    return *this;
}

// No search may still be running, as it would read the destroyed hull.
void DirectionHull::discard() {
    if (const Built* built = built_.exchange(nullptr))
        Allocator::destroy(const_cast<Built*>(built));
}

// Once there is a hull, the argument `directions` goes unread, so a changed list needs a `discard`
// first. A hit at u = 0.2 and v = 0.3 gives the weights 0.5, 0.2 and 0.3.
bool DirectionHull::find(const ArrayList<Direction>& directions, const Direction& direction,
                         Corners& corners) const {
    const Built* built = built_.load(std::memory_order_acquire);
    if (!built) built = build(directions);
    if (!built) return false;

    math::GeometryRay ray;
    ray.origin = {0.0f, 0.0f, 0.0f, 0.0f};
    ray.direction = {direction[0], direction[1], direction[2], 0.0f};
    built->tree.intersectRay(&built->tree, &ray);
    if (!ray.hasHit()) return false;

    const math::Vector<size_t, 3>& samples = built->triangles[ray.primitiveIndex];
    corners = {{samples[0], samples[1], samples[2]}, {1.0f - ray.u - ray.v, ray.u, ray.v}};
    return true;
}

const DirectionHull::Built* DirectionHull::build(const ArrayList<Direction>& directions) const {
    const std::lock_guard lock(building_);
    if (const Built* built = built_) return built;

    Built* built = Allocator::create<Built>(directions);
    if (!math::buildConvexHull(directions.data(), directions.size(), 0.0f, built->triangles)) {
        Allocator::destroy(built);
        return nullptr;
    }
    built->tree.source = built;
    built->tree.rebuild();
    // Stored last, so that a search that sees the pointer sees a finished tree too.
    built_.store(built, std::memory_order_release);
    return built;
}

} // namespace qeva
