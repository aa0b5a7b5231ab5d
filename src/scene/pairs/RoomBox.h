#pragma once

#include "geometry/Range.h"
#include "math/Random.h"

namespace qeva {

class PropagationScene;
struct PropagationTransducer;

/// The room that a source or a listener is in, for a scene that knows nothing of rooms: the box
/// around the points that its latest rays have reached, smoothed over time. In the open it shrinks
/// to the transducer itself.
class RoomBox {
public:
    /// The share of the old box that is left after so many seconds.
    static float retention(float dt);

    /// Casts 20 to 40 rays the first time, and one ever after.
    void update(const PropagationTransducer& transducer, const PropagationScene& scene,
                math::RandomFloats& random, float retention);

    /// All zeros stand for no estimate.
    math::Range<math::Vector4> box;

private:
    static constexpr uint32_t pointCount = 40;

    void addPoint(math::Vector4 point);

    /// A ring of the rays' origins and hits.
    math::Vector4 points_[pointCount];
    uint32_t next_ = 0;
    uint32_t filled_ = 0;
    uint32_t stratum_ = 0;
};

} // namespace qeva
