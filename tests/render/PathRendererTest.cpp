/*
 * Sends signals through a BandRing and a PathRenderer and checks the gains, delays and fades of
 * the paths that come out. A test reports its paths with setDirect and setReflection, then closes
 * the update with fadeUnreported, which lets reflections that were not reported again fade out.
 * Paths::play then writes each block to the ring and renders from it. Ring and paths keep their
 * state between calls, so a test can change paths in the middle of a sound.
 */
#include "render/PathRenderer.h"

#include <gmock/gmock.h>

#include "render/Signals.h"

using namespace qeva;
using namespace signals;
using math::Vector4;

namespace {

/// A direct path with two harmonics, and reflections with one.
struct Paths {
    explicit Paths(size_t bands = 4)
        : ring(FrequencyBands(bands, 40, 15000), rate, 0.2f, 1024),
          renderer({bands, 2, 1, {rate, 0.2f, 0.005f}, 0.02f}),
          scratch(bands) {}

    Samples play(const Samples& input, size_t block = 1024, size_t harmonic = 0) {
        Samples output;
        for (size_t first = 0; first < input.size(); first += block) {
            const size_t frames = std::min(block, input.size() - first);
            // The field is cleared for each block, and the ring is written before rendering
            // because a path without delay reads the very frames of this block.
            field.silence(2, frames);
            ring.write(&input[first], frames);
            renderer.render(ring, field, scratch);
            output.insert(output.end(), field.channel(harmonic), field.channel(harmonic) + frames);
        }
        return output;
    }

