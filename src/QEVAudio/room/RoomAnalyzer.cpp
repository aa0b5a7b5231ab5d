#include "QEVAudio/room/RoomAnalyzer.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace QevHQ {

namespace {

using Vector = RoomAnalyzer::Vector;
using Ray = RoomAnalyzer::Ray;

/// By wall.
using Distances = std::array<float, Room::kWalls>;

/// Walls with a smaller share of hits are mostly gaps.
constexpr float kLeastShareOfHits = 0.3f;

/// Metres between the middle of the head and the nearest wall, at least.
constexpr float kWallClearance = 0.1f;

/// How far a vector reaches in the direction of a wall.
float towards(int wall, Vector v) { return wall % 2 == 0 ? v[wall / 2] : -v[wall / 2]; }

/// From the listener to the room's walls, of which the head keeps clear.
Distances distancesToWalls(const Room& room, Vector listener) {
    Distances distances;
    for (int wall = 0; wall < Room::kWalls; ++wall) {
        const float distance =
            towards(wall, room.position - listener) + 0.5f * room.size()[wall / 2];
        distances[wall] = std::max(kWallClearance, distance);
    }
    return distances;
}

/// Puts the walls at those distances from the listener.
void placeWalls(Room& room, Vector listener, const Distances& distances) {
    Vector size;
    for (int axis = 0; axis < 3; ++axis) {
        const float ahead = distances[2 * axis], behind = distances[2 * axis + 1];
        size[axis] = ahead + behind;
        room.position[axis] = listener[axis] + 0.5f * (ahead - behind);
    }
    room.setSize(size);
}

/// The application has z to the back.
Vector fromApplication(qevAudioVector3f_ v) { return {v.x, v.y, -v.z}; }
qevAudioVector3f_ toApplication(Vector v) { return {v.x, v.y, -v.z}; }

/// Whether the surface that a ray hit faces into the room from that wall.
bool isOnWall(int wall, const Ray& ray) { return towards(wall, ray.normal) < 0.0f; }

/// The wall that the surface a ray hit lies along best; -1 when it can't be a wall.
int wallByNormal(const Ray& ray, Vector fromListener) {
    int best = -1;
    float closest = 0.0f;
    for (int wall = 0; wall < Room::kWalls; ++wall) {
        const float facing = -towards(wall, ray.normal);
        if (facing > closest && towards(wall, ray.direction) > 0.0f &&
            towards(wall, fromListener) > 0.0f) {
            best = wall;
            closest = facing;
        }
    }
    return best;
}

/// The wall that the listener sees in a direction, in a box with these distances to its walls.
int wallByPlace(Vector fromListener, const Distances& distances) {
    int best = 0;
    float largest = 0.0f;
    for (int wall = 0; wall < Room::kWalls; ++wall) {
        const float reach = towards(wall, fromListener) / distances[wall];
        if (reach > largest) {
            best = wall;
            largest = reach;
        }
    }
    return best;
}

/// The wall in whose place a surface is, in a box with these distances to its walls. But a surface
/// inside the box that stands square before the listener is a wall itself, like the one beside a
/// door while the box still reaches into the room behind.
int wallBySurface(const Ray& ray, Vector fromListener, const Distances& distances) {
    constexpr float cosineOf30Degrees = 0.866f;
    const int wall = wallByPlace(fromListener, distances);
    const bool isInside = towards(wall, fromListener) < distances[wall];
    const bool isSquare =
        -dot(ray.normal, fromListener) > cosineOf30Degrees * fromListener.length();
    return isInside && isSquare && !isOnWall(wall, ray) ? wallByNormal(ray, fromListener) : wall;
}

/// The wall that a ray tells of, or -1. Surfaces belong to a wall by their normals while the room
/// is still far from the target, then by their place in the target. Until then the directions of
/// misses are shared out as in a cube.
int findWall(Ray& ray, Vector fromListener, const Distances& distances, bool settled) {
    if (ray.wall >= 0 && towards(ray.wall, fromListener) <= 0.0f) {
        ray.wall = -1; // the listener has passed it
        ray.normal = {};
    }
    if (ray.normal == Vector{}) {
        constexpr Distances cube{1, 1, 1, 1, 1, 1};
        return wallByPlace(ray.hit ? fromListener : ray.direction, settled ? distances : cube);
    }
    if (ray.wall < 0) {
        ray.wall =
            settled ? wallBySurface(ray, fromListener, distances) : wallByNormal(ray, fromListener);
    }
    return ray.wall;
}

/// How far hits reach on a wall's side of the listener, whatever wall they belong to. Where nothing
/// at all was hit, open air reaches as far as the rays.
float reachOfHits(const std::vector<Ray>& rays, int wall, Vector listener, float reachOfRays) {
    if (std::ranges::none_of(rays, &Ray::hit)) return reachOfRays;
    float farthest = 0.0f;
    for (const Ray& ray : rays) {
        if (ray.hit) farthest = std::max(farthest, towards(wall, ray.point - listener));
    }
    return std::min(farthest, reachOfRays);
}

/// Reorders the values. Of an even number it takes the upper one in the middle.
float median(std::vector<float>& values) {
    const auto middle = values.begin() + values.size() / 2;
    std::ranges::nth_element(values, middle);
    return *middle;
}

/// What the rays say about one wall.
struct WallEstimate {
    int hits = 0;
    int misses = 0;
    Room::Bands reflectanceSum{};

