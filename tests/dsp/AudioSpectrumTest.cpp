/*
 * Checks AudioSpectrum, a list of frequencies and values sorted by frequency and read as a line
 * through its points. Small constant spectra serve as input for reading, averaging and combining.
 * An empty spectrum has rules of its own, which differ between these uses.
 */
#include "dsp/AudioSpectrum.h"

#include <gtest/gtest.h>

#include <limits>
#include <utility>
#include <vector>

namespace {

using qeva::AudioSpectrum;
using Points = std::vector<std::pair<float, float>>;

Points pointsOf(const AudioSpectrum& spectrum) {
    Points points;
    for (const auto& point : spectrum) points.emplace_back(point.frequency, point.value);
    return points;
}

const AudioSpectrum empty;
const AudioSpectrum onePoint{{1000, 0.5f}};
const AudioSpectrum slope{{100, 1}, {1000, 3}};
const AudioSpectrum roof{{100, 0}, {200, 4}, {400, 0}};

TEST(AudioSpectrum, KeepsItsPointsInOrder) {
    AudioSpectrum spectrum{{1000, 3}, {100, 1}};
    spectrum.addPoint(500, 2);
    spectrum.addPoint(50, 0);
    // A second point at 500 Hz replaces the value of the first, and a frequency that is not a
    // number is ignored, as it has no place in the order.
    spectrum.addPoint(500, 7);
    spectrum.addPoint(std::numeric_limits<float>::quiet_NaN(), 9);
    EXPECT_EQ(pointsOf(spectrum), (Points{{50, 0}, {100, 1}, {500, 7}, {1000, 3}}));

    EXPECT_FALSE(spectrum.removeFrequency(499));
    EXPECT_TRUE(spectrum.removeFrequency(500));
    EXPECT_FALSE(spectrum.removeFrequency(5000));
    spectrum.removePoint(0);
    // Two points are left by now, at 100 and 1000 Hz, so index 2 is past the end and removes
    // nothing.
    spectrum.removePoint(2);
    EXPECT_EQ(pointsOf(spectrum), (Points{{100, 1}, {1000, 3}}));
}

TEST(AudioSpectrum, ReadsBetweenAndBeyondItsPoints) {
    // Between points the value is linear in frequency: slope at 550 Hz is 1 + 2 × 450 / 900 = 2.
    // Beyond the ends the nearest point's value holds.
    const struct {
        const AudioSpectrum& spectrum;
        float frequency, value;
    } cases[] = {
        {empty, 1000, 0}, {onePoint, 20, 0.5f}, {onePoint, 5000, 0.5f}, {slope, 20, 1},
        {slope, 100, 1},  {slope, 550, 2},      {slope, 1000, 3},       {slope, 20000, 3},
        {roof, 200, 4},   {roof, 300, 2},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.spectrum.interpolate(c.frequency), c.value) << c.frequency << " Hz";

    EXPECT_EQ(empty.getMin(), 0);
    EXPECT_EQ(slope.getMin(), 1);
    EXPECT_EQ(roof.getMax(), 4);
}

TEST(AudioSpectrum, AveragesTheLineThroughItsPoints) {
    const AudioSpectrum flat(0.3f);
    // An empty spectrum averages to 1, though it interpolates to 0. A range without width gives
    // the value at that frequency. From 120 to 160 Hz roof climbs from 0.8 to 2.4, hence 1.6.
    const struct {
        const AudioSpectrum& spectrum;
        float from, to, mean;
    } cases[] = {
        {empty, 20, 200, 1},      {onePoint, 20, 200, 0.5f},
        {flat, 0, 176.02f, 0.3f}, {flat, 3408.7f, 30000, 0.3f},
        {roof, 0, 50, 0},         {roof, 500, 600, 0},
        {roof, 150, 150, 2},      {roof, 120, 160, 1.6f}, // inside one segment
        {roof, 150, 300, 3},                              // (50 × 3 + 100 × 3) / 150
        {roof, 0, 600, 1},                                // the whole triangle, 600, over 600 Hz
        {slope, 0, 2000, 2.45f}, // (100 × 1 + 900 × 2 + 1000 × 3) / 2000
    };
    for (const auto& c : cases) {
        EXPECT_FLOAT_EQ(c.spectrum.getAverage(c.from, c.to), c.mean) << c.from << " to " << c.to;
        EXPECT_FLOAT_EQ(c.spectrum.getAverage(c.to, c.from), c.mean) << c.to << " to " << c.from;
    }
    EXPECT_EQ(empty.getAverage(), 1);
    EXPECT_EQ(onePoint.getAverage(), 0.5f);
    // Without bounds, the mean runs from the first point to the last: an area of 600 over 300 Hz.
    EXPECT_EQ(roof.getAverage(), 2);
}

TEST(AudioSpectrum, CombinesPointByPoint) {
    // The result has the points of both operands, each read from the other's line where it has
    // none: at 550 Hz, slope gives 2 and the sum is 12.
    const AudioSpectrum ten{{550, 10}};
    EXPECT_EQ(pointsOf(slope + ten), (Points{{100, 11}, {550, 12}, {1000, 13}}));
    EXPECT_EQ(pointsOf(slope - ten), (Points{{100, -9}, {550, -8}, {1000, -7}}));
    EXPECT_EQ(pointsOf(slope * slope), (Points{{100, 1}, {1000, 9}}));
    EXPECT_EQ(pointsOf(slope / AudioSpectrum{{10, 2}}),
              (Points{{10, 0.5f}, {100, 0.5f}, {1000, 1.5f}}));
    EXPECT_EQ(pointsOf(slope.power(AudioSpectrum{{100, 2}})), (Points{{100, 1}, {1000, 9}}));

    // An empty operand leaves the other as it is, even on the left of a minus, where nothing is
    // negated.
    EXPECT_EQ(pointsOf(empty - slope), pointsOf(slope));
    EXPECT_EQ(pointsOf(slope / empty), pointsOf(slope));
    EXPECT_TRUE((empty + empty).isEmpty());
}

} // namespace
