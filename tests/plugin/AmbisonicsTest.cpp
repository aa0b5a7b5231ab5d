/*
 * Takes ambisonic streams from the layer, renders fields of known content through them and looks
 * at the stereo output. The fixture fills that output with nines beforehand, so silence has to be
 * written to be seen. Streams taken with takeSlot() are noted by the fixture and freed after the
 * test, as the layer's state is shared by the whole process.
 */
#include "LayerTest.h"
#include "plugin/ScriptEntryPoints.h"

namespace {

using testing::Each;
using Slot = XAQAmbisonicInstance;

class AmbisonicStreams : public LayerTest {
protected:
    // The sum of the squares, so that samples of opposite signs don't cancel out and pass for
    // silence.
    static float energy(const std::vector<float>& samples) {
        float sum = 0;
        for (const float sample : samples) sum += sample * sample;
        return sum;
    }
};

TEST_F(AmbisonicStreams, HaveEightSlotsOfFirstOrderAndOneOfAHigher) {
    EXPECT_FALSE(takeSlot(1)); // there is no context
    ASSERT_EQ(initialise(), 0);
    int index;
    for (int i = 0; i < 8; ++i) {
        EXPECT_EQ(XAQ_GetAmbisonicInstanceIndex(takeSlot(1), &index), 0);
        EXPECT_EQ(index, i);
    }
    Slot* slot = nullptr;
    // The ninth stream of first order is refused, although the place for a higher order is still
    // free.
    EXPECT_EQ(XAQ_GetAvailableAmbisonicInstance(&slot, 1), qevAudioError_AllocationFailed);

    Slot* const higher = takeSlot(3);
    EXPECT_EQ(XAQ_GetAmbisonicInstanceIndex(higher, &index), 0);
    // −1 tells the stream of higher order from the eight numbered ones.
    EXPECT_EQ(index, -1);
    // There is one place for all higher orders, so a stream of third order also keeps out one of
    // second.
    EXPECT_EQ(XAQ_GetAvailableAmbisonicInstance(&slot, 2), qevAudioError_AllocationFailed);
    EXPECT_EQ(XAQ_FreeAmbisonicInstance(higher), 0);
    for (const int order : {-1, 0, 9})
        EXPECT_EQ(XAQ_GetAvailableAmbisonicInstance(&slot, order), qevAudioError_InvalidParam);
    EXPECT_FALSE(slot);
    // Once freed, the same place serves another order.
    EXPECT_EQ(takeSlot(2), higher);
}

TEST_F(AmbisonicStreams, KeepTheirSlotsWhenTheContextIsRebuilt) {
    ASSERT_EQ(initialise(), 0);
    Slot* const first = takeSlot(1);
    Slot* const higher = takeSlot(2);
    // Nine channels are what second order needs, (2 + 1)². The stream of first order reads just
    // the start of it.
    const std::vector<float> field(9 * frames, 0.1f);
    XAQ_DeleteSpatializerContext();
    EXPECT_EQ(XAQ_SpatializeAmbisonicInterleaved(first, field.data(), stereo.data()),
              qevAudioError_InvalidParam);
    EXPECT_THAT(stereo, Each(0));

    // The new context has blocks of half the length, and the streams taken before must work with
    // it as they are.
    ASSERT_EQ(initialise(4, frames / 2), 0);
    for (Slot* const slot : {first, higher}) {
        EXPECT_EQ(XAQ_SpatializeAmbisonicInterleaved(slot, field.data(), stereo.data()), 0);
        EXPECT_GT(energy(stereo), 0);
    }
    // Both streams are still held, so a new one of first order is another, and there is none of a
    // higher order.
    EXPECT_NE(takeSlot(1), first);
    EXPECT_FALSE(takeSlot(2));
}

TEST_F(AmbisonicStreams, SoundAsNewWhateverTheirLastHolderDid) {
    ASSERT_EQ(initialise(), 0);
    std::vector<float> fromTheLeft(4 * frames);
    fromTheLeft[0] = fromTheLeft[1] = 1;
    // Leaves the stream turned and set to mono when it is freed. The next holder must get neither
    // these settings nor the tail of the earlier sound.
    const auto heard = [&] {
        Slot* const slot = takeSlot(1);
        EXPECT_EQ(XAQ_SpatializeAmbisonicInterleaved(slot, fromTheLeft.data(), stereo.data()), 0);
        XAQ_SetAmbisonicSourceVectors(slot, 0, 0, 1, 0, 1, 0);
        XAQ_SetAmbisonicRenderMode(slot, qevAudioAmbisonicRenderMode_Mono);
        XAQ_FreeAmbisonicInstance(slot);
        return stereo;
    };
    const std::vector<float> first = heard();
    EXPECT_EQ(heard(), first);
}

/// A voice that plays a field isn't rendered itself.
TEST_F(AmbisonicStreams, KeepTheirVoicesInUse) {
    ASSERT_EQ(initialise(), 0);
    XAQSpatializerInstance* const voice = XAQ_GetAvailableSpatializerInstance();
    voice->ambisonic = takeSlot(1);
    const std::vector<float> field(4 * frames, 0.1f);
    XAQ_SpatializeAmbisonicInterleaved(voice->ambisonic, field.data(), stereo.data());
    EXPECT_EQ(voice->state, XAQSpatializerInstance::Processed);
}

/// Scripts pass numbers that nothing uses, before and after those that count.
TEST_F(AmbisonicStreams, HaveTheOrderAndTheChannelsThatAScriptNames) {
    ASSERT_EQ(initialise(), 0);
    Slot *first = nullptr, *second = nullptr;
    EXPECT_EQ(BRYK_GetAvailableAmbisonicInstance(&first), 0);
    Slot* const returned = DYX_CreateAmbisonicStream(rate, 2, frames, &second);
    // These were not taken with takeSlot(), so they are listed here for the fixture to free.
    slots = {first, returned};
    ASSERT_TRUE(first && second);
    EXPECT_EQ(second, returned);

    // Of a third-order field, each stream hears the channels up to its own order.
    const auto hears = [&](Slot* slot, int channel) {
        std::vector<float> field(16 * frames);
        field[channel] = 1;
        // Drops what is left of the impulse before, which could otherwise be heard in a channel
        // that should be silent.
        XAQ_ResetAmbisonicInstance(slot);
        EXPECT_EQ(DYX_ProcessAmbisonicStreamInterleaved(slot, field.data(), stereo.data(), 1, 16),
                  0);
        return energy(stereo) > 0;
    };
    // First order has (1 + 1)² = 4 channels, 0 to 3, and second order has 9, 0 to 8. Each pair of
    // checks looks at the last channel that counts and the one after it.
    EXPECT_TRUE(hears(first, 3));
    EXPECT_FALSE(hears(first, 4));
    EXPECT_TRUE(hears(second, 8));
    EXPECT_FALSE(hears(second, 9));
}

TEST_F(AmbisonicStreams, ArriveInStereoPairsToo) {
    ASSERT_EQ(initialise(), 0);
    std::vector<float> field(4 * frames), firstPair(2 * frames), secondPair(2 * frames);
    // Channels 0 and 1 of each frame go to the first pair, 2 and 3 to the second. For example, i =
    // 6 is channel 2 of frame 1, and lands in secondPair[2].
    for (int i = 0; i < 4 * frames; ++i) {
        field[i] = float(i % 7);
        (i % 4 < 2 ? firstPair : secondPair)[i / 4 * 2 + i % 2] = field[i];
    }
    std::vector<float> whole(2 * frames);
    // Each way of rendering gets a stream of its own, so neither hears the tail of the other.
    EXPECT_EQ(XAQ_SpatializeAmbisonicInterleaved(takeSlot(1), field.data(), whole.data()), 0);
    BRYK_SpatializeAmbisonicInterleavedStereoPairs(takeSlot(1), firstPair.data(), secondPair.data(),
                                                   0, stereo.data());
    EXPECT_EQ(stereo, whole);
    // Two silent outputs would be equal as well.
    EXPECT_GT(energy(stereo), 0);
}

} // namespace
