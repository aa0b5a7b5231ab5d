/*
 * Checks that ChannelLayoutSH::rotate turns the harmonics of directions as if the directions
 * themselves had been turned. pointingTo builds layouts from known directions, and the turned
 * layout is compared with one built from the transformed directions.
 */
#include "dsp/ChannelLayoutSH.h"

#include <gmock/gmock.h>

#include "math/Directions.h"
#include "math/SphericalHarmonics.h"

namespace {

using namespace qeva;
using math::Vector4;
using testing::FloatNear;
using testing::Pointwise;

/// Each row is the harmonics of a direction.
ChannelLayoutSH pointingTo(const std::vector<Vector4>& directions, size_t order) {
    ChannelLayoutSH layout;
    layout.resize(directions.size(), order);
    // Rows can be longer than their harmonics, and valuesOf compares the padding too, so it has to
    // hold zeros.
    std::fill_n(layout.coefficients.data(), layout.coefficients.size(), 0.0f);
    for (size_t c = 0; c < directions.size(); ++c) {
        const Vector4 d = directions[c];
        SH::cartesian(int(order), d.x(), d.y(), d.z(), layout.coefficients.row(c));
    }
    return layout;
}

std::vector<float> valuesOf(const ChannelLayoutSH& layout) {
    return {layout.coefficients.data(), layout.coefficients.data() + layout.coefficients.size()};
}

TEST(ChannelLayoutSH, TurnsWithTheHead) {
    math::RandomFloats random(3);
    const auto draw = [&] {
        return normalize(Vector4(random.next() - 0.5f, random.next() - 0.5f, random.next() - 0.5f));
    };
    // From the highest order down, so that what a smaller one leaves in its padding would show.
    ChannelLayoutSH turned;
    for (size_t order = 6; order-- > 0;) {
        for (int round = 0; round < 10; ++round) {
            // Normalizing the cross product makes y a unit vector at right angles to x. With
            // cross(x, y) as the third axis, the basis is a pure rotation.
            const Vector4 x = draw(), y = normalize(cross(x, draw())), s = draw(), t = draw();
            const math::AffineTransform::Basis axes{x, y, cross(x, y)};
            const auto expected = pointingTo({axes.transform(s), axes.transform(t)}, order);

            // The lower of the two orders counts, whichever it is.
            const bool isLimited = round % 2;
            // Even rounds limit the order by the layout and odd rounds by the argument. Reusing
            // turned keeps the memory of earlier rounds in play.
            pointingTo({s, t}, isLimited ? 5 : order).rotate(axes, isLimited ? order : 5, turned);
            EXPECT_EQ(turned.order, order);
            EXPECT_THAT(valuesOf(turned), Pointwise(FloatNear(1e-4f), valuesOf(expected))) << order;
        }
    }
}

TEST(ChannelLayoutSH, RaisesItsRightSideWhenTheHeadRollsToTheLeft) {
    const float cos = std::sqrt(0.75f), sin = 0.5f;
    ChannelLayoutSH turned;
    // A roll of 30° takes the right side (1, 0, 0) to (0.866, 0.5, 0). The expected values are
    // 0.28209 for order 0, then -0.4886 times y, z and x.
    pointingTo({{1, 0, 0}}, 1).rotate({{cos, sin, 0}, {-sin, cos, 0}, {0, 0, 1}}, 1, turned);
    EXPECT_THAT(valuesOf(turned),
                Pointwise(FloatNear(1e-5f), {0.28209f, -0.24430f, 0.0f, -0.42314f}));
}

} // namespace