    float shareOfHits() const { return hits > 0 ? float(hits) / float(hits + misses) : 0.0f; }
};

} // namespace

void RoomAnalyzer::setPointCacheSize(int size) {
    for (std::vector<float>& distances : hitDistances_) distances.reserve(size);
    if (size_t(size) > rays_.size()) rays_.clear();
    rays_.resize(size);
    oldest_ = 0;
}

void RoomAnalyzer::updateRoom(Vector listenerPosition, float seconds) {
    if (!std::isfinite(listenerPosition.length())) return;
    seconds = std::max(0.0f, seconds);
    if (!room.hasPosition || isOutOfReach(listenerPosition)) {
        // The listener starts here, or has jumped here. What rays found elsewhere doesn't count.
        room.hasPosition = true;
        room.position = listenerPosition;
        std::ranges::fill(rays_, Ray());
        settled_ = false;
    }
    probeScene(listenerPosition, seconds);
    estimateRoom(listenerPosition);
    interpolateToTargetRoom(listenerPosition, seconds);
    room.clutter = clutter;
    room.dirty = true;
}

bool RoomAnalyzer::isOutOfReach(Vector listenerPosition) const {
    const Vector way = listenerPosition - room.position, size = room.size();
    for (int axis = 0; axis < 3; ++axis) {
        if (std::fabs(way[axis]) > 0.5f * size[axis] + maxWallDistance) return true;
    }
    return false;
}

void RoomAnalyzer::probeScene(Vector listenerPosition, float seconds) {
    // More rays than are kept would only replace each other.
    const float due = std::min(float(rays_.size()), std::round(seconds * raysPerSecond));
    for (int cast = 0; float(cast) < due; ++cast) {
        const Ray first = castRay(listenerPosition, randomDirection());
        if (!first.hit) continue;

        // It goes on from there in any direction, a millimetre off the surface.
        const Vector onwards = randomDirection();
        const float side = dot(onwards, first.normal) < 0.0f ? -1.0f : 1.0f;
        castRay(first.point + first.normal * 0.001f, onwards * side);
        ++cast;
    }
}

const Ray& RoomAnalyzer::castRay(Vector origin, Vector direction) {
    Ray& ray = rays_[oldest_];
    oldest_ = (oldest_ + 1) % rays_.size();
    ray = {};
    ray.direction = direction;
    if (!callback) return ray;

    qevAudioVector3f_ hitPoint{}, hitNormal{};
    Room::Bands reflectance{};
    callback(toApplication(origin * (1.0f / unitScale)), toApplication(direction), &hitPoint,
             &hitNormal, reflectance.data(), userData);

    // Written so that a NaN is a miss.
    const Vector point = fromApplication(hitPoint) * unitScale;
    const float normalLength = fromApplication(hitNormal).length();
    ray.hit = (point - origin).length() <= maxWallDistance && normalLength > 0.0f &&
              normalLength < std::numeric_limits<float>::infinity();
    if (!ray.hit) return ray;
    ray.point = point;
    ray.normal = fromApplication(hitNormal).normalised();
    for (int b = 0; b < Room::kBands; ++b) {
        ray.bandReflectance[b] = std::min(1.0f, std::max(0.0f, reflectance[b]));
    }
    return ray;
}

