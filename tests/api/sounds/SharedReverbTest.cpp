/*
 * Mixes an ambisonic field into ears that already hold samples, and checks the result against a
 * sum worked out by hand.
 */
#include "PlainWorld.h"

namespace {

/// The field's channels follow each other; only the ears take turns.
TEST(SharedReverb, AddsTheApplicationsFieldToInterleavedEars) {
    constexpr int frames = 64;
    for (const bool isTraced : {false, true}) {
        PlainWorld world(frames);
        world.enable(qevAudioEnable_EarlyReflections);
        qevAudioAudioGeometry* empty = nullptr;
        // In the second turn the world has a geometry without a shape, and the sum must stay the
        // same.
        if (isTraced) qevAudio_CreateAudioGeometry(world.context, &empty);
        const std::vector<float> field = signals::noise(4 * frames);
        std::vector<float> stereo = signals::noise(2 * frames, 2), expected = stereo;
        for (int i = 0; i < frames; ++i) {
            const float w = field[i], y = field[frames + i];
            // Of the four channels only the first two enter: w = 0.4 and y = 0.2 add 0.3 on the
            // left and 0.1 on the right, times the headroom.
            expected[2 * i] += PlainWorld::headroom * (w + y) / 2;
            expected[2 * i + 1] += PlainWorld::headroom * (w - y) / 2;
        }

        uint32_t status = 0;
        EXPECT_EQ(qevAudio_MixInSharedReverbAndInterleavedAmbi(world.context, field.data(), &status,
                                                               stereo.data()),
                  qevAudioSuccess);
        EXPECT_TRUE(status & qevAudioStatus_Rendered);
        EXPECT_THAT(stereo, testing::Pointwise(testing::FloatNear(PlainWorld::rounding), expected))
            << "traced: " << isTraced;
    }
}

} // namespace
