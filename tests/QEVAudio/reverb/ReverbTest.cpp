/*
 * Runs the whole reverb on a context whose room the tests change between blocks. From the room's
 * size and reflectance the reverb picks a built-in response and a length for it. The tests see
 * this in two ways: tailSamples() tells the length that is in effect, and play() sums up the
 * energy that reaches each ear. A new room shows only after a further process(), so even tests
 * that need no sound play silent blocks.
 */
#include "QEVAudio/reverb/Reverb.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "QEVAudio/QEVAudio_HRTFContext.h"

namespace QevHQ {
namespace {

constexpr int kBlock = 1024;

Room cube(float metres, float reflectance) {
    Room room;
    room.width = room.height = room.depth = metres;
    room.reflectance.fill(reflectance);
    // Bands of 1 leave the damping to the reflectance alone.
    for (Room::Bands& bands : room.bandReflectance) bands.fill(1.0f);
    return room;
}

class ReverbTest : public testing::Test {
protected:
    explicit ReverbTest(int sampleRate = 48000) {
        context.sampleRate = sampleRate;
        context.blockLength = kBlock;
        // The context has to be complete, data sets included, before the reverb is built from it.
        context.dataSets.init(sampleRate);
        context.room = cube(40.0f, 0.97f);
        reverb.emplace(context);
    }

    struct Energy {
        double left = 0.0, right = 0.0;
    };
    /// Of as many blocks. Each gets the same noise.
    Energy play(int blocks, float level) {
        Energy energy;
        for (int block = 0; block < blocks; ++block) {
            // A fresh generator with its default seed gives each block the same noise, so the
            // energies of two runs can be compared.
            std::minstd_rand random;
            Samples input(kBlock), left(kBlock), right(kBlock);
            for (float& sample : input) {
                sample = level * std::uniform_real_distribution<float>(-1.0f, 1.0f)(random);
            }
            reverb->process(input.data(), left.data(), right.data(), kBlock);
            const auto square = [](const Samples& signal) {
                // The initial value of 0.0 makes the sum a double.
                return std::inner_product(signal.begin(), signal.end(), signal.begin(), 0.0);
            };
            energy.left += square(left);
            energy.right += square(right);
        }
        return energy;
    }