/// Evenly distributed over the sphere.
Vector RoomAnalyzer::randomDirection() {
    const float angle = 2.0f * std::numbers::pi_v<float> * random_.next();
    const float y = 2.0f * random_.next() - 1.0f;
    const float radius = std::sqrt(1.0f - y * y);
    return {radius * std::cos(angle), y, radius * std::sin(angle)};
}

void RoomAnalyzer::estimateRoom(Vector listenerPosition) {
    Distances distances = distancesToWalls(target_, listenerPosition);
    std::array<WallEstimate, Room::kWalls> walls;
    for (std::vector<float>& distancesOfHits : hitDistances_) distancesOfHits.clear();
    for (Ray& ray : rays_) {
        if (ray.direction == Vector{}) continue;
        const Vector fromListener = ray.point - listenerPosition;
        const int w = findWall(ray, fromListener, distances, settled_);
        if (w < 0) continue;

        WallEstimate& wall = walls[w];
        const float distance = towards(w, fromListener);
        if (isOnWall(w, ray)) {
            ++wall.hits;
            hitDistances_[w].push_back(distance);
            for (int b = 0; b < Room::kBands; ++b) wall.reflectanceSum[b] += ray.bandReflectance[b];
        } else if (ray.normal == Vector{} || distance > 2.0f * distances[w]) {
            // Furniture and slanting walls say nothing, but what lies far behind the wall is seen
            // through a gap.
            ++wall.misses;
        }
    }

    for (int w = 0; w < Room::kWalls; ++w) {
        const WallEstimate& wall = walls[w];
        // A wall that is mostly gaps stands where the hits end.
        distances[w] = wall.shareOfHits() > kLeastShareOfHits
                           ? median(hitDistances_[w])
                           : reachOfHits(rays_, w, listenerPosition, maxWallDistance);
        target_.reflectance[w] = std::min(Room::kHighestReflectance, wall.shareOfHits());
        for (int b = 0; b < Room::kBands; ++b) {
            target_.bandReflectance[w][b] = wall.reflectanceSum[b] / float(std::max(1, wall.hits));
        }
    }
    placeWalls(target_, listenerPosition, distances);
}

void RoomAnalyzer::interpolateToTargetRoom(Vector listenerPosition, float seconds) {
    const float way = 1.0f - std::pow(1.0f - interpolationSpeed, seconds);
    Vector size = room.size();
    for (int axis = 0; axis < 3; ++axis) {
        const float length = std::lerp(size[axis], target_.size()[axis], way);
        const float centre = std::lerp(room.position[axis], target_.position[axis], way);
        // A listener who has left the room pushes the wall out.
        const float listener = listenerPosition[axis];
        const float low = std::min(centre - 0.5f * length, listener - kWallClearance);
        const float high = std::max(centre + 0.5f * length, listener + kWallClearance);
        size[axis] = high - low;
        room.position[axis] = 0.5f * (low + high);
    }
    room.setSize(size);
    for (int w = 0; w < Room::kWalls; ++w) {
        room.reflectance[w] = std::lerp(room.reflectance[w], target_.reflectance[w], way);
        for (int b = 0; b < Room::kBands; ++b) {
            room.bandReflectance[w][b] =
                std::lerp(room.bandReflectance[w][b], target_.bandReflectance[w][b], way);
        }
    }
    const Vector left = target_.size() - room.size();
    settled_ = dot(left, left) < 0.1f * dot(target_.size(), target_.size());
}

} // namespace QevHQ
