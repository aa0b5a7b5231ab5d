#include "PlainWorld.h"

namespace {

using testing::FloatNear;
using testing::Pointwise;

/// Leaves the shared reverb alone in the world's ears.
void mixInAlone(SoundWorld& world) {
    std::ranges::fill(world.left, 0.0f);
    std::ranges::fill(world.right, 0.0f);
    world.mixIn();
}

/// Clutter is a gain of −30 dB at 1 and changes nothing else, so only rounding is left.
TEST(BoxRooms, ReverberateLessWithClutter) {
    const auto reverberation = [](int32_t model, bool network, float clutter) {
        SoundWorld world;
        world.enable(qevAudioEnable_LateReverberation);
        qevAudio_Enable(world.context, qevAudioEnable_GenericReverberation, network);
        qevAudio_SetReflectionModel(world.context, model);
        qevAudio_SetDynamicRoomInterpSpeed(world.context, 0); // or the clock would move its walls
        const float bands[] = {clutter, clutter, clutter, clutter};
        EXPECT_EQ(qevAudio_SetRoomClutterFactor(world.context, bands), qevAudioSuccess);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
        for (int block = 0; block < 6; ++block) {
            world.render(0, signals::noise(1024).data());
            mixInAlone(world);
        }
        return signals::energy(world.left);
    };
    const struct {
        const char* what;
        int32_t model;
        bool network;
        float clutter, decibels;
    } cases[] = {
        {"convolution", qevAudioReflectionModel_StaticBox, false, 1, -30},
        {"network", qevAudioReflectionModel_StaticBox, true, 0.5f, -15},
        {"dynamic box", qevAudioReflectionModel_DynamicBox, false, 0.2f, -6},
    };
    for (const auto& [what, model, network, clutter, decibels] : cases) {
        const double left = reverberation(model, network, clutter);
        EXPECT_NEAR(10 * std::log10(left / reverberation(model, network, 0)), decibels, 0.01)
            << what;
    }
}

/// In such a field, Y has a third of the energy of W. So the ears, W + Y and W − Y, correlate by
/// (1 − ⅓) ÷ (1 + ⅓).
TEST(BoxRooms, ReverberateFromAllSidesInTheNetwork) {
    PlainWorld world(1024);
    world.enable(qevAudioEnable_LateReverberation);
    world.enable(qevAudioEnable_GenericReverberation);
    qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -2);
    world.render(0, signals::noise(1024).data());
    double both = 0, left = 0, right = 0;
    for (int block = 0; block < 20; ++block) {
        mixInAlone(world);
        both += std::inner_product(world.left.begin(), world.left.end(), world.right.begin(), 0.0);
        left += signals::energy(world.left);
        right += signals::energy(world.right);
    }
    EXPECT_NEAR(both / std::sqrt(left * right), 0.5, 0.1);
}

/// A box has 6 images of first order and 18 of second. From this place no two arrive together. The
/// loudest is that of the front wall, at 3.187 m: 128 samples after the direct sound, at 2.272 m.
TEST(BoxRooms, ReflectAClickAsOftenAsTheBounceCountSays) {
    const struct {
        int32_t count;
        bool late;
        int heard;
        uint32_t blockLength = 4096;
    } cases[] = {{0, false, 0}, {1, false, 1}, {7, false, 7},         {24, false, 24},
                 {5, true, 5},  {7, true, 6},  {24, false, 24, 48000}};
    for (const auto& [count, late, heard, blockLength] : cases) {
        SCOPED_TRACE(testing::Message()
                     << count << ", late reverberation: " << late << ", blocks of " << blockLength);
        PlainWorld world(blockLength);
        world.enable(qevAudioEnable_EarlyReflections);
        qevAudio_Enable(world.context, qevAudioEnable_LateReverberation, late);
        qevAudio_SetSharedReverbWetLevel(world.context, 0);
        EXPECT_EQ(qevAudio_SetReflectionBounceCount(world.context, count), qevAudioSuccess);
        qevAudio_SetAudioSourcePos(world.context, 0, 1, 0.4f, -2);
        world.click();
        mixInAlone(world);

        std::vector<int> arrivals;
        for (int i = 0; i < world.blockLength; ++i)
            if (!(std::abs(world.left[i] + world.right[i]) < PlainWorld::rounding))
                arrivals.push_back(i);
        EXPECT_THAT(arrivals, testing::SizeIs(heard));
        EXPECT_EQ(std::ranges::count(arrivals, 128), heard > 0);
    }
}

/// Only the wall on the right reflects, with a gain of −0.97 ÷ π. Its image lies 4 m, or 560
/// samples, behind the sound.
TEST(BoxRooms, ReflectFromTheirWallsAtOrder1AndFromEverywhereAtOrder0) {
    PlainWorld world(1024);
    world.enable(qevAudioEnable_EarlyReflections);
    const float bands[24] = {1, 1, 1, 1};
    qevAudio_SetAdvancedBoxRoomParametersUnity(world.context, true, bands, 8, 3, 5, 0, 0, 0);
    qevAudio_SetAudioSourceRange(world.context, 0, 100, 200); // nothing fades
    qevAudio_SetAudioSourcePos(world.context, 0, 2, 0, 0);
    const auto isReflection = [](float share) {
        std::vector<float> samples(1024);
        samples[560] = share * PlainWorld::headroom * -0.97f / std::numbers::pi_v<float>;
        return Pointwise(FloatNear(PlainWorld::rounding), samples);
    };
    const struct {
        int32_t order;
        float left, right;
    } cases[] = {{0, 0.5f, 0.5f}, {1, 0, 1}};
    for (const auto& [order, left, right] : cases) {
        EXPECT_EQ(qevAudio_SetAmbisonicReflectionOrder(world.context, order), qevAudioSuccess);
        world.click();
        mixInAlone(world);
        EXPECT_THAT(world.left, isReflection(left)) << "order " << order;
        EXPECT_THAT(world.right, isReflection(right)) << "order " << order;
    }
}

TEST(BoxRooms, KeepTheCentreThatTheyWereGiven) {
    SoundWorld world;
    const float bands[24] = {};
    for (const bool lockToListener : {false, true}) {
        const float x = lockToListener ? 4 : 1;
        qevAudio_SetAdvancedBoxRoomParametersUnity(world.context, lockToListener, bands, 8, 3, 5, x,
                                                   2, 3);
        qevAudioAdvancedBoxRoomParameters room{};
        EXPECT_EQ(qevAudio_GetAdvancedBoxRoomParameters(world.context, &room), qevAudioSuccess);
        EXPECT_THAT((std::array{room.centreX, room.centreY, room.centreZ}),
                    testing::ElementsAre(x, 2, 3))
            << "locked: " << lockToListener;
    }
}

} // namespace
