/*
 * Checks how a listener takes world positions and directions into its own frame, in which x is
 * right, y up and z ahead, and how it finds its sides from a forward and an up that needn't be
 * unit vectors or perpendicular.
 */
#include "QEVAudio/QEVAudio_Listener.h"

#include <gtest/gtest.h>

namespace QevHQ {
namespace {

using Vector = QEV::Vector3<float>;

TEST(Listener, SeesTheWorldFromItsPlace) {
    Listener listener;
    listener.setOrientation({1, 2, 3}, {5, 0, 0}, {0, 0.1f, 0}); // facing x: z is on the left
    // Seen from {1, 2, 3} this is {0, 0, 2}, which Offset returns unturned. Direction only turns:
    // z = 5 on the left becomes x = −5, and x = 1 ahead becomes z = 1. An unknown mode returns its
    // input.
    const Vector place{1, 2, 5};
    EXPECT_EQ(listener.transform(place, ListenerTransformMode::Position), (Vector{-2, 0, 0}));
    EXPECT_EQ(listener.transform(place, ListenerTransformMode::Offset), (Vector{0, 0, 2}));
    EXPECT_EQ(listener.transform(place, ListenerTransformMode::Direction), (Vector{-5, 2, 1}));
    EXPECT_EQ(listener.transform(place, ListenerTransformMode(3)), place);

    listener.reset();
    EXPECT_EQ(listener.transform(place, ListenerTransformMode::Position), place);
}

TEST(Listener, KnowsItsSidesWhereverItLooks) {
    // In the last two rows forward and up are parallel, so their cross product is zero and can't
    // give the right side.
    const struct {
        const char* what;
        Vector forward, up, onTheRight;
    } cases[] = {
        {"down, with the world's top", {0, -4, 3}, {0, 1, 0}, {1, 0, 0}},
        {"straight down", {0, -1, 0}, {0, 1, 0}, {1, 0, 0}},
        {"to the right, which is given as the top, too", {1, 0, 0}, {1, 0, 0}, {0, 0, -1}},
    };
    for (const auto& [what, forward, up, onTheRight] : cases) {
        Listener listener;
        listener.setOrientation({}, forward, up);
        const Vector heard = listener.transform(onTheRight, ListenerTransformMode::Direction);
        EXPECT_NEAR((heard - Vector{1, 0, 0}).length(), 0, 1e-6f) << what;
        EXPECT_EQ(listener.getRotationMatrix().up, up) << what;
    }
}

} // namespace
} // namespace QevHQ
