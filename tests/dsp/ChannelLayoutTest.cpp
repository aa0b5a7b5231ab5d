/*
 * Checks how ChannelLayout spreads a sound over loudspeakers and how the result is expressed in
 * spherical harmonics. Loudspeaker layouts need updatePanning before panDirection or convertToSH
 * gives anything, and again after a change of type; ambisonic layouts work without it. The later
 * tests convert layouts with convertToSH and compare the coefficients, or the signals they give,
 * with the expected gains.
 */
#include "dsp/ChannelLayout.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "dsp/ChannelLayoutSH.h"
#include "math/SphericalHarmonics.h"

namespace {

using qeva::ChannelLayout;
using qeva::ChannelLayoutSH;
using Type = ChannelLayout::Type;
using Direction = qeva::math::Vector<float, 3>;

/// In degrees; 0 is ahead, 90 on the left.
Direction horizontal(float azimuth) {
    // Ahead is -z and right is +x, so 90° gives (-1, 0, 0).
    const float a = azimuth * std::numbers::pi_v<float> / 180;
    return {-std::sin(a), 0, -std::cos(a)};
}

std::vector<float> pan(const ChannelLayout& layout, const Direction& direction) {
    // No valid gain is -1, so a channel that panDirection leaves out shows up in the comparison.
    std::vector<float> gains(layout.channelCount(), -1);
    EXPECT_TRUE(layout.panDirection(direction, gains.data()));
    return gains;
}

void expectNear(const std::vector<float>& actual, const std::vector<float>& expected,
                const std::string& what) {
    // Stops here when the sizes differ, since the loop reads both vectors at the same index.
    ASSERT_EQ(actual.size(), expected.size()) << what;
    for (size_t i = 0; i < actual.size(); ++i)
        EXPECT_NEAR(actual[i], expected[i], 1e-5) << what << ", channel " << i;
}

TEST(ChannelLayout, PansASoundOnALoudspeakerToItAlone) {
    // One of three channels has a direction, and it isn't of unit length, so panning may depend
    // neither on a second loudspeaker nor on the length.
    ChannelLayout lone(3);
    lone.channel(1).direction = {0.5f, 0.1f, 0.5f};
    for (ChannelLayout layout : {ChannelLayout(Type::Stereo, 0), ChannelLayout(Type::Binaural, 0),
                                 ChannelLayout(Type::Quad, 0), ChannelLayout(Type::Surround51, 0),
                                 ChannelLayout(Type::Surround71, 0), lone}) {
        ASSERT_TRUE(layout.updatePanning());
        for (size_t c = 0; c < layout.channelCount(); ++c) {
            const Direction& direction = layout.channel(c).direction;
            // A channel without a direction, such as the LFE, can't be aimed at; its gain must
            // still be 0 for the others.
            if (direction == Direction{}) continue;
            std::vector<float> alone(layout.channelCount());
            alone[c] = 1;
            EXPECT_EQ(pan(layout, direction), alone) << "type " << int(layout.type());
        }
    }
}

// The squares of the gains add up to 1. In 5.1, 350° is a third of the way from the centre to the
// right loudspeaker at 330°, so the gains are sin 30° = 0.5 and cos 30° = √0.75. Height is
// dropped, and stereo folds what is behind to the front.
TEST(ChannelLayout, PansBetweenLoudspeakersWithConstantPower) {
    const float half = std::sqrt(0.5f);
    const struct {
        const char* what;
        Type type;
        // 0 asks for the type's own number of channels.
        size_t channels;
        Direction direction;
        std::vector<float> gains;
    } cases[] = {
        {"stereo, ahead", Type::Stereo, 0, horizontal(0), {half, half}},
        {"stereo, behind and above", Type::Stereo, 0, {0, 3, 2}, {half, half}},
        {"stereo, straight up", Type::Stereo, 0, {0, 1, 0}, {0, 1}},
        {"5.1 at 15°", Type::Surround51, 0, horizontal(15), {half, 0, half, 0, 0, 0}},
        {"5.1 at 350°", Type::Surround51, 0, horizontal(350), {0, 0.5f, std::sqrt(0.75f), 0, 0, 0}},
        {"quad, behind", Type::Quad, 0, horizontal(180), {0, 0, half, half}},
        {"mono", Type::Mono, 0, horizontal(77), {1}},
        {"mono on the first of two channels", Type::Mono, 2, horizontal(77), {1, 0}},
    };
    for (const auto& c : cases) {
        ChannelLayout layout(c.type, c.channels);
        layout.updatePanning();
        expectNear(pan(layout, c.direction), c.gains, c.what);
    }
}

TEST(ChannelLayout, RefusesToPanWithoutLoudspeakers) {
    float gains[8] = {7};
    EXPECT_FALSE(ChannelLayout().updatePanning());
    EXPECT_FALSE(ChannelLayout().panDirection(horizontal(0), gains));
    EXPECT_FALSE(ChannelLayout(Type::Quad, 4).panDirection(horizontal(0), gains));
    EXPECT_EQ(gains[0], 7) << "nothing is written before the panning is known";

    ChannelLayout undirected(2);
    EXPECT_TRUE(undirected.updatePanning());
    // Panning is known here but no channel has a direction: the call fails, yet it clears the
    // gains, unlike the calls above.
    EXPECT_FALSE(undirected.panDirection(horizontal(0), gains));
    EXPECT_EQ(gains[0], 0);

    ChannelLayout shrunk(Type::Surround71, 8);
    shrunk.updatePanning();
    // The panning was worked out for eight channels and isn't updated for two. Writing by the old
    // channel numbers would run past the end of a caller's stereo gains.
    shrunk.setTypeAndChannels(Type::Stereo, 2);
    gains[2] = 7;
    EXPECT_FALSE(shrunk.panDirection(horizontal(135), gains));
    EXPECT_EQ(gains[2], 7) << "channels that are gone stay untouched";
}

TEST(ChannelLayout, AmbisonicChannelsTakeTheHarmonicsOfADirection) {
    // 6 and 410 channels end in the middle of an order. 410 needs order 20, which has 21² = 441
    // harmonics, the size of the arrays.
    for (size_t channels : {1, 4, 6, 410}) {
        float harmonics[441], gains[441] = {};
        SH::cartesian(20, 0.36f, 0.48f, 0.8f, harmonics);
        ChannelLayout(Type::SphericalHarmonics, channels).panDirection({0.36f, 0.48f, 0.8f}, gains);
        for (size_t c = 0; c < channels; ++c) EXPECT_NEAR(gains[c], harmonics[c], 1e-5) << c;
        EXPECT_EQ(gains[channels], 0) << "beyond " << channels << " channels";
    }
    // When no number is given, the layout is of first order, with 4 channels.
    EXPECT_EQ(ChannelLayout(Type::SphericalHarmonics, 0).channelCount(), 4u);
}

TEST(ChannelLayoutSH, AnAmbisonicLayoutPlaysItsOwnChannels) {
    const ChannelLayout layout(Type::SphericalHarmonics, 4);
    ChannelLayoutSH field;
    // Order 2 comes first, so that anything it leaves in field would show at order 1. Its 9
    // harmonics take rows of 12, and those the 4 channels lack must be 0.
    for (size_t order : {2, 1}) {
        ASSERT_TRUE(layout.convertToSH(order, field));
        EXPECT_EQ(field.order, order);
        EXPECT_EQ(field.coefficients.extent(1), order == 2 ? 12u : 4u);
        for (size_t c = 0; c < 4; ++c)
            for (size_t k = 0; k < field.coefficients.extent(1); ++k)
                EXPECT_EQ(field.coefficients.row(c)[k], k == c ? 1 : 0) << c << ", " << k;
    }
}

TEST(ChannelLayoutSH, UsesNoMoreOrdersThanThePanningNeeds) {
    ChannelLayout mono(Type::Mono, 2);
    ChannelLayoutSH field;
    EXPECT_FALSE(mono.convertToSH(5, field));
    EXPECT_EQ(field.channelCount(), 0u);

    mono.updatePanning();
    ASSERT_TRUE(mono.convertToSH(5, field));
    EXPECT_LE(field.order, 1u);
    // Two channels with rows of 4, whether the order is 0 or 1. The second channel is silent, so
    // its coefficients are 0.
    ASSERT_EQ(field.coefficients.size(), 8u);
    // The gain is 1 everywhere, and so is √4π × Y_0.
    for (size_t i = 0; i < 8; ++i)
        EXPECT_NEAR(field.coefficients[i], i == 0 ? std::sqrt(4 * std::numbers::pi) : 0, 1e-5) << i;
}

TEST(ChannelLayoutSH, PlaysASoundFromTheLoudspeakerInItsDirection) {
    ChannelLayout layout(Type::Surround71, 8);
    layout.updatePanning();
    ChannelLayoutSH field;
    ASSERT_TRUE(layout.convertToSH(5, field));
    // The loops below read 36 = 6² harmonics, which a lower order wouldn't have.
    ASSERT_EQ(field.order, 5u);
    for (size_t source = 0; source < 8; ++source) {
        const auto [x, y, z] = layout.channel(source).direction.elements;
        if (source == 3) continue; // the LFE
        float sound[36];
        SH::cartesian(5, x, y, z, sound);
        for (size_t c = 0; c < 8; ++c) {
            float signal = 0;
            // A loudspeaker's signal is the product of its row with the harmonics of the sound's
            // direction, summed.
            for (size_t k = 0; k < 36; ++k) signal += field.coefficients.row(c)[k] * sound[k];
            // Order 5 blurs the panning by about 30°.
            EXPECT_NEAR(signal, c == source ? 1 : 0, 0.25) << "from " << source << " on " << c;
        }
    }
}

} // namespace
