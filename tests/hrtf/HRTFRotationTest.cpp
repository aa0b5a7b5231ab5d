/*
 * Turns sets with rotate() and checks that the turned set gives in a direction what the original
 * gives in that direction as seen from the new axes. seen() does this change of coordinates
 * independently of rotate(). Harmonic sets are compared by evaluating both, sampled sets by
 * looking at where each sample went.
 */
#include "hrtf/HarmonicSets.h"

using namespace qeva;
using Axes = math::MatrixN<float, 3, 3>;

namespace {

// All three axes are skew, so any confusion between them, or between a rotation and its inverse,
// shows.
constexpr float u = 0.8660254f; // √¾
// Each row is one axis of the head. The rows have length 1, stand at right angles, and the third
// is the cross product of the first two, so this is a rotation without a mirror image.
constexpr Axes axes = {{0.0f, 0.8f, -0.6f, 0.5f, 0.6f * u, 0.8f * u, u, -0.3f, -0.4f}};

/// The direction as a head with these axes sees it.
HRTF::Direction seen(const HRTF::Direction& d) {
    // Projects d onto each axis. The first axis itself, (0, 0.8, −0.6), becomes (1, 0, 0).
    HRTF::Direction result;
    for (size_t axis = 0; axis < 3; ++axis)
        result[axis] =
            axes[3 * axis] * d[0] + axes[3 * axis + 1] * d[1] + axes[3 * axis + 2] * d[2];
    return result;
}

TEST(HRTFRotation, HarmonicsTurnWithTheAxes) {
    for (const size_t order : {0, 1, 3, 9}) {
        const HRTF original = randomHarmonicSet(order, HRTF::Domain::LogMagnitude);
        HRTF turned;
        ASSERT_TRUE(original.rotate(turned, axes));
        for (const HRTF::Direction& d : evenDirections(2))
            for (const int k : {-1, 0, 16})
                for (const size_t ear : {0, 1})
                    EXPECT_NEAR(atDirection(turned, ear, k, d),
                                atDirection(original, ear, k, seen(d)), 1e-4)
                        << order;
    }
}

TEST(HRTFRotation, DirectionsTurnWithTheAxes) {
    const Directions directions = evenDirections(2);
    HRTF original(1, 3, 48000.0f, HRTF::Representation::Sampled, HRTF::Domain::Magnitude), turned;
    // Without a shell there is nothing to turn, which counts as a failure.
    EXPECT_FALSE(original.rotate(turned, axes));
    HRTF::Shell& shell = addSampledShell(original, directions);
    // Each sample carries its own number, so the checks below can tell whether samples were
    // swapped or blended.
    for (size_t s = 0; s < directions.size(); ++s)
        *shell.filter(0, s) = shell.delays.row(0)[s] = float(s);
    ASSERT_TRUE(original.rotate(turned, axes));
    for (size_t s = 0; s < directions.size(); ++s) {
        EXPECT_EQ(*turned.shell(0).filter(0, s), float(s));
        EXPECT_EQ(turned.shell(0).delays.row(0)[s], float(s));
        // The directions turn the opposite way to seen(), so applying it has to lead back to where
        // the sample was.
        const HRTF::Direction back = seen(turned.shell(0).directions[s]);
        for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(back[i], directions[s][i], 1e-6);
    }
}

TEST(HRTFRotation, RefusesOrdersThatItCantTurn) {
    HRTF set = randomHarmonicSet(20, HRTF::Domain::Time), output = randomHarmonicSet(1, {});
    EXPECT_FALSE(set.rotate(output, axes));
    EXPECT_EQ(output.shellCount(), 1u);
}

} // namespace
