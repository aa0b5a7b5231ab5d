/*
 * Builds the direct part of an impulse response with PairResponse and measures its level, timing
 * and shape. setDirect says what arrives from where, giveEars and turnHead set up the listener,
 * and build returns harmonics or two ears from the state at that moment. Sound reaches the ears
 * either through harmonics or, for a point, by interpolation in an HRTF. Several tests build an
 * expected response first, then change the state and compare, so the order of these calls matters.
 */
#include <gmock/gmock.h>

#include "ir/PairResponse.h"

using namespace qeva;
using math::Vector4;
using Channels = PairResponse::Channels;

namespace {

const Vector4 right(1, 0, 0);

// Energy is already a square, hence 10 and not 20. Silence gives minus infinity.
double levelOf(const signals::Samples& response) {
    return 10 * std::log10(signals::energy(response));
}

// Finds the first of the highest samples by signed value, so a negative peak doesn't count.
long peakOf(const signals::Samples& response) {
    return std::ranges::max_element(response) - response.begin();
}

// Magnitudes have no phase, so the time of an impulse can survive only in the delays of the set.
HRTF asMagnitudes(const HRTF& taps) {
    HRTF magnitudes;
    HRTF::ThreadLocalData scratch;
    taps.convertDomainInternal(magnitudes, HRTF::Domain::Magnitude, HRTF::Phase::Minimum, scratch);
    return magnitudes;
}

} // namespace

TEST(DirectPressure, IsOnePulseInHarmonics) {
    PairResponse r;
    r.setDirect({{3, right}, {1, -right}}, false, 1);
    const signals::Samples pulse = r.build(1)[0];
    // √4 × the mean harmonics, which are (0.28209, 0, 0, −0.24430).
    for (double hertz = 40; hertz < 20000; hertz *= 1.2)
        EXPECT_NEAR(r.gainAt(pulse, hertz), 0.56419, 0.0005) << hertz;
    Channels expected(9, signals::Samples(1024));
    expected[0] = pulse;
    // Harmonic 3 follows x. The opposite directions cancel in part, (3 − 1) / 4 = 0.5, which
    // leaves −0.24430 / 0.28209 = −0.866 of the pulse.
    std::ranges::transform(pulse, expected[3].begin(), [](float x) { return -0.86602f * x; });
    EXPECT_LT(relativeError(r.build(9), expected), 2e-5);

    // A delay of 99.9 samples is cut to 99, not rounded to 100.
    r.pair.asyncDirectIR.delayOffset = 99.9f / 44100;
    expected.resize(1);
    expected[0].insert(expected[0].begin(), 99, 0.0f);
    EXPECT_LT(relativeError(r.build(1), expected), 2e-5);
}

/// The lower the lowest edge between two bands, the longer it rings.
TEST(DirectPressure, KeepsItsBassAtAllBandCountsAndSampleRates) {
    for (const uint32_t bands : {4, 8, 12}) {
        for (const float rate : {16000.0f, 48000.0f, 192000.0f}) {
            PairResponse r({bands, 1, rate});
            // An energy of 4 gives √4 × 0.28209 = 0.564 in the first harmonic.
            r.setDirect({{4, right}}, false, 1);
            const signals::Samples pulse = r.build(1)[0];
            for (const double hertz : {30, 50, 65, 84, 130, 176, 300})
                EXPECT_NEAR(r.gainAt(pulse, hertz), 0.564, 0.006) << bands << " " << rate;
        }
    }
}

TEST(DirectPressure, KeepsTheOtherBandsBesideASilentOne) {
    PairResponse r;
    // The lower three bands add up to 3 + 1 = 4, the top one to almost nothing.
    r.setDirect({{{3, 3, 3, 1e-20f}, right}, {{1, 1, 1, 0}, -right}}, false, 1);
    const Channels ir = r.build(4);
    // A division by the silent band or its logarithm would show here as infinity or NaN.
    for (const signals::Samples& channel : ir) EXPECT_TRUE(std::isfinite(signals::energy(channel)));
    const auto decibelsAt = [&](double hertz) {
        return 20 * std::log10(r.gainAt(ir[0], hertz) / 0.564);
    };
    EXPECT_NEAR(decibelsAt(84), 0, 0.1);
    EXPECT_NEAR(decibelsAt(369), 0, 0.1);
    // Of the three frequencies this is the nearest to the silent band, and the slope towards it
    // already costs 1.7 dB.
    EXPECT_NEAR(decibelsAt(1625), -1.7, 0.1);

    // The same downwards.
    r.setDirect({{{0, 4, 4, 4}, right}}, false, 1);
    EXPECT_NEAR(r.gainAt(r.build(1)[0], 1625), 0.564, 0.01);

    r.setDirect({{0, right}}, false, 1);
    // Silence in all bands must give exact zeros.
    EXPECT_EQ(r.build(4), Channels(4, signals::Samples(1024)));
}

