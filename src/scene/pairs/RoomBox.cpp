#include "scene/pairs/RoomBox.h"

#include "scene/PropagationScene.h"
#include "scene/TransducerSampling.h"
#include "scene/Tuning.h"

namespace qeva {

namespace {

using math::Vector4;

/// Random ways by which the last side of a source may still be heard: few of them lead through an
/// open door.
constexpr int waysToLastSide = 200;

/// A little nearer to a place in front of the wall that it lies on: there it sees only one side.
Vector4 offWall(Vector4 point, Vector4 place) { return point + (place - point) * 0.1f; }

} // namespace

float RoomBox::retention(float dt) { return std::pow(0.01f, dt / tuning::roomBoxResponseTime); }

void RoomBox::update(const PropagationTransducer& transducer, const PropagationScene& scene,
                     math::RandomFloats& random, float retention, const RoomBox* listener,
                     bool full) {
    const bool hasSides = listener && !transducer.shape && transducer.radius > 0.0f;
    // It takes more rays than all else here.
    bool looksForSide = hasSides && (filled_ == 0 || (full && random.next() < 0.25f));
    centre_ = transducer.worldCenter();
    do {
        const RayStart start = sampleStratified(transducer, stratum_, random);
        math::GeometryRay ray;
        ray.origin = start.position;
        ray.direction = start.direction;
        ray.tMin = scene.rayOffset();
        if (hasSides && heardSide_ && !looksForSide) ray.origin = centre_ + *heardSide_;
        const bool hasHit = scene.traceFirstHit(ray);
        const Vector4 end = hasHit ? ray.origin + ray.direction * ray.tMax : ray.origin;

        if (looksForSide) {
            // Once is enough: the box's other rays all start there.
            looksForSide = !findSide(ray.origin, end, *listener, scene, random);
            if (looksForSide && heardSide_) break; // the other side has no part in the box
        }
        addPoint(ray.origin);
        if (hasHit) addPoint(end);
    } while (filled_ < pointCount);

    // Two boxes side by side, so that no comparison waits for the one before it.
    math::Range<Vector4> reached = math::emptyBox(), odd = reached;
    for (uint32_t i = 0; i < pointCount; i += 2) {
        grow(reached, {points_[i], points_[i]});
        grow(odd, {points_[i + 1], points_[i + 1]});
    }
    grow(reached, odd);

    if (maskBits((box.min == 0.0f) & (box.max == 0.0f)) == 0xF) box = reached;
    box.min += (reached.min - box.min) * (1.0f - retention);
    box.max += (reached.max - box.max) * (1.0f - retention);
}

/// Whether a ray's origin is on the side that is heard: in one room with the last one there, or
/// heard in its place, as when the listener has come round to the other side.
bool RoomBox::findSide(Vector4 origin, Vector4 end, const RoomBox& listener,
                       const PropagationScene& scene, math::RandomFloats& random) {
    const Vector4 latest = centre_ + heardSide_.value_or(Vector4());
    const auto seesOrigin = [&](Vector4 point) {
        return scene.isFree(offWall(point, latest), origin);
    };
    if (!heardSide_ || (!seesOrigin(latest) && !seesOrigin(anyPoint(random)))) {
        // What is out of sight gets to the listener by way of two walls.
        const auto reachesListener = [&](Vector4 point, Vector4 place) {
            return scene.isFree(offWall(listener.anyPoint(random), listener.centre_),
                                offWall(point, place));
        };
        const bool isInSight = scene.isFree(listener.centre_, origin);
        if (!isInSight && !reachesListener(end, origin)) return false;
        // Where both sides are heard they would take turns, so the last one stays.
        if (heardSide_) {
            if (scene.isFree(listener.centre_, latest)) return false;
            for (int way = 0; !isInSight && way < waysToLastSide; ++way)
                if (reachesListener(anyPoint(random), latest)) return false;
        }
        if (!heardSide_ || std::none_of(points_, points_ + filled_, seesOrigin)) {
            filled_ = next_ = 0;
            box = {};
        }
    }
    heardSide_ = origin - centre_;
    return true;
}

void RoomBox::addPoint(Vector4 point) {
    points_[next_] = point;
    next_ = next_ + 1 == pointCount ? 0 : next_ + 1;
    filled_ = std::min(filled_ + 1, pointCount);
}

} // namespace qeva
