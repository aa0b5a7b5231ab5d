/*
 * Checks the conversions between interleaved samples and separate channels, and between angles and
 * positions, mostly by going there and back. The buffer tests need a context, as the conversions
 * to and from left and right take no length and go by its block of 32 frames. The angles need
 * none.
 */
#include "LayerTest.h"
#include "plugin/XaqUtil.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;

class Buffers : public LayerTest {};

TEST_F(Buffers, ChangeBetweenChannelsAndFrames) {
    ASSERT_EQ(initialise(4, 32), 0);
    for (const int channels : {1, 2, 6}) {
        // The −1 marks places in the output that are never written: with six channels, the last
        // four of each frame.
        std::vector<float> input(32 * channels), output(32 * channels, -1.0f), left(32), right(32);
        for (size_t i = 0; i < input.size(); ++i) input[i] = float(i);
        XAQ_InterleavedToLR(input.data(), channels, left.data(), right.data());
        EXPECT_EQ(left[31], 31 * channels);
        // Mono input goes to both sides. Otherwise the right side is the second channel: with six,
        // 31 · 6 + 1 = 187.
        EXPECT_EQ(right[31], channels == 1 ? 31 : 31 * channels + 1);
        XAQ_LRToInterleaved(left.data(), right.data(), output.data(), channels);
        for (size_t i = 0; i < input.size(); ++i)
            EXPECT_EQ(output[i], i % channels < 2 ? input[i] : -1) << i;
    }

    float a[] = {1, 2}, b[] = {3, 4}, interleaved[4];
    float* channels[] = {a, b};
    EXPECT_EQ(XAQ_ChannelsToInterleaved(channels, 2, 2, interleaved), 0);
    EXPECT_THAT(interleaved, ElementsAre(1, 3, 2, 4));
    // Spoils one value in each channel, so that the copy back has to restore them.
    a[0] = b[1] = 0;
    EXPECT_EQ(XAQ_InterleavedToChannels(interleaved, channels, 2, 2), 0);
    EXPECT_THAT(a, ElementsAre(1, 2));
    EXPECT_THAT(b, ElementsAre(3, 4));
    EXPECT_EQ(XAQ_InterleavedToChannels(interleaved, channels, 1, 2), qevAudioError_InvalidParam);
}

TEST(Angles, CountToTheRightOfStraightAheadAndUp) {
    // A quarter of a turn in radians.
    constexpr float quarter = 1.5707964f;
    const struct {
        float distance, azimuth, elevation, x, y, z;
    } places[] = {
        {2, 0, 0, 0, 0, -2},
        {2, quarter, 0, 2, 0, 0},
        {3, -quarter / 2, 0, -2.1213202f, 0, -2.1213202f},
        {1, quarter, quarter, 0, 1, 0},
    };
    // Straight ahead is negative z. The third place lies 45° to the left, so x and z are both −3 ·
    // sin 45° = −2.1213.
    for (const auto& place : places) {
        float x, y, z, distance, azimuth, elevation;
        XaqUtil::SphericalToCartesian(place.distance, place.azimuth, place.elevation, &x, &y, &z);
        EXPECT_THAT((std::vector{x, y, z}),
                    ElementsAre(FloatNear(place.x, 1e-6f), FloatNear(place.y, 1e-6f),
                                FloatNear(place.z, 1e-6f)));
        // Straight up, x and z are both 0 and don't settle the azimuth. The last place expects a
        // quarter turn there.
        XaqUtil::CartesianToSpherical(place.x, place.y, place.z, &distance, &azimuth, &elevation);
        EXPECT_THAT((std::vector{distance, azimuth, elevation}),
                    ElementsAre(FloatNear(place.distance, 1e-6f), FloatNear(place.azimuth, 1e-6f),
                                FloatNear(place.elevation, 1e-6f)));
    }
}

} // namespace
