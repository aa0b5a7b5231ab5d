#include "hrtf/HarmonicSets.h"

using namespace qeva;
using Domain = HRTF::Domain;

namespace {

/// Filters of orders 0 to `filterOrder` and 9, delays of orders 0 to `delayOrder`. What stands in
/// order 9 is never found before, so that rounding errors don't decide where the search ends.
HRTF makeHarmonics(size_t filterOrder, size_t delayOrder) {
    HRTF set = randomHarmonicSet(9, Domain::Magnitude);
    HRTF::Shell& shell = set.editShell(0);
    for (size_t ear = 0; ear < 2; ++ear) {
        for (size_t j = (filterOrder + 1) * (filterOrder + 1); j < 81; ++j)
            std::fill_n(shell.filter(ear, j), shell.stride, 0.0f);
        for (size_t j = 0; j < 100; ++j)
            shell.delays.row(ear)[j] *= j < (delayOrder + 1) * (delayOrder + 1) ? 20.0f : 0.0f;
    }
    return set;
}

/// Projects what is measured of the harmonics at the very points that the projection asks for.
HRTF project(const HRTF& harmonics, size_t order) {
    const Directions directions = evenDirections(9);
    HRTF set(2, 32, 48000.0f, HRTF::Representation::Sampled, Domain::Magnitude);
    HRTF::Shell& shell = addSampledShell(set, directions);
    for (size_t s = 0; s < directions.size(); ++s) {
        for (size_t ear = 0; ear < 2; ++ear) {
            for (size_t k = 0; k < 17; ++k)
                shell.filter(ear, s)[k] = atDirection(harmonics, ear, int(k), directions[s]);
            shell.delays.row(ear)[s] = atDirection(harmonics, ear, -1, directions[s]);
        }
    }
    HRTF result;
    HRTF::ThreadLocalData scratch;
    EXPECT_TRUE(set.convertToSH(
        result, {.method = HRTF::SHConversion::Method::MonteCarlo, .order = order}, scratch));
    return result;
}

TEST(HRTFProjection, EndsWithTheFirstOrderThatGainsNothing) {
    const struct {
        size_t filterOrder, delayOrder, asked, found;
    } cases[] = {
        {2, 0, 0, 0},  {2, 0, 1, 1},
        {2, 0, 12, 3}, {0, 4, 12, 4}, // The error of the delays falls below half a sample.
        {8, 0, 12, 9},
    };
    for (const auto& c : cases) {
        const HRTF harmonics = makeHarmonics(c.filterOrder, c.delayOrder);
        const HRTF projected = project(harmonics, c.asked);
        const HRTF::Shell &original = harmonics.shell(0), &found = projected.shell(0);
        ASSERT_EQ(found.sampleCount, (c.found + 1) * (c.found + 1));
        for (size_t ear = 0; ear < 2; ++ear) {
            for (size_t j = 0; j < found.sampleCount; ++j) {
                for (size_t k = 0; k < 17; ++k)
                    ASSERT_NEAR(found.filter(ear, j)[k], original.filter(ear, j)[k], 1e-4);
                ASSERT_NEAR(found.delays.row(ear)[j], original.delays.row(ear)[j], 1e-3);
            }
        }
    }
}

TEST(HRTFProjection, FitsTheLogarithmOfSilence) {
    const Directions directions = evenDirections(9);
    HRTF set(1, 4, 48000.0f, HRTF::Representation::Sampled, Domain::LogMagnitude), output;
    HRTF::Shell& shell = addSampledShell(set, directions);
    for (size_t s = 0; s < directions.size(); ++s) {
        // Silent everywhere, in one direction, and nowhere.
        const float bins[] = {-INFINITY, s == 0 ? -INFINITY : 0.0f, 1.0f};
        std::copy_n(bins, 3, shell.filter(0, s));
        shell.delays.row(0)[s] = 0.0f;
    }
    HRTF::ThreadLocalData scratch;
    ASSERT_TRUE(set.convertToSH(
        output, {.method = HRTF::SHConversion::Method::MonteCarlo, .order = 0}, scratch));
    // Order 0 is the mean, and silence is the smallest normal float, 10 to the −37.93.
    const float means[] = {-37.93f, -37.93f / float(directions.size()), 1.0f};
    for (int k = 0; k < 3; ++k)
        EXPECT_NEAR(atDirection(output, 0, k, directions[0]), means[k], 1e-3f) << k;
}

TEST(HRTFProjection, RefusesDirectionsWithGaps) {
    HRTF set(1, 4, 48000.0f, HRTF::Representation::Sampled, Domain::Time), output;
    addSampledShell(set, {{1.0f, 0.0f, 0.0f}, {0.0f, 1.0f, 0.0f}, {0.0f, 0.0f, 1.0f}});
    HRTF::ThreadLocalData scratch;
    EXPECT_FALSE(
        set.convertToSH(output, {.method = HRTF::SHConversion::Method::MonteCarlo}, scratch));
}

} // namespace
