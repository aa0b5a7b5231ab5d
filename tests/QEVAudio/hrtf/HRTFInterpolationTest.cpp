/*
 * Checks how a source's angles become four weighted neighbours, and how HRTFInterpolator blends
 * their responses into one. Most tests plant recognizable filters in a UnitHRTFDataSet, pass the
 * result of angleToIndex on to interpolateHRTF and look at single samples. Directions are numbered
 * ring by ring from the lowest elevation up, and rings cover just the right half, so sources on
 * the left come out mirrored.
 */
#include "QEVAudio/hrtf/HRTFInterpolation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>
#include <map>
#include <numbers>

#include "QEVAudio/hrtf/UnitHRTFDataSet.h"

namespace QevHQ {
namespace {

using testing::FloatNear;
using testing::Pointwise;

// Directions of the test set. The rings at elevations 0 and 10 are 5 degrees wide.
constexpr int kRight = 219; // azimuth 90, elevation 0
// A ring 5 degrees wide has 180 / 5 + 1 = 37 directions, so the same azimuth one ring up is 37
// further on.
constexpr int kRightAbove = kRight + 37;
// 18 steps of 5 degrees past azimuth 90.
constexpr int kBack = 237;
constexpr int kFrontAt80 = 430;
constexpr int kAbove = 438;

// At azimuth 92, 2 of 5 degrees are covered, which gives weights 0.6 and 0.4. 268 and 812 are -92
// and 92 after whole turns. At the poles the azimuth doesn't matter, and elevations below -90
// count as -90.
TEST(HRTFInterpolation, WeighsTheDirectionsAroundASource) {
    const struct {
        float azimuth, elevation;
        bool mirrored;
        std::map<int, float> weights;
    } cases[] = {
        {90, 0, false, {{kRight, 1}}},
        {92, 0, false, {{kRight, 0.6f}, {kRight + 1, 0.4f}}},
        {-92, 0, true, {{kRight, 0.6f}, {kRight + 1, 0.4f}}},
        {268, 0, true, {{kRight, 0.6f}, {kRight + 1, 0.4f}}},
        {812, 0, false, {{kRight, 0.6f}, {kRight + 1, 0.4f}}},
        {90, 2.5f, false, {{kRight, 0.75f}, {kRightAbove, 0.25f}}},
        {180, 0, false, {{kBack, 1}}},
        {0, 85, false, {{kFrontAt80, 0.5f}, {kAbove, 0.5f}}},
        {77, 90, false, {{kAbove, 1}}},
        {77, -90, false, {{0, 1}}},
        {77, -100, false, {{0, 1}}},
    };
    const UnitHRTFDataSet unit;
    for (const auto& c : cases) {
        const InterpolationSample sample = angleToIndex(unit.set, c.azimuth, c.elevation);
        std::map<int, float> weights;
        for (int k = 0; k < 4; ++k) {
            // A direction may occur more than once among the four, as at a pole, so its weights
            // are added up. Dropping the tiny ones lets the size below reveal any surplus
            // neighbour.
            if (sample.weights[k] > 1e-5f) weights[sample.neighbours[k]] += sample.weights[k];
        }
        SCOPED_TRACE(testing::Message() << c.azimuth << ", " << c.elevation);
        EXPECT_EQ(sample.mirrored, c.mirrored);
        ASSERT_EQ(weights.size(), c.weights.size());
        for (const auto& [direction, weight] : c.weights) {
            EXPECT_NEAR(weights[direction], weight, 1e-5) << direction;
        }
    }
}

TEST(HRTFInterpolation, EveryMethodKeepsMeasuredDirections) {
    const HRTFDataSet& set = builtInHRTFDataSet(16000);
    // Each direction has two rows, left ear first, and at 16 kHz a row has 42 taps.
    const float* const leftEar = set.hrirs + 2 * kRight * 42;
    std::vector<float> expected(leftEar, leftEar + 42);
    // The rest of the response must be zeros.
    expected.resize(kHrtfLengthDefault);

    HRTFInterpolator interpolator(set);
    for (const int method : {-1, 0, 2, 3, 4, 5, 6}) {
        // Starts at 7, so samples the interpolator fails to write stand out.
        std::vector<float> response(kHrtfLengthDefault, 7.0f);
        // On the left, the right ear is the one in the head's shadow.
        interpolator.interpolateHRTF(angleToIndex(set, -90, 0), InterpolationMethod(method), 1,
                                     response.data());
        EXPECT_THAT(response, Pointwise(FloatNear(1e-5f), expected)) << method;
    }
}

TEST(HRTFInterpolation, NearestTakesTheLargestWeight) {
    UnitHRTFDataSet unit;
    // Tap 0 of the left ear carries the direction's number, so response[0] tells which one was
    // taken.
    for (int i = 0; i < UnitHRTFDataSet::kDirections; ++i) unit.hrirs[2 * i * 128] = float(i);
    HRTFInterpolator interpolator(unit.set);
    float response[kHrtfLengthDefault];
    // At (92, 4) the weights are 0.6 * 0.6 = 0.36 for kRight, 0.24 for each of its two nearest
    // neighbours and 0.16 for the last.
    const struct {
        float azimuth, elevation;
        int direction;
    } cases[] = {
        {92, 4, kRight}, {93, 4, kRight + 1}, {92, 6, kRightAbove}, {93, 6, kRightAbove + 1}};
    for (const auto& c : cases) {
        interpolator.interpolateHRTF(angleToIndex(unit.set, c.azimuth, c.elevation),
                                     InterpolationMethod::Nearest, 0, response);
        EXPECT_EQ(response[0], c.direction);
    }
}

TEST(HRTFInterpolation, PhasesMeetHalfway) {
    // Impulses at samples 60 and 61: their phases wrap around dozens of times and differ by up to
    // half a turn.
    UnitHRTFDataSet unit;
    for (const int k : {0, 1}) {
        unit.hrirs[2 * (kRight + k) * 128] = 0.0f;
        unit.hrirs[2 * (kRight + k) * 128 + 60 + k] = 1.0f;
    }
    HRTFInterpolator interpolator(unit.set);
    float response[kHrtfLengthDefault];
    interpolator.interpolateHRTF(angleToIndex(unit.set, 92.5f, 0),
                                 InterpolationMethod::MagnitudePhase, 0, response);
    // sin(π/2) ÷ (π/2) = 0.637. Merely mixing the two impulses would give 0.5 at both samples, far
    // outside the tolerance.
    const float besideThePeak = 2.0f / std::numbers::pi_v<float>; // of a sinc at 60.5
    EXPECT_NEAR(response[60], besideThePeak, 0.02);
    EXPECT_NEAR(response[61], besideThePeak, 0.02);
    EXPECT_NEAR(response[0], 0, 0.02);
}

TEST(HRTFInterpolation, SurvivesAbsurdDelays) {
    UnitHRTFDataSet unit;
    // The difference between these two delays doesn't fit an int.
    unit.delays[0] = std::numeric_limits<int>::min();
    unit.delays[2 * kRight] = std::numeric_limits<int>::max();
    HRTFInterpolator interpolator(unit.set);
    float response[kHrtfLengthDefault];
    interpolator.interpolateHRTF(angleToIndex(unit.set, 91, 0), InterpolationMethod::MeasuredDelays,
                                 0, response);
    // So long a delay pushes the impulse at tap 0 out of the response.
    EXPECT_EQ(response[0], 0);
}

} // namespace
} // namespace QevHQ
