#include "QEVAudio/QEVAudio_Listener.h"

#include <gtest/gtest.h>

namespace QevHQ {
namespace {

using Vector = QEV::Vector3<float>;

TEST(Listener, SeesTheWorldFromItsPlace) {
    Listener listener;
    listener.setOrientation({1, 2, 3}, {5, 0, 0}, {0, 0.1f, 0}); // facing x: z is on the left
    const Vector place{1, 2, 5};
    EXPECT_EQ(listener.transform(place, ListenerTransformMode::Position), (Vector{-2, 0, 0}));
    EXPECT_EQ(listener.transform(place, ListenerTransformMode::Offset), (Vector{0, 0, 2}));
    EXPECT_EQ(listener.transform(place, ListenerTransformMode::Direction), (Vector{-5, 2, 1}));
    EXPECT_EQ(listener.transform(place, ListenerTransformMode(3)), place);

    listener.reset();
    EXPECT_EQ(listener.transform(place, ListenerTransformMode::Position), place);
}

} // namespace
} // namespace QevHQ
