#include "scene/pairs/RoomBox.h"

#include "scene/PropagationScene.h"
#include "scene/TransducerSampling.h"
#include "scene/Tuning.h"

namespace qeva {

float RoomBox::retention(float dt) { return std::pow(0.01f, dt / tuning::roomBoxResponseTime); }

void RoomBox::update(const PropagationTransducer& transducer, const PropagationScene& scene,
                     math::RandomFloats& random, float retention) {
    do {
        const RayStart start = sampleStratified(transducer, stratum_, random);
        addPoint(start.position);
        math::GeometryRay ray;
        ray.origin = start.position;
        ray.direction = start.direction;
        ray.tMin = scene.rayOffset();
        if (scene.traceFirstHit(ray)) addPoint(start.position + start.direction * ray.tMax);
    } while (filled_ < pointCount);

    // Two boxes side by side, so that no comparison waits for the one before it.
    math::Range<math::Vector4> reached = math::emptyBox(), odd = reached;
    for (uint32_t i = 0; i < pointCount; i += 2) {
        grow(reached, {points_[i], points_[i]});
        grow(odd, {points_[i + 1], points_[i + 1]});
    }
    grow(reached, odd);

    if (maskBits((box.min == 0.0f) & (box.max == 0.0f)) == 0xF) box = reached;
    box.min += (reached.min - box.min) * (1.0f - retention);
    box.max += (reached.max - box.max) * (1.0f - retention);
}

void RoomBox::addPoint(math::Vector4 point) {
    points_[next_] = point;
    next_ = next_ + 1 == pointCount ? 0 : next_ + 1;
    filled_ = std::min(filled_ + 1, pointCount);
}

} // namespace qeva