    BandRing ring;
    PathRenderer renderer;
    PathRenderer::Scratch scratch;
    AudioBuffer field;
};

const Vector4 allBands[6] = {1.0f, 1.0f, 1.0f, 1.0f, 1.0f, 1.0f};

/// The crossover lets a constant through its lowest band, so what comes out are the gains.
const Samples constant(9600, 1.0f);

TEST(PathRenderer, WeightsEachBand) {
    const struct {
        Vector4 gains;
        // The sine lies mostly in two neighbouring bands: 0.730 + 0.262 is nearly the 0.997 of all
        // four.
        double amplitude;
    } cases[] = {{{0, 0, 1, 0}, 0.730}, {{0, 1, 0, 0}, 0.262}, {{1, 1, 1, 1}, 0.997}};
    for (const auto& [gains, expected] : cases) {
        Paths paths;
        paths.renderer.setReflection(1, {0.01f, 0, &gains});
        EXPECT_NEAR(amplitude(paths.play(sine(24000))), expected, 0.001);
    }
}

/// Each band of each harmonic has its own gain, and the sum is worked out from the crossover.
TEST(PathRenderer, SumsPathsAndBandsInEveryHarmonic) {
    constexpr size_t bands = 12;
    using BandVector = math::SIMDArray<float, bands>;
    const Samples input = noise(24000), values = noise(3 * bands, 2);
    BandVector gains[3];
    for (size_t i = 0; i < values.size(); ++i) gains[i / bands][i % bands] = values[i];

    MultibandCrossover<float, bands> crossover;
    crossover.setBands(FrequencyBands(bands, 40, 15000), rate);
    MultibandCrossover<float, bands>::State state;
    std::vector<BandVector> split(input.size());
    crossover.split(input.data(), input.size(), state, split.data());

    for (const size_t harmonic : {0, 1}) {
        Paths paths(bands);
        // The pointer leads to two harmonics in a row, gains[0] and gains[1], of three groups of
        // four bands each. The reflection has one harmonic, gains[2].
        paths.renderer.setDirect({0, 0, gains[0].groups}, true);
        paths.renderer.setReflection(1, {0.125f, 0, gains[2].groups});
        const Samples output = paths.play(input, 333, harmonic);
        // 0.125 s are 6000 frames; before that the reflection has no input to repeat.
        for (size_t n = 6000; n < input.size(); ++n) {
            const float reflected = harmonic == 0 ? sum(split[n - 6000] * gains[2]) : 0;
            ASSERT_NEAR(output[n], sum(split[n] * gains[harmonic]) + reflected, 1e-5f) << n;
        }
    }
}

TEST(PathRenderer, GlidesToANewDelayAtHalfAPerCent) {
    // On a slope of 1 in each frame, the output tells the delay.
    Samples slope(11 * 1024);
    // Starting at −10240 brings the last 2048 values, the ones compared, close to zero, where
    // floats are finest.
    for (size_t n = 0; n < slope.size(); ++n) slope[n] = float(n) - 10 * 1024;
    Paths moved, still;
    for (Paths* paths : {&moved, &still}) {
        paths->renderer.setReflection(1, {0.01f, 0, allBands});
        paths->play({slope.begin(), slope.end() - 2048});
    }
    moved.renderer.setReflection(1, {0.02f, 0, allBands});
    const Samples rest(slope.end() - 2048, slope.end());
    const Samples late = moved.play(rest), early = still.play(rest);

    // Dividing by the slope of the path that stays put cancels the gain of the bands and leaves
    // frames of delay.
    const float perFrame = (early[1524] - early[524]) / 1000;
    // Half a per cent of 1024 frames is 5.12 frames, or 0.10667 ms. The whole way of 480 frames
    // would take 96000.
    for (const size_t n : {200, 700, 1024})
        EXPECT_NEAR((early[n] - late[n]) / perFrame / rate, 0.10667e-3f * float(n) / 1024, 1e-6f);
}

TEST(PathRenderer, AReflectionThatHasJumpedIsHeardAtItsNewDelay) {
    const struct {
        float from, to;
        size_t heardAfter; ///< frames
    } cases[] = {
        {0.09f, 0.18f, 8640}, {0.18f, 0.09f, 4320}, {0.09f, 0.105f, 4320 + 5}, {0.09f, 9, 9600}};
    for (const auto& [from, to, heardAfter] : cases) {
        Paths paths;
        paths.renderer.setReflection(1, {from, 0, allBands});
        paths.play(Samples(9600));
        // The second update repeats the delay and must not start another jump. While the old place
        // fades out and the new one fades in, the reflection counts as two paths.
        for (int update = 0; update < 2; ++update) {
            paths.renderer.setReflection(1, {to, 0, allBands});
            paths.renderer.fadeUnreported();
            EXPECT_LE(paths.renderer.pathCount(), 2u);
            paths.play(Samples(960));
        }
        EXPECT_EQ(paths.renderer.pathCount(), 1u);
        EXPECT_NEAR(onset(paths.play(impulse(12000)), 0, 1e-3f), heardAfter, 30)
            << from << ", " << to;
    }
}

TEST(PathRenderer, AReflectionThatHasJumpedDoesNotFallBack) {
    Paths paths;
    for (const float delay : {0.1f, 0.121f, 0.119f}) { // the first still fades out
        paths.renderer.setReflection(1, {delay, 0, allBands});
        paths.renderer.fadeUnreported();
        // A quarter of the fade of 960 frames, so the path at 0.1 s is still sounding when the
        // third delay arrives. That one has to join the path at 0.121 s.
        paths.play(Samples(240));
    }
    paths.play(Samples(960));
    // The limits take in 0.119 and 0.121 s, at 5712 and 5808 frames, but not the 4800 of the first
    // delay.
    EXPECT_NEAR(onset(paths.play(impulse(12000)), 0, 1e-3f), 0.12 * rate, 60);
}

TEST(PathRenderer, FadesInAndOutInStraightLinesHoweverTheBlocksAreCut) {
    for (const size_t block : {50, 512, 1024}) {
        Paths paths;
        const float full = [&] {
            Paths steady;
            steady.renderer.setDirect({0, 0, allBands}, true);
            return steady.play(constant).back();
        }();
        // Fills the ring with the constant first, so that the fade alone shapes what follows.
        paths.play(constant);

        paths.renderer.setReflection(7, {0.001f, 0, allBands});
        paths.renderer.fadeUnreported();
        const Samples in = paths.play(constant, block);
        // Nothing was reported since the last call, so the reflection starts to fade out.
        paths.renderer.fadeUnreported();
        const Samples out = paths.play(constant, block);
        for (size_t n = 0; n < 2000; ++n) {
            // Gains take a step every four frames.
            const float line = std::min(float(n) / 960, 1.0f);
            ASSERT_NEAR(in[n] / full, line, 4.0f / 960) << block << ", " << n;
            ASSERT_NEAR(out[n] / full, 1 - line, 4.0f / 960) << block << ", " << n;
        }
        EXPECT_EQ(paths.renderer.pathCount(), 0u);
    }
}

TEST(PathRenderer, TakesAFadingPathUpWhereItIs) {
    Paths paths;
    paths.renderer.setDirect({0, 0, allBands}, true);
    paths.renderer.setReflection(1, {0, 0, allBands}); // no key is the direct path's
    paths.renderer.fadeUnreported();
    const float both = paths.play(constant).back();

    paths.renderer.fadeUnreported(); // the direct path stays until it is lost
    // The reflection is halfway through its fade of 960 frames: (1 + 0.5) ÷ 2 = 0.75.
    EXPECT_NEAR(paths.play(Samples(480, 1.0f)).back() / both, 0.75f, 0.005f);
    paths.renderer.setReflection(1, {0, 0, allBands});
    paths.renderer.loseDirect();
    paths.renderer.fadeUnreported();
    const Samples output = paths.play(constant);
    // The reflection climbs again from 0.5 while the direct path falls from 1, so the sum goes on
    // from 0.75 without a jump. A reflection that began anew from 0 would give 0.5 here.
    EXPECT_NEAR(output.front() / both, 0.75f, 0.005f);
    EXPECT_NEAR(output.back() / both, 0.5f, 0.005f);
    EXPECT_EQ(paths.renderer.pathCount(), 1u);
}

TEST(PathRenderer, PlaysTheLatestReflectionsAfterManyUpdatesWithoutARead) {
    Paths paths;
    for (uint32_t update = 0; update < 100; ++update) {
        for (uint32_t i = 0; i < 4; ++i)
            paths.renderer.setReflection(4 * update + i + 1, {0.001f * float(update), 0, allBands});
        paths.renderer.fadeUnreported();
    }
    // Reflections that were never rendered have nothing to fade out, so the 396 older ones must
    // not pile up. The last four have a delay of 0.099 s, which is 4752 frames.
    EXPECT_EQ(paths.renderer.pathCount(), 4u);
    EXPECT_NEAR(onset(paths.play(impulse(6000))), 4752, 1);
}

} // namespace