    // Declared before the reverb, so that it is destroyed after it.
    HRTFContext context;
    std::optional<Reverb> reverb;
};

TEST_F(ReverbTest, ReverberatesLikeThePlace) {
    // Lengths in samples at 24 kHz: 109 and 55 partitions of 1024, or 4.7 and 2.3 s.
    constexpr int forest = 109 * 1024, garage = 55 * 1024;
    // The copies are made before the ceiling, reflectance[2], is taken out of open, and so they
    // start closed.
    Room open = cube(40.0f, 0.97f), almostOpen = open, openByBands = open, noWallsByBands = open;
    Room high = open, furnished = cube(3.0f, 0.9f);
    open.reflectance[2] = 0.04f;
    almostOpen.reflectance[2] = 0.06f;
    openByBands.bandReflectance[2].fill(0.0f);
    for (Room::Bands& bands : noWallsByBands.bandReflectance) bands.fill(0.0001f);
    high.height = 150.0f;
    furnished.width = 8.0f;
    const struct {
        const char* name;
        Room room;
        int length;
    } cases[] = {
        {"closed", cube(40.0f, 0.97f), garage},
        {"open", open, forest},
        {"open by bands", openByBands, forest},
        {"almost open", almostOpen, garage},
        {"high", high, forest},
        {"without walls", cube(40.0f, 0.0001f), 0},
        {"without walls by bands", noWallsByBands, 0},
        {"absorbs everything", Room(), 0},
        // 0.16 × 72 m³ ÷ 114 m² ÷ −ln(0.9 ÷ 0.97), less what the air takes, is 1.3 s.
        {"furnished", furnished, 31 * 1024},
    };
    for (const auto& [name, room, length] : cases) {
        // After a reset, the next room's response is there at once instead of fading in.
        reverb->reset();
        context.room = room;
        play(1, 0.0f);
        // The response counts double at the host's rate, and 2048 samples of latency come on top,
        // even for a length of 0.
        EXPECT_EQ(reverb->tailSamples(), 2 * length + 2048) << name;
    }
}

TEST_F(ReverbTest, FollowsTheDynamicRoomButNotEveryWhim) {
    Room& open = context.roomAnalyzer.room;
    open = cube(40.0f, 0.97f);
    open.reflectance[2] = 0.0f;
    play(1, 0.0f);
    const int garage = reverb->tailSamples();
    context.hasDynamicRoom = true;
    // 14 blocks are 0.3 s in the open room, and the 100 that follow are 2.1 s back in the closed
    // one.
    play(14, 0.0f);
    context.hasDynamicRoom = false;
    play(100, 0.0f);
    EXPECT_EQ(reverb->tailSamples(), garage);
    context.hasDynamicRoom = true;
    play(1, 0.0f);
    // The tail covers both responses during a fade, so the longer one counts from its first block.
    EXPECT_GT(reverb->tailSamples(), garage) << "fades in";
    context.hasDynamicRoom = false;
    play(50, 0.0f); // for a second
    EXPECT_GT(reverb->tailSamples(), garage) << "fades out";
    play(50, 0.0f);
    EXPECT_EQ(reverb->tailSamples(), garage);
}

TEST_F(ReverbTest, RingsAsLongInARoomThatIsEnteredGradually) {
    const auto lengthAfter = [&](int blocks) {
        reverb->reset();
        context.room = cube(40.0f, 0.97f);
        play(20, 0.0f);
        for (int block = 1; block <= blocks; ++block) {
            // The last step has way = 1 exactly, so each walk ends in the same room as the jump in
            // a single block.
            const float way = float(block) / float(blocks);
            context.room = cube(std::lerp(40.0f, 3.0f, way), std::lerp(0.97f, 0.6f, way));
            play(1, 0.0f);
        }
        // 4.3 s for fades to finish.
        play(200, 0.0f);
        return reverb->tailSamples();
    };
    // Up to the 0.05 s that aren't followed, or a partition and a half.
    for (const int blocks : {20, 50, 70})
        EXPECT_NEAR(lengthAfter(blocks), lengthAfter(1), 4 * 1024) << blocks;
}

TEST_F(ReverbTest, ForgetsOldSoundOnReset) {
    play(10, 0.1f);
    reverb->reset();
    const Energy energy = play(10, 0.0f);
    EXPECT_EQ(energy.left + energy.right, 0.0);
}

TEST_F(ReverbTest, WetLevelIsAGain) {
    const double whole = play(20, 0.1f).left;
    reverb->reset();
    context.sharedReverbWetLevel = 0.5f;
    // Half the amplitude is a quarter of the energy.
    EXPECT_NEAR(play(20, 0.1f).left / whole, 0.25, 1e-3);
}

class ReverbAt44100Test : public ReverbTest {
protected:
    ReverbAt44100Test() : ReverbTest(44100) {}
};

TEST_F(ReverbAt44100Test, IsAsLoudAndLongAsAt48000) {
    // A second fixture at 48 kHz to compare with. TestBody() is pure virtual in testing::Test and
    // needs a body, though it isn't run.
    struct : ReverbTest {
        void TestBody() override {}
        using ReverbTest::play, ReverbTest::reverb;
    } other;
    const double here = play(60, 0.1f).left, usual = other.play(60, 0.1f).left;
    EXPECT_NEAR(10 * std::log10(here / usual), 0, 1);
    EXPECT_EQ(reverb->tailSamples(), other.reverb->tailSamples());
}

class ReverbAt32000Test : public ReverbTest {
protected:
    ReverbAt32000Test() : ReverbTest(32000) {}
};

TEST_F(ReverbAt32000Test, IsSilentAndSaysSoOnce) {
    // Neither another room nor the reset below may print the message again.
    testing::internal::CaptureStdout();
    for (const float metres : {40.0f, 20.0f, 10.0f}) {
        context.room = cube(metres, 0.9f);
        const Energy energy = play(40, 0.1f);
        EXPECT_EQ(energy.left + energy.right, 0.0);
    }
    reverb->reset();
    play(1, 0.1f);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "checkIR: \nQevHQ::OladConvolver::checkIR( ParkingGarage ): incompatible IR "
              "format!\n");
}

TEST_F(ReverbTest, RingsInBothEarsAndDies) {
    // The latency of 2048 samples is two blocks, which is why nothing is heard yet.
    const Energy before = play(2, 0.1f);
    EXPECT_EQ(before.left + before.right, 0.0);
    const Energy early = play(24, 0.0f), late = play(24, 0.0f);
    EXPECT_GT(early.left, 0.0);
    EXPECT_NEAR(early.left / early.right, 1.0, 0.5);
    // Half a second takes it down by some 15 dB.
    EXPECT_NEAR(std::log10(early.left / late.left), 1.5, 0.5);
    // The response rings for 2 × 55 blocks, of which 48 have been played. Four more cover the
    // latency with some to spare, and then the output is exactly zero.
    play(2 * 55 - 48 + 4, 0.0f);
    const Energy after = play(10, 0.0f);
    EXPECT_EQ(after.left + after.right, 0.0);
}

} // namespace
} // namespace QevHQ
