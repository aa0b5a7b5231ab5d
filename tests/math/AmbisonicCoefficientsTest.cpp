/*
 * Compares the ambisonic coefficients of a direction with the written-out formulas up to order 2,
 * and checks their energy in each order up to 22.
 */
#include "math/AmbisonicCoefficients.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(AmbisonicCoefficients, AreThoseOfAmbiX) {
    const struct { float x, y, z; } direction{0.36f, 0.48f, -0.8f};
    // AmbiX axes point to the front, left and up, which are -z, -x and y here. The direction has
    // length 1, as the formulas require.
    const double front = 0.8, left = -0.36, up = 0.48, root3 = std::sqrt(3.0);
    const double expected[] = {1,
                               left,
                               up,
                               front,
                               root3 * front * left,
                               root3 * left * up,
                               (3 * up * up - 1) / 2,
                               root3 * front * up,
                               root3 / 2 * (front * front - left * left)};
    float coefficients[9];
    calculatAmbisonicCoefsHOA(2, direction, coefficients);
    for (int k = 0; k < 9; ++k) EXPECT_NEAR(coefficients[k], expected[k], 5e-7) << k;
}

TEST(AmbisonicCoefficients, EachOrderCarriesTheSameEnergy) {
    float coefficients[23 * 23];
    SH::ambixHarmonics(22, 0.36f, 0.48f, 0.8f, coefficients);
    for (int l = 0; l <= 22; ++l) {
        double energy = 0;
        // Order l has the 2l + 1 coefficients from l² on, so order 2 has those from 4 to 8. In
        // this normalisation their squares add up to 1 for any unit direction.
        for (int k = l * l; k < (l + 1) * (l + 1); ++k) energy += coefficients[k] * coefficients[k];
        EXPECT_NEAR(energy, 1, 1e-5) << l;
    }
}

} // namespace
