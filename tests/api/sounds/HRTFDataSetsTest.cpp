/*
 * Checks how a context takes HRTF data sets from files, and how sounds with a radius are heard
 * through a set's harmonics. A set is written to a temporary file, loaded under an index and heard
 * only once that index is chosen, while index 0 brings back the built-in one. Refused loads are
 * tried with no memory, with a directory as the path and with no place left for another set.
 */
#include "PlainWorld.h"
#include "QEVAudio/hrtf/HRTFDataSetFile.h"
#include "api/sounds/SoundContext.h"
#include "platform/AllocationCount.h"
#include "platform/TemporaryFile.h"

namespace {

using testing::FloatNear;
using testing::Not;
using testing::Pointwise;

TEST(HRTFDataSets, AreHeardFromTheirFileOnceTheyAreChosen) {
    SoundWorld world(256);
    const TemporaryFile file;
    ASSERT_EQ(QevHQ::writeHRTFDataSet(file.path(), PlainHRTF().set, SoundWorld::rate), 0);
    int32_t index = 0;
    EXPECT_EQ(qevAudio_LoadHRTFDataSet(world.context, file.path(), &index), qevAudioSuccess);

    // The reset drops what earlier blocks have left in the sound. Without it the last comparison,
    // which is exact, could not hold.
    const auto heard = [&] {
        qevAudio_ResetAudioSource(world.context, 0);
        qevAudio_SetAudioSourcePos(world.context, 0, 0, 0, -5);
        world.render(0, signals::impulse(256).data());
        return world.left;
    };
    std::vector<float> bareClick(256);
    // The head's radius is 10.92 samples, and 10.92 · π/2 is 17.15, which rounds to 17.
    bareClick[17] = PlainWorld::headroom; // after π/2 radii of the head
    const auto isBareClick = Pointwise(FloatNear(PlainWorld::rounding), bareClick);

    const std::vector<float> builtIn = heard();
    EXPECT_THAT(builtIn, Not(isBareClick));
    EXPECT_EQ(qevAudio_SetHRTFDataSetIndex(world.context, index), qevAudioSuccess);
    EXPECT_THAT(heard(), isBareClick);
    // Or the leak checker would complain of the file's image.
    [[maybe_unused]] static const void* volatile keptForGood;
    // This has to be read while the file's set is still the chosen one. Being static, the pointer
    // still reaches the image when the process ends.
    keptForGood = world.context->shared.dataSets.dataSet().hrirs;
    EXPECT_EQ(qevAudio_SetHRTFDataSetIndex(world.context, 0), qevAudioSuccess);
    EXPECT_EQ(heard(), builtIn);
}

/// The leak checker sees whether the image of a file goes with a refusal.
TEST(HRTFDataSets, LeaveNothingOfAFileThatIsRefused) {
    const PlainWorld world;
    const TemporaryFile file;
    ASSERT_EQ(QevHQ::writeHRTFDataSet(file.path(), world.set, SoundWorld::rate), 0);
    int32_t index = 0;
    const auto load = [&](const std::string& path) {
        return qevAudio_LoadHRTFDataSet(world.context, path.c_str(), &index);
    };
    {
        // The call is written out here because `load` takes a std::string, which might itself need
        // memory during the shortage.
        const MemoryShortage shortage(0);
        EXPECT_EQ(qevAudio_LoadHRTFDataSet(world.context, file.path(), &index),
                  qevAudioError_AllocationFailed);
    }
    EXPECT_EQ(load(testing::TempDir()), qevAudioError_Unknown);
    // Registers the set until the context refuses it. The file after that is sound, but finds no
    // place.
    while (!qevAudio_RegisterHRTFDataSet(world.context, &world.set, &index)) {
    }
    EXPECT_EQ(load(file.path()), qevAudioError_OperationFailed);
}

/// Their settings hold for the whole process.
class SoundsWithARadius : public testing::Test {
protected:
    // Runs after each test, even one that an ASSERT has cut short, so later tests find harmonics
    // enabled at order 8.
    ~SoundsWithARadius() override {
        qevAudio_SetHRTFModeSphericalHarmonicsEnabled(1);
        qevAudio_SetHRTFSphericalHarmonicsOrder(8);
    }
};

/// A sphere on the right, with a half-angle of 30°, keeps 1 − (1 − cos 30°) ÷ 3 of the first order.
TEST_F(SoundsWithARadius, AreHeardByAsManyHarmonicsAsTheApplicationWants) {
    constexpr float kept = 0.95534f;
    const struct {
        int32_t enabled, order;
        float left, right;
    } cases[] = {
        {1, 0, 0.5f, 0.5f},
        {0, 1, 1, 1}, // like a point
        {1, 1, 0.5f - 0.5f * kept, 0.5f + 0.5f * kept},
    };
    // A radius of 2 at a distance of 4 gives the 30°, as sin 30° = 2/4. Order 0 leaves only ½ W
    // for both ears. Order 1 adds Y, which makes 0.0223 on the left and 0.9777 on the right.
    for (const auto& [enabled, order, left, right] : cases) {
        SCOPED_TRACE(testing::Message() << "enabled: " << enabled << ", order " << order);
        PlainWorld world;
        EXPECT_EQ(qevAudio_SetHRTFModeSphericalHarmonicsEnabled(enabled), qevAudioSuccess);
        EXPECT_EQ(qevAudio_SetHRTFSphericalHarmonicsOrder(order), qevAudioSuccess);
        qevAudio_SetAudioSourcePos(world.context, 0, 4, 0, 0);
        qevAudio_SetAudioSourceRadius(world.context, 0, 2);
        world.click();
        EXPECT_NEAR(PlainWorld::gainOf(world.left), left, 1e-4f); // the numbers have five digits
        EXPECT_NEAR(PlainWorld::gainOf(world.right), right, 1e-4f);
    }
}

} // namespace
