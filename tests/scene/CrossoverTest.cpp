/*
 * Checks the filters that split sound into bands by their responses in single frequency bins, and
 * the noise that is kept beside them. The noise grows on demand: a longer piece must begin with
 * the shorter one, and a fixed seed must give the same samples in each context.
 */
#include "scene/Crossover.h"

#include <gmock/gmock.h>

#include "engine/TestScene.h"

namespace {

using namespace qeva;
using testing::FloatNear;
using testing::Pointwise;

/// 1024 × the magnitude of each band's response in a bin.
std::vector<float> magnitudes(const Crossover& crossover, size_t bin) {
    const size_t bands = crossover.bandCount();
    // A bin takes up 2 × bands floats: first the real parts of all bands, then their imaginary
    // parts.
    const float* real = crossover.bandResponses() + 2 * bin * bands;
    std::vector<float> result;
    for (size_t band = 0; band < bands; ++band)
        result.push_back(1024 * std::hypot(real[band], real[bands + band]));
    return result;
}

TEST(Crossover, FollowsItsContextsSampleRate) {
    TestScene t;
    // The reference is held across the change of sample rate, so it shows that the same object is
    // updated in place.
    const Crossover& crossover = t.syncCopy().crossover;
    // Bin 18 is 775.2 Hz, and the two middle bands meet at 774.6 Hz.
    EXPECT_THAT(magnitudes(crossover, 18),
                Pointwise(FloatNear(1e-4f), {0.0013f, 0.4967f, 0.4982f, 0.0012f}));
    qevAudio_SetSampleRate(t.context, 88200);
    // At twice the rate a bin is twice as wide, so bin 9 lies where bin 18 was, and the magnitudes
    // should stay the same.
    EXPECT_THAT(magnitudes(crossover, 9),
                Pointwise(FloatNear(2e-3f), {0.0013f, 0.4967f, 0.4982f, 0.0012f}));
}

TEST(Crossover, LetsEachBandPeakAtItsCentre) {
    for (size_t count : {8, 12}) {
        const FrequencyBands bands(count, 40, 15000);
        Crossover crossover;
        crossover.update(bands, 48000, false);
        // Bins are 46.875 Hz apart, which is coarse for bands that begin at 40 Hz. The lowest
        // third is left out.
        for (size_t band = count / 3; band < count; ++band) {
            const auto heard = magnitudes(crossover, std::lround(bands[band].centre / 46.875f));
            EXPECT_EQ(size_t(std::ranges::max_element(heard) - heard.begin()), band) << count;
        }
    }
}

TEST(Crossover, RepeatsItsNoiseWithAFixedSeedAndKeepsItWhileItGrows) {
    const std::vector<float> beginning{-0.525967f, -0.669380f, -0.735663f};
    TestScene t;
    auto& crossover = const_cast<Crossover&>(t.syncCopy().crossover);

    crossover.growNoise(100, 4);
    // Asks for less than there is, which must not shrink the noise: the size stays at 4 × 512 +
    // 100 = 2148.
    crossover.growNoise(0, 1);
    ASSERT_EQ(crossover.noise().size(), 2148u);
    const std::vector<float> first(crossover.noise().begin(), crossover.noise().end());
    EXPECT_THAT(std::vector(&first[0], &first[3]), Pointwise(FloatNear(1e-6f), beginning));

    crossover.growNoise(100000, 9);
    const std::span<const float> noise = crossover.noise();
    // 9 is rounded up to 12 here, while the 4 above stayed as it was.
    ASSERT_EQ(noise.size(), 12u * 512 + 100000);
    EXPECT_TRUE(std::ranges::equal(first, noise.first(first.size())));
    double squares = 0;
    for (float sample : noise) squares += sample * sample;
    // The mean square of noise spread evenly from −1 to 1 is 1 ÷ 3.
    EXPECT_NEAR(squares / double(noise.size()), 1.0 / 3, 0.005);

    TestScene seededLater(InternalSettings::defaults);
    // The flag comes after the context was created, and still leads to the same sequence from its
    // beginning.
    seededLater.setFlag(qevAudioContextFlag_FixedRandomSeed, true);
    seededLater.update();
    auto& later = const_cast<Crossover&>(seededLater.syncCopy().crossover);
    later.growNoise(0, 1);
    EXPECT_TRUE(std::ranges::equal(later.noise(), noise.first(later.noise().size())));

    Crossover unseeded;
    unseeded.update(t.syncCopy().bands, 44100, false);
    unseeded.growNoise(0, 1);
    EXPECT_FALSE(std::ranges::equal(unseeded.noise().first(3), noise.first(3)));
}

} // namespace
