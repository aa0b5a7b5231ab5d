/*
 * Fits spherical harmonics to measured directions with convertToSH() and evaluates them again with
 * atDirection(). Where the right answer is known, the samples are taken from random harmonics or a
 * constant, and the fit must return these. The other tests feed it what makes a fit fragile: too
 * few or badly spread directions, infinite logarithms, a direction of length 0, a shell without
 * samples and an enormous order. fit() is the shared way in, and uses least squares unless told
 * otherwise.
 */
#include <cmath>
#include <limits>

#include "hrtf/HarmonicSets.h"

using namespace qeva;
using Domain = HRTF::Domain;
using Method = HRTF::SHConversion::Method;

namespace {

// The scratch is new in each call, so no fit can depend on what an earlier one left behind.
HRTF fit(const HRTF& set, size_t order, Method method = Method::LeastSquares) {
    HRTF result;
    HRTF::ThreadLocalData scratch;
    EXPECT_TRUE(set.convertToSH(result, {.method = method, .order = order}, scratch));
    return result;
}

TEST(HRTFHarmonics, FitFindsTheHarmonicsOfEachValue) {
    // 24 directions determine no order above 3. How far away they stand doesn't matter.
    const HRTF original = randomHarmonicSet(3, Domain::Magnitude);
    const Directions directions = evenDirections(3);
    HRTF sampled(2, 32, 48000.0f, HRTF::Representation::Sampled, Domain::Magnitude);
    HRTF::Shell& shell = addSampledShell(sampled, directions);
    for (size_t s = 0; s < directions.size(); ++s) {
        for (size_t ear = 0; ear < 2; ++ear) {
            // 32 taps have 32 / 2 + 1 = 17 magnitudes, from 0 Hz to half the sample rate.
            for (size_t k = 0; k < 17; ++k)
                shell.filter(ear, s)[k] = atDirection(original, ear, int(k), directions[s]);
            shell.delays.row(ear)[s] = atDirection(original, ear, -1, directions[s]);
        }
        // Stretches only the shell's own directions, to lengths from 1 to 24. The values above
        // were taken at the unit directions, so a fit that forgets to normalize can't reproduce
        // them.
        for (float& coordinate : shell.directions[s].elements) coordinate *= float(s + 1);
    }

    // Order 3 has 16 coefficients, which the 24 directions determine. Order 5 has 36, more than
    // there are directions: the first 16 must still be the original's, and the other 20 must be 0.
    for (const size_t order : {3, 5}) {
        const HRTF fitted = fit(sampled, order);
        ASSERT_EQ(fitted.shellCount(), 1u);
        ASSERT_EQ(fitted.shell(0).sampleCount, (order + 1) * (order + 1));
        EXPECT_EQ(fitted.representation(), HRTF::Representation::SphericalHarmonics);
        EXPECT_EQ(fitted.domain(), Domain::Magnitude);
        EXPECT_EQ(fitted.length(), 32u);
        for (size_t ear = 0; ear < 2; ++ear) {
            for (size_t j = 0; j < fitted.shell(0).sampleCount; ++j) {
                const bool determined = j < 16;
                for (size_t k = 0; k < 17; ++k) {
                    const float value = determined ? original.shell(0).filter(ear, j)[k] : 0.0f;
                    ASSERT_NEAR(fitted.shell(0).filter(ear, j)[k], value, 1e-5) << j;
                }
                const float delay = determined ? original.shell(0).delays.row(ear)[j] : 0.0f;
                ASSERT_NEAR(fitted.shell(0).delays.row(ear)[j], delay, 1e-5) << j;
            }
        }
    }
}

TEST(HRTFHarmonics, FitsStayModestWhereNothingWasMeasured) {
    Directions twice = evenDirections(2), ring, above;
    twice.insert(twice.end(), twice.begin(), twice.end());
    // A circle of 72 directions at the height of the ears. Harmonics that are 0 on the whole
    // circle, such as the one proportional to y, leave no trace in these samples, so the fit is
    // free to give them any size.
    for (int degrees = 0; degrees < 360; degrees += 5) {
        const float azimuth = float(degrees) * 0.0174533f;
        // 0° is straight ahead, (0, 0, −1), and 90° is (1, 0, 0).
        ring.push_back({std::sin(azimuth), 0.0f, -std::cos(azimuth)});
    }
    for (const HRTF::Direction& d : evenDirections(10))
        if (d[1] > -0.64f) above.push_back(d); // from 40° below the ears up
    const struct {
        const char* name;
        Directions directions;
        size_t order;
    } cases[] = {{"twice", twice, 3}, {"ring", ring, 3}, {"above", above, 9}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        HRTF sampled(1, 4, 48000.0f, HRTF::Representation::Sampled, Domain::Time);
        HRTF::Shell& shell = addSampledShell(sampled, c.directions);
        // No two measurements are quite the same, not even in one direction.
        for (size_t s = 0; s < c.directions.size(); ++s)
            for (size_t k = 0; k < 4; ++k) shell.filter(0, s)[k] = 1.0f + 0.01f * float(s % 7);
        const HRTF fitted = fit(sampled, c.order);
        // The samples run from 1.00 to 1.06. The fit has to stay between 0.98 and 1.08 in
        // directions without samples as well, where an unrestrained one would blow up the small
        // differences.
        for (const HRTF::Direction& d : evenDirections(10))
            EXPECT_NEAR(atDirection(fitted, 0, 0, d), 1.03, 0.05);
    }
}

TEST(HRTFHarmonics, SilenceInLogarithmsStaysFinite) {
    HRTF silent(1, 32, 48000.0f, HRTF::Representation::Sampled, Domain::LogMagnitude);
    HRTF::Shell& shell = addSampledShell(silent, evenDirections(1));
    // Harmonics weigh samples with both signs, and infinities of opposite sign add up to NaN. The
    // fit therefore needs a finite value in place of −infinity.
    std::fill_n(shell.filters.data(), shell.filters.size(),
                -std::numeric_limits<float>::infinity());
    std::fill_n(shell.delays.data(), shell.delays.size(), 0.0f);
    // The least normal float is 10 to the power of −37.93.
    const HRTF fitted = fit(silent, 1);
    EXPECT_NEAR(atDirection(fitted, 0, 16, {0.0f, 0.0f, 1.0f}), -37.93, 0.01);
}

TEST(HRTFHarmonics, ASampleWithoutDirectionSpoilsNoOther) {
    Directions directions = evenDirections(3);
    // Normalizing this would divide 0 by 0, and a single NaN would spread through the equations to
    // all coefficients.
    directions.push_back({0.0f, 0.0f, 0.0f});
    HRTF set(1, 1, 48000.0f, HRTF::Representation::Sampled, Domain::Time);
    HRTF::Shell& shell = addSampledShell(set, directions);
    std::fill_n(shell.filters.data(), shell.filters.size(), 1.0f);
    EXPECT_NEAR(atDirection(fit(set, 3), 0, 0, directions[0]), 1.0f, 1e-5);
}

TEST(HRTFHarmonics, ShellsWithoutDirectionsAndHugeOrders) {
    HRTF set(1, 1, 48000.0f, HRTF::Representation::Sampled, Domain::Time);
    *addSampledShell(set, {{0.0f, 1.0f, 0.0f}}).filter(0, 0) = 1.0f;
    set.addShell(2.0f, 0);
    // SIZE_MAX + 1 wraps around to 0, so the number of coefficients can't be computed from the
    // order as given. The fit ends at order 50, with 51 · 51 = 2601 coefficients.
    const HRTF fitted = fit(set, SIZE_MAX, Method::TimeAligned);
    ASSERT_EQ(fitted.shellCount(), 2u);
    // The harmonic of order 0 is 0.2820948 everywhere, so a coefficient of about 3.545 gives back
    // the 1 that was measured.
    EXPECT_NEAR(*fitted.shell(0).filter(0, 0), 1 / 0.2820948, 1e-5);
    for (size_t i = 0; i < 2; ++i) {
        ASSERT_EQ(fitted.shell(i).sampleCount, 51u * 51u);
        EXPECT_EQ(*fitted.shell(i).filter(0, 51 * 51 - 1), 0.0f);
    }
    // Without samples there is nothing to fit. The shell stays in the set, with as many
    // coefficients as its neighbour.
    EXPECT_EQ(*fitted.shell(1).filter(0, 0), 0.0f);

    // Harmonics stay what they are, whatever is asked for.
    EXPECT_EQ(fit(fitted, 2).shell(1).sampleCount, 51u * 51u);
}

} // namespace
