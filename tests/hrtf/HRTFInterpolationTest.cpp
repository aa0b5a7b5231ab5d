/*
 * Asks sets for the filters and delays of both ears in one direction and compares them with values
 * that can be worked out by hand. Sampled sets go through interpolate(), which blends the samples
 * around the direction and the shells around the distance; harmonic sets also go through
 * interpolateSH(), which takes the weights of the harmonics from the caller. Results land in a
 * Heard, whose filling of −7 shows what was never written. Further tests cover output in other
 * domains, reuse of scratch memory, silence in logarithms and requests that must return 0.
 */
#include <array>
#include <cmath>
#include <limits>

#include "hrtf/HarmonicSets.h"
#include "platform/CountingAllocator.h"

using namespace qeva;
using Domain = HRTF::Domain;
using Interpolation = HRTF::Interpolation;
using Phase = HRTF::Phase;

namespace {

constexpr float silence = -std::numeric_limits<float>::infinity();
constexpr float nan = std::numeric_limits<float>::quiet_NaN();

// Corners of eight triangles, one per octant. addNumberedShell() counts them from 1 in this order,
// so (1, 0, 0) is 1 and (0, 0, −1) is 6.
const Directions octahedron = {{1.0f, 0.0f, 0.0f},  {0.0f, 1.0f, 0.0f},  {0.0f, 0.0f, 1.0f},
                               {-1.0f, 0.0f, 0.0f}, {0.0f, -1.0f, 0.0f}, {0.0f, 0.0f, -1.0f}};

/// What two ears hear, with room for a filter in any domain.
struct Heard {
    // No test expects −7 as a result, so a −7 that remains means that nothing was written there.
    Heard() {
        for (auto& ear : ears) ear.fill(-7.0f);
    }

