#pragma once

#include <optional>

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
    ///
    /// The sphere of a door's sound reaches through the door, and that of a footstep through the
    /// floor. Given the listener's room, a source lies on the side that is heard there. Finding it
    /// takes about 20 to 120 rays the first time. A quarter of the full updates look again, so that
    /// later ones cast 1.5 to 2 rays on average, and now and then up to 300.
    void update(const PropagationTransducer& transducer, const PropagationScene& scene,
                math::RandomFloats& random, float retention, const RoomBox* listener = nullptr,
                bool full = true);

    /// All zeros stand for no estimate.
    math::Range<math::Vector4> box;

private:
    static constexpr uint32_t pointCount = 40;

    bool findSide(math::Vector4 origin, math::Vector4 end, const RoomBox& listener,
                  const PropagationScene& scene, math::RandomFloats& random);
    void addPoint(math::Vector4 point);
    math::Vector4 anyPoint(math::RandomFloats& random) const {
        return points_[uint32_t(random.next() * float(filled_))];
    }

    /// A ring of the rays' origins and hits.
    math::Vector4 points_[pointCount];
    uint32_t next_ = 0;
    uint32_t filled_ = 0;
    uint32_t stratum_ = 0;

    math::Vector4 centre_; ///< the transducer's
    /// From there to the last ray's origin on the side that is heard, once that is known.
    std::optional<math::Vector4> heardSide_;
};

} // namespace qeva
