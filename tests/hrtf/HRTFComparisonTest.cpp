/*
 * Compares sets of flat filters whose distances are easy to work out. flatSet() gives the same
 * magnitudes in all six directions, and the tests then change the level, single bins or a whole
 * shell. compareTo() reports the smallest and largest difference with their signs and an average
 * without one. It returns false and leaves the result untouched if, for instance, the sample rates
 * differ.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "hrtf/HRTF.h"

namespace {

using qeva::HRTF;
using Domain = HRTF::Domain;
using Metric = HRTF::Comparison::Metric;
using Representation = HRTF::Representation;

/// Two ears in the corners of an octahedron, 256 taps and so 129 bins; the second ear is twice as
/// loud.
HRTF flatSet(float magnitude) {
    HRTF set(2, 256, 48000.0f, Representation::Sampled, Domain::Magnitude);
    HRTF::Shell& shell = set.editShell(set.addShell(1.0f, 6));
    for (size_t s = 0; s < 6; ++s) {
        shell.directions[s] = {};
        // Samples 0 to 5 are +x, −x, +y, −y, +z and −z: sample 5 sets axis 2 to −1.
        shell.directions[s][s / 2] = s % 2 ? -1.0f : 1.0f;
        for (size_t c = 0; c < 2; ++c) {
            std::fill_n(shell.filter(c, s), 129, magnitude * float(c + 1));
            shell.delays.row(c)[s] = 0.0f;
        }
    }
    return set;
}

TEST(HRTFComparison, MeasuresTheDistanceInEachDirection) {
    const HRTF loud = flatSet(10.0f), quiet = flatSet(1.0f);
    HRTF::Comparison settings;
    settings.firstChannel = settings.lastChannel = 0;
    HRTF::ComparisonResult result;

    ASSERT_TRUE(loud.compareTo(quiet, settings, result));
    // The differences are squared but keep their sign: (10 − 1)² = 81, and −81 with the sets
    // exchanged. The average is a root again, so 9 either way.
    EXPECT_NEAR(result.minimum, 81.0f, 1e-3f);
    EXPECT_NEAR(result.average, 9.0f, 1e-4f);
    ASSERT_TRUE(quiet.compareTo(loud, settings, result));
    EXPECT_NEAR(result.maximum, -81.0f, 1e-3f);
    EXPECT_NEAR(result.average, 9.0f, 1e-4f);

    settings.metric = Metric::Decibels;
    // Beyond the second ear, which is allowed. 20 · log10(1 / 10) gives −20 dB.
    settings.lastChannel = 5;
    ASSERT_TRUE(quiet.compareTo(loud, settings, result));
    EXPECT_NEAR(result.minimum, -20.0f, 1e-4f);
    EXPECT_NEAR(result.maximum, -20.0f, 1e-4f);
    EXPECT_NEAR(result.average, 20.0f, 1e-4f);

    settings.metric = Metric(2); // compares nothing
    // Must survive, since this comparison of nothing sets the extremes alone.
    result.average = 7.0f;
    ASSERT_TRUE(quiet.compareTo(loud, settings, result));
    EXPECT_EQ(result.minimum, INFINITY);
    EXPECT_EQ(result.maximum, -INFINITY);
    EXPECT_EQ(result.average, 7.0f);
}

TEST(HRTFComparison, KeepsToItsBandAndDirection) {
    const HRTF set = flatSet(1.0f);
    // 1 to 4 kHz are bins 5 to 22.
    for (const size_t bin : {4, 5, 22, 23}) {
        HRTF other = set;
        for (size_t s = 0; s < 6; ++s) other.editShell(0).filter(1, s)[bin] = float(3 + s);
        HRTF::Comparison settings;
        // The limits may come in either order. At 187.5 Hz per bin, 1000 Hz is bin 5.3 and 4000 Hz
        // bin 21.3, rounded outwards to 5 and 22.
        settings.lowFrequency = 4000.0f;
        settings.highFrequency = 1000.0f;
        HRTF::ComparisonResult result;
        const bool inside = bin >= 5 && bin <= 22;
        ASSERT_TRUE(other.compareTo(set, settings, result));
        // The second ear has 2 elsewhere, so the sixth direction differs most: 8 − 2 = 6, squared
        // 36. The fifth alone gives 7 − 2 = 5, squared 25.
        EXPECT_NEAR(result.maximum, inside ? 36.0f : 0.0f, 1e-3f) << bin;

        settings.direction = {0.0f, 0.0f, 2.0f}; // the fifth
        ASSERT_TRUE(other.compareTo(set, settings, result));
        EXPECT_NEAR(result.maximum, inside ? 25.0f : 0.0f, 1e-3f) << bin;
    }
}

TEST(HRTFComparison, HearsEachShellAtItsRadius) {
    // Directions may have any length.
    HRTF set = flatSet(1.0f);
    for (const float radius : {2.0f, 3.0f}) {
        const HRTF::Shell& first = set.shell(0);
        HRTF::Shell& shell = set.editShell(set.addShell(radius, 6));
        shell.filters = first.filters;
        shell.delays = first.delays;
        for (size_t s = 0; s < 6; ++s)
            for (size_t axis = 0; axis < 3; ++axis)
                shell.directions[s][axis] = radius * first.directions[s][axis];
    }
    HRTF other = set;
    HRTF::Shell& middle = other.editShell(1);
    std::fill_n(middle.filters.data(), middle.filters.size(), 4.0f);
    HRTF::ComparisonResult result;
    ASSERT_TRUE(other.compareTo(set, {}, result));
    // The middle shell alone differs: 4 against the first ear's 1 gives 3² = 9, against the second
    // ear's 2 just 4.
    EXPECT_NEAR(result.maximum, 9.0f, 1e-3f);
}

TEST(HRTFComparison, ComparesNothingWithoutCommonGround) {
    HRTF::ComparisonResult result{1.0f, 2.0f, 3.0f};
    const HRTF set = flatSet(1.0f);
    HRTF faster = set;
    faster.setSampleRate(44100.0f);
    EXPECT_FALSE(set.compareTo(faster, {}, result));
    EXPECT_FALSE(
        set.compareTo(HRTF(2, 256, 48000.0f, Representation::Sampled, Domain::Time), {}, result));
    EXPECT_EQ(result.minimum, 1.0f);

    // Without channels there is nothing to compare, yet this is no failure: the extremes are
    // infinite and the average becomes 0.
    HRTF deaf(0, 256, 48000.0f, Representation::Sampled, Domain::Time);
    deaf.addShell(1.0f, 6);
    deaf.editShell(0).directions = set.shell(0).directions;
    ASSERT_TRUE(deaf.compareTo(deaf, {}, result));
    EXPECT_EQ(result.minimum, INFINITY);
    EXPECT_EQ(result.maximum, -INFINITY);
    EXPECT_EQ(result.average, 0.0f);
}

} // namespace