    std::array<std::array<float, 256>, 2> ears;
    // These point into this very object. A copy would still point to the ears of the original, so
    // a Heard has to stay where it was made.
    float* outputs[2] = {ears[0].data(), ears[1].data()};
    float delays[2] = {-7.0f, -7.0f};
};

/// Each value and delay of a shell is its radius times 1 + its sample's number; twice that in the
/// second ear.
void addNumberedShell(HRTF& set, float radius, const Directions& directions) {
    HRTF::Shell& shell = set.editShell(set.addShell(radius, directions.size()));
    std::copy(directions.begin(), directions.end(), shell.directions.begin());
    for (size_t ear = 0; ear < 2; ++ear) {
        for (size_t s = 0; s < directions.size(); ++s) {
            // At radius 2, the third sample is 2 · 3 · 1 = 6 in the first ear and 2 · 3 · 2 = 12
            // in the second, so a mix-up of shells, samples or ears changes the number.
            const float value = radius * float((s + 1) * (ear + 1));
            std::fill_n(shell.filter(ear, s), set.valuesPerFilter(), value);
            // Sets in some domains, such as time, have no delays to fill.
            if (set.hasDelays()) shell.delays.row(ear)[s] = value;
        }
    }
}

TEST(HRTFInterpolation, BlendsTheDirectionsAround) {
    HRTF set(2, 100, 48000.0f, HRTF::Representation::Sampled, Domain::Magnitude);
    addNumberedShell(set, 1.0f, octahedron);
    const struct {
        HRTF::Direction direction;
        // In an octahedron, the weights are the sizes of the coordinates divided by their sum.
        // (−2, 5, −3) lies between samples 4, 2 and 6, which gives (2 · 4 + 5 · 2 + 3 · 6) / 10 =
        // 3.6, and is nearest to sample 2. The squares of 1e30 and 3e30 overflow a float, so the
        // length of the last direction can't be found by simply squaring.
        float blend, nearest;
    } cases[] = {
        {{1.0f, 0.0f, 0.0f}, 1.0f, 1.0f},    {{0.0f, 0.0f, -0.2f}, 6.0f, 6.0f},
        {{0.5f, 0.25f, 0.25f}, 1.75f, 1.0f}, {{-2.0f, 5.0f, -3.0f}, 3.6f, 2.0f},
        {{0.0f, -1e30f, 3e30f}, 3.5f, 3.0f},
    };
    for (const auto& c : cases) {
        for (const auto& [how, value] :
             {std::pair(Interpolation::Blend, c.blend), {Interpolation::Nearest, c.nearest}}) {
            Heard heard;
            // 100 taps are padded to 128 for the transform, which makes 65 magnitudes. Index 65 is
            // the first that must stay untouched.
            ASSERT_EQ(set.interpolate(Domain::Magnitude, Phase::Minimum, how, c.direction,
                                      heard.outputs, heard.delays, nullptr),
                      65u);
            for (const size_t ear : {0, 1}) {
                for (const size_t k : {0, 31, 64})
                    EXPECT_NEAR(heard.ears[ear][k], value * float(ear + 1), 1e-4);
                EXPECT_EQ(heard.ears[ear][65], -7.0f);
                EXPECT_NEAR(heard.delays[ear], value * float(ear + 1), 1e-4);
            }
        }
    }
}

TEST(HRTFInterpolation, CrossesOverFromShellToShell) {
    HRTF set(2, 8, 48000.0f, HRTF::Representation::Sampled, Domain::Magnitude);
    for (const float radius : {1.0f, 2.0f, 4.0f}) addNumberedShell(set, radius, octahedron);
    // All shells agree that a value is as large as its distance.
    const struct {
        // Between two shells the blend is linear in the distance: 1.25 takes ¾ of 1 and ¼ of 2.
        // Inside the innermost shell and outside the outermost, that shell alone counts, so 0.1
        // gives 1 and 9 gives 4.
        float distance, value;
    } cases[] = {{0.1f, 1.0f}, {1.0f, 1.0f}, {1.25f, 1.25f}, {3.0f, 3.0f}, {4.0f, 4.0f}, {9, 4}};
    for (const auto& c : cases) {
        Heard heard;
        EXPECT_EQ(set.interpolate(Domain::Magnitude, Phase::Minimum, Interpolation::Blend,
                                  {c.distance, 0.0f, 0.0f}, heard.outputs, heard.delays, nullptr),
                  5u);
        EXPECT_NEAR(heard.ears[0][4], c.value, 1e-6) << c.distance;
        EXPECT_NEAR(heard.delays[1], 2.0f * c.value, 1e-6) << c.distance;
    }

    // A shell that counts nothing isn't read.
    HRTF::Shell& outermost = set.editShell(2);
    // At distance 2 the middle shell has all the weight. Multiplying the outermost by 0 isn't
    // enough, as 0 times NaN is NaN; it has to be skipped.
    std::fill_n(outermost.filters.data(), outermost.filters.size(), nan);
    Heard heard;
    set.interpolate(Domain::Magnitude, Phase::Minimum, Interpolation::Blend, {2.0f, 0.0f, 0.0f},
                    heard.outputs, nullptr, nullptr);
    EXPECT_EQ(heard.ears[0][4], 2.0f);
    EXPECT_EQ(heard.delays[0], -7.0f);
}

TEST(HRTFInterpolation, EvaluatesHarmonics) {
    const HRTF set = randomHarmonicSet(3, Domain::Magnitude);
    for (const HRTF::Direction& d : evenDirections(2)) {
        // Order 4 has 5 · 5 = 25 harmonics, while the set has 16 coefficients for each value.
        float harmonics[25];
        SH::cartesian(4, d[0], d[1], d[2], harmonics);
        Heard heard, summed;
        EXPECT_EQ(
            set.interpolate(Domain::Magnitude, Phase::Minimum, Interpolation::Blend,
                            {3 * d[0], 3 * d[1], 3 * d[2]}, heard.outputs, heard.delays, nullptr),
            17u);
        // An order beyond the set's adds nothing.
        EXPECT_EQ(set.interpolateSH(Domain::Magnitude, Phase::Minimum, 1.0f, 4, harmonics,
                                    summed.outputs, summed.delays, nullptr),
                  17u);
        // Both ways must agree with atDirection(). interpolate() got the direction at three times
        // its length, which makes no difference with a single shell.
        for (const size_t ear : {0, 1}) {
            EXPECT_NEAR(heard.ears[ear][16], atDirection(set, ear, 16, d), 1e-5);
            EXPECT_NEAR(heard.delays[ear], atDirection(set, ear, -1, d), 1e-5);
            EXPECT_NEAR(summed.ears[ear][16], heard.ears[ear][16], 1e-5);
            EXPECT_NEAR(summed.delays[ear], heard.delays[ear], 1e-5);
        }
    }

    // A lower order leaves the set's higher ones out, however many coefficients it has.
    const float two = 2.0f;
    // Order 0 needs a single weight, and &two points to just one float, so reading a second would
    // run past it. The result is the first coefficient times 2, as the caller's weights are used
    // as they come.
    Heard heard;
    set.interpolateSH(Domain::Magnitude, Phase::Minimum, 1.0f, 0, &two, heard.outputs, heard.delays,
                      nullptr);
    EXPECT_EQ(heard.ears[1][3], 2.0f * set.shell(0).filter(1, 0)[3]);
}

TEST(HRTFInterpolation, DeliversAnyDomainWithoutAllocating) {
    CountingAllocator allocator;
    HRTF set(2, 100, 48000.0f, HRTF::Representation::Sampled, Domain::Time);
    HRTF::Shell& shell = addSampledShell(set, octahedron);
    std::fill_n(shell.filters.data(), shell.filters.size(), 0.0f);
    // The same impulse in each sample, so that the blend is this impulse too, whatever the weights
    // are.
    for (size_t s = 0; s < octahedron.size(); ++s)
        for (const size_t ear : {0, 1}) shell.filter(ear, s)[32] = 10.0f;

    // Of an impulse of 10 at tap 32 of 128, bin 1 has a phase of −90°.
    const struct {
        Domain domain;
        // Spectrum and polar values come in pairs per bin, so index 3 is the second half of bin 1:
        // the imaginary part, −10, or the phase, −π/2. Index 64 is the last magnitude, 10, whose
        // logarithm to base 10 is 1.
        size_t length, index;
        float value;
    } cases[] = {{Domain::Time, 100, 32, 10.0f},
                 {Domain::Spectrum, 128, 3, -10.0f},
                 {Domain::Magnitude, 128, 64, 10.0f},
                 {Domain::LogMagnitude, 128, 64, 1.0f},
                 {Domain::Polar, 128, 3, -1.5707963f}};
    // Lives outside the rounds, so that the second finds the buffers that the first has grown.
    HRTF::ThreadLocalData scratch;
    for (int round = 0; round < 2; ++round) {
        const size_t allocations = allocator.allocations;
        for (const auto& c : cases) {
            Heard heard;
            EXPECT_EQ(set.interpolate(c.domain, Phase::Minimum, Interpolation::Blend,
                                      {0.3f, 0.5f, -0.4f}, heard.outputs, heard.delays, &scratch),
                      c.length);
            for (const size_t ear : {0, 1})
                EXPECT_NEAR(heard.ears[ear][c.index], c.value, 1e-5) << int(c.domain);
            // A set in the time domain has its delays in the taps, so none are reported, though
            // there is room for them.
            EXPECT_EQ(heard.delays[0], -7.0f);
        }
        // The first round grows the scratch.
        if (round == 1) {
            EXPECT_EQ(allocator.allocations, allocations);
        }
    }
}

TEST(HRTFInterpolation, SilenceStaysSilentInLogarithms) {
    HRTF set(2, 32, 48000.0f, HRTF::Representation::Sampled, Domain::LogMagnitude);
    HRTF::Shell& shell = addSampledShell(set, octahedron);
    // Logarithms of silence break a plain weighted sum: −infinity times 0 is NaN, and times a
    // weight just below 0 it is +infinity, which cancels to NaN with the others.
    std::fill_n(shell.filters.data(), shell.filters.size(), silence);
    std::fill_n(shell.delays.data(), shell.delays.size(), 0.0f);
    // Two of these lie on an edge, where rounding makes a weight 0 or a little less.
    for (const HRTF::Direction& d :
         {HRTF::Direction{1, 0, 0}, {0.1f, 0.7f, 0}, {0, 0.3f, -0.4f}, {0.1f, 0.2f, 0.3f}}) {
        Heard heard;
        ASSERT_EQ(set.interpolate(Domain::Time, Phase::Minimum, Interpolation::Blend, d,
                                  heard.outputs, nullptr, nullptr),
                  32u);
        for (size_t k = 0; k < 32; ++k) EXPECT_EQ(heard.ears[0][k], 0.0f);
    }
}

TEST(HRTFInterpolation, RefusesWhatItCantHear) {
    const HRTF empty(2, 32, 48000.0f, HRTF::Representation::Sampled, Domain::Time);
    HRTF measured = empty, flat = empty;
    addNumberedShell(measured, 1.0f, octahedron);
    // Samples 1, 2 and 4 all lie in the plane z = 0, so no triangle of them has the direction
    // ahead inside.
    addNumberedShell(flat, 1.0f, {octahedron[0], octahedron[1], octahedron[3]});
    const HRTF harmonics = randomHarmonicSet(1, Domain::Magnitude);

    const auto hear = [](const HRTF& set, HRTF::Direction direction, Domain domain = Domain::Time) {
        Heard heard;
        const size_t result = set.interpolate(domain, Phase::Minimum, Interpolation::Blend,
                                              direction, heard.outputs, heard.delays, nullptr);
        // A refusal must leave the output alone, and a success must write it. The samples are
        // positive, so −7 can't be a blend of them.
        EXPECT_EQ(heard.ears[0][0] == -7.0f, result == 0);
        return result;
    };
    const HRTF::Direction ahead = {0.0f, 0.0f, -1.0f};
    EXPECT_EQ(hear(measured, ahead), 32u);
    EXPECT_EQ(hear(empty, ahead), 0u);
    EXPECT_EQ(hear(flat, ahead), 0u);
    EXPECT_EQ(hear(measured, ahead, Domain(5)), 0u);
    // None of these gives a direction: the first has length 0, the others can't be normalized.
    for (const float bad : {0.0f, nan, std::numeric_limits<float>::infinity()})
        EXPECT_EQ(hear(measured, {0.0f, bad, 0.0f}), 0u) << bad;

    const float one = 1.0f;
    const auto sum = [&](const HRTF& set, float* delays) {
        Heard heard;
        return set.interpolateSH(Domain::Time, Phase::Minimum, 1.0f, 0, &one, heard.outputs, delays,
                                 nullptr);
    };
    float delays[2];
    EXPECT_EQ(sum(harmonics, delays), 32u);
    // Harmonics of magnitudes keep the delays apart from the filters, and interpolateSH() refuses
    // to drop them silently. The sampled set after it has no harmonics to sum.
    EXPECT_EQ(sum(harmonics, nullptr), 0u);
    EXPECT_EQ(sum(measured, delays), 0u);
}

} // namespace