TEST(DirectPressure, SoundsAlikeByEitherWayToTheEars) {
    PairResponse r;
    r.giveEars();
    for (const bool isPoint : {false, true}) {
        SCOPED_TRACE(isPoint);
        // The pass before leaves the head rolled, so each one starts by setting it back.
        r.turnHead({});
        r.setDirect({{1, right}}, isPoint);
        const Channels fromRight = r.build(2);
        EXPECT_NEAR(levelOf(fromRight[0]), -9.0, 0.2);
        // Channel 1 is the right ear, about 14 dB louder than the left for a sound from the right.
        EXPECT_NEAR(levelOf(fromRight[1]), 5.1, 0.2);

        // Energies add up, not amplitudes.
        r.setDirect({{0.5f, right}, {0.5f, right}}, isPoint);
        // √(0.5 + 0.5) is 1, where a sum of amplitudes would be 2 × √0.5 = 1.41, or 3 dB more.
        EXPECT_LT(relativeError(r.build(2), fromRight), 1e-5);

        // A head that is rolled to its left hears the right from below.
        const float cosine = std::sqrt(0.75f), sine = 0.5f;
        r.setDirect({{1, {cosine, -sine, 0}}}, isPoint);
        const Channels fromBelow = r.build(2);
        // In these axes the right is (cosine, −sine, 0), just where the upright head heard the
        // sound before.
        r.turnHead({{cosine, sine, 0}, {-sine, cosine, 0}, {0, 0, 1}});
        r.setDirect({{1, right}}, isPoint);
        EXPECT_LT(relativeError(r.build(2), fromBelow), 1e-4);
    }
}

TEST(DirectPressure, ComesFromMinusZAtADistanceOf0) {
    PairResponse r;
    r.giveEars();
    // This head has the world's −z at its right, so the test can tell the world's −z from the
    // head's own front.
    r.turnHead({{0, 0, -1}, {0, 1, 0}, {1, 0, 0}});
    r.setDirect({{1, {0, 0, -1}}}, true);
    const Channels expected = r.build(2);
    r.setDirect({{1, right}}, true);
    // At this distance the direction given, right, no longer counts.
    r.pair.asyncDirectIR.minDistance = 0;
    EXPECT_LT(relativeError(r.build(2), expected), 1e-5);
}

TEST(DirectPressure, PlaysASetAtTheContextsRateAndWithItsDelays) {
    const HRTF taps = impulseSet(128, {40, 60});
    HRTF harmonics;
    HRTF::ThreadLocalData scratch;
    ASSERT_TRUE(asMagnitudes(taps).convertToSH(
        harmonics, {.method = HRTF::SHConversion::Method::LeastSquares, .order = 2}, scratch));

    for (const HRTF& set : {taps, asMagnitudes(taps), harmonics}) {
        SCOPED_TRACE(testing::Message() << int(set.domain()) << int(set.representation()));
        PairResponse r({4, 1, 24000});
        r.giveEars(&set);
        r.setDirect({{4, right}}, true);
        const Channels ir = r.build(2);
        // The impulses are 20 taps apart in the set and 10 samples at 24000 Hz, half the set's
        // rate.
        EXPECT_NEAR(peakOf(ir[1]) - peakOf(ir[0]), 10, 1);
        for (const signals::Samples& ear : ir) EXPECT_NEAR(r.gainAt(ear, 2000), 2, 0.05);
    }
}

TEST(DirectPressure, CutsALongSetToOneTransform) {
    const HRTF set = impulseSet(2048, {300, 1500});
    PairResponse r({4, 1, 48000});
    r.giveEars(&set, 0);
    r.setDirect({{4, right}}, true, 0);
    const Channels ir = r.build(2);
    // The impulse at 300 fits into the transform and keeps its energy of 4. The one at 1500 is cut
    // off, and its ear must stay wholly silent, with nothing wrapped round to the start.
    EXPECT_EQ(signals::onset(ir[0]), 300u);
    EXPECT_NEAR(signals::energy(ir[0]), 4, 0.001);
    EXPECT_EQ(signals::energy(ir[1]), 0);
}

TEST(DirectPressure, TakesHarmonicsWhereASetCannotBeInterpolated) {
    std::vector<HRTF::Direction> directions;
    for (int s = 0; s < 36; ++s) {
        // Steps of 10° in the plane y = 0. Points in one plane enclose no space around the head to
        // interpolate in.
        const float angle = float(s) * std::numbers::pi_v<float> / 18;
        directions.push_back({std::cos(angle), 0, std::sin(angle)});
    }
    HRTF ring = silentSet(directions, 128);
    for (size_t s = 0; s < 36; ++s)
        ring.editShell(0).filter(0, s)[40] = ring.editShell(0).filter(1, s)[60] = 1;

    PairResponse r({4, 1, 24000});
    r.giveEars(&ring);
    r.setDirect({{4, right}}, false);
    const Channels expected = r.build(2);
    r.setDirect({{4, right}}, true);
    // A difference of exactly 0 shows that the point took the same way through harmonics as the
    // build before.
    EXPECT_EQ(relativeError(r.build(2), expected), 0);
}

TEST(DirectPressure, InterpolatesTheBuiltInSetInPlaceOfAnUnusableOne) {
    PairResponse r;
    r.setDirect({{1, right}}, true);
    r.giveEars();
    const Channels expected = r.build(2);
    // One channel can't serve two ears, so the built-in set stays in use. The sound set above
    // still applies.
    const HRTF oneEar = impulseSet(32, {3});
    r.giveEars(&oneEar);
    EXPECT_EQ(relativeError(r.build(2), expected), 0);
}
