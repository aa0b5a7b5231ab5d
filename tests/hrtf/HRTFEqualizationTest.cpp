/*
 * Works mostly on sets whose magnitudes are the same in 24 directions, so that the factor for each
 * bin can be worked out by hand. equalize() derives the factors from the set and writes the result
 * to another one, in the same representation and domain. applyEQCurve() takes one given factor per
 * bin and changes the set in place. Sets in other domains are brought back to magnitudes before
 * they are checked.
 */
#include <gtest/gtest.h>

#include "hrtf/HRTF.h"
#include "math/SHTDesign.h"

namespace {

using qeva::HRTF;
using Domain = HRTF::Domain;
using Equalization = HRTF::Equalization;
using Representation = HRTF::Representation;

/// Two ears with the same magnitudes in each of 24 directions; 16 taps, so 9 bins.
HRTF evenSet(const std::vector<float>& magnitudes) {
    HRTF set(2, 16, 48000.0f, Representation::Sampled, Domain::Magnitude);
    const auto& directions = qeva::math::SHOrderTDesign<float, 3>::POINTS;
    HRTF::Shell& shell = set.editShell(set.addShell(1.0f, directions.size()));
    for (size_t s = 0; s < directions.size(); ++s) {
        shell.directions[s] = directions[s];
        for (size_t c = 0; c < 2; ++c) {
            std::copy(magnitudes.begin(), magnitudes.end(), shell.filter(c, s));
            shell.delays.row(c)[s] = 0.0f;
        }
    }
    return set;
}

TEST(HRTFEqualization, FactorsFollowTheMeanOverTheSphere) {
    // Both ears together have a mean of 2. Three bins lie so far below it that the limits apply.
    const std::vector<float> magnitudes{0.01f, 1, 1, 0.1f, 5, 0.5f, 0.39f, 0.9f, 0.1f};
    // The nine sum to 9: a mean of 1 for each ear, 2 for both together, so Level halves every bin.
    const HRTF set = evenSet(magnitudes);
    // These are 12 dB and, for bin 0, 3 dB: 10^(12 / 20) and 10^(3 / 20). The 0.39 needs a boost
    // of 1 / 0.39 = 2.56 and gets it, ending at 0.5, while 0.1 would need 10 and ends at 0.1 ·
    // 3.98 / 2 = 0.199. As all directions are alike, Frontal gives the same as DiffuseField.
    constexpr float maxBoost = 3.9810719f, maxBoostOfLowest = 1.4125376f;
    const struct {
        Equalization kind;
        float expected[9];
    } cases[] = {
        {Equalization::DiffuseField,
         {0.01f * maxBoostOfLowest / 2, 0.5f, 0.5f, 0.1f * maxBoost / 2, 0.5f, 0.5f, 0.5f, 0.5f,
          0.1f * maxBoost / 2}},
        {Equalization::Frontal,
         {0.01f * maxBoostOfLowest / 2, 0.5f, 0.5f, 0.1f * maxBoost / 2, 0.5f, 0.5f, 0.5f, 0.5f,
          0.1f * maxBoost / 2}},
        {Equalization::ZeroFrequency, {0, 1, 1, 0.1f, 5, 0.5f, 0.39f, 0.9f, 0.1f}},
        {Equalization::Level, {0.005f, 0.5f, 0.5f, 0.05f, 2.5f, 0.25f, 0.195f, 0.45f, 0.05f}},
    };
    for (const auto& c : cases) {
        HRTF output;
        ASSERT_TRUE(set.equalize(output, c.kind));
        for (size_t k = 0; k < 9; ++k)
            EXPECT_NEAR(output.shell(0).filter(1, 7)[k], c.expected[k], 5e-4f)
                << int(c.kind) << " " << k;
    }
}

TEST(HRTFEqualization, TheFrontCountsMost) {
    // Twice as loud ahead, −z, as elsewhere.
    HRTF set = evenSet(std::vector<float>(9, 1.0f));
    HRTF::Shell& shell = set.editShell(0);
    for (size_t s = 0; s < shell.sampleCount; ++s)
        if (shell.directions[s][2] < -0.3f)
            for (size_t c = 0; c < 2; ++c) shell.filter(c, s)[4] = 2.0f;
    HRTF diffuse, frontal;
    ASSERT_TRUE(set.equalize(diffuse, Equalization::DiffuseField));
    ASSERT_TRUE(set.equalize(frontal, Equalization::Frontal));
    const auto relative = [](const HRTF& set) {
        // Bin 3 is the same in all directions, so the ratio shows bin 4 without the factor common
        // to both.
        const float* filter = set.shell(0).filter(0, 0);
        return filter[4] / filter[3];
    };
    const float original = relative(set);
    // Frontal divides the bin nearly as if every direction were twice as loud. The diffuse mean,
    // in which the quieter directions count for more, divides it by less than 1.6.
    EXPECT_NEAR(relative(frontal), original / 2.0f, 0.1f * original);
    EXPECT_GT(relative(diffuse), original / 1.6f);
}

TEST(HRTFEqualization, EveryDomainGetsTheSameFactors) {
    HRTF set = evenSet({1, 1, 2, 3, 2, 1, 1, 2, 1});
    const float curve[9] = {1, 2, 1, 0.5f, 1, 3, 1, 2, 4};
    HRTF scaled = set;
    // Scaled as plain magnitudes, this is what the other domains are held against: bin 3 becomes 3
    // · 0.5 = 1.5.
    ASSERT_TRUE(scaled.applyEQCurve(curve));
    const HRTF::SHConversion conversion;
    // A factor multiplies both parts of a spectrum, is a sum in logarithms, and in Polar concerns
    // the magnitude but not the phase.
    for (const Domain domain : {Domain::Spectrum, Domain::LogMagnitude, Domain::Polar}) {
        HRTF other, back;
        ASSERT_TRUE(set.convertFormat(other, 16, 48000.0f, Representation::Sampled, domain,
                                      HRTF::Phase::Linear, conversion, nullptr));
        ASSERT_TRUE(other.applyEQCurve(curve));
        ASSERT_TRUE(other.convertFormat(back, 16, 48000.0f, Representation::Sampled,
                                        Domain::Magnitude, HRTF::Phase::Linear, conversion,
                                        nullptr));
        for (size_t k = 0; k < 9; ++k)
            EXPECT_NEAR(back.shell(0).filter(1, 3)[k], scaled.shell(0).filter(1, 3)[k], 1e-3f)
                << int(domain) << " " << k;
    }
}

TEST(HRTFEqualization, TakesWhatCanNotBeScaledThroughSpectra) {
    const HRTF set = evenSet({1, 1, 2, 3, 2, 1, 1, 2, 1});
    HRTF::SHConversion conversion;
    // Order 3 means 16 coefficients, fewer than the 24 directions they are fitted to.
    conversion.order = 3;
    const struct {
        Representation representation;
        Domain domain;
    } forms[] = {{Representation::Sampled, Domain::Time},
                 {Representation::SphericalHarmonics, Domain::Time},
                 {Representation::SphericalHarmonics, Domain::LogMagnitude}};
    for (const auto& form : forms) {
        HRTF source, output;
        ASSERT_TRUE(set.convertFormat(source, 16, 48000.0f, form.representation, form.domain,
                                      HRTF::Phase::Minimum, conversion, nullptr));
        ASSERT_TRUE(source.equalize(output, Equalization::DiffuseField));
        EXPECT_EQ(output.representation(), form.representation);
        EXPECT_EQ(output.domain(), form.domain);

        float left[16], right[16];
        float* const outputs[] = {left, right};
        float delays[2];
        ASSERT_GT(
            output.interpolate(Domain::Magnitude, HRTF::Phase::Minimum, HRTF::Interpolation::Blend,
                               {1, 2, 3}, outputs, delays, nullptr),
            0u);
        // Bin 0 is left out because its boost is limited: to reach the mean of 14 / 9 it needs
        // 1.56 but gets 1.41, so it ends near 0.45.
        for (size_t k = 1; k < 9; ++k) EXPECT_NEAR(left[k], 0.5f, 0.02f) << k;
    }
}

TEST(HRTFEqualization, RefusesWhatItCanNotDo) {
    const float curve[9] = {};
    HRTF output;
    EXPECT_FALSE(HRTF().equalize(output, Equalization::Level));
    EXPECT_FALSE(HRTF(2, 16, 48000.0f, Representation::Sampled, Domain::Time).applyEQCurve(curve));

    // Three directions surround nothing, so there is no mean to go by.
    HRTF few = evenSet(std::vector<float>(9, 1.0f));
    few.setShellSampleCount(0, 3);
    EXPECT_FALSE(few.equalize(output, Equalization::DiffuseField));

    const HRTF silent = evenSet(std::vector<float>(9, 0.0f));
    ASSERT_TRUE(silent.equalize(output, Equalization::DiffuseField));
    // The mean is 0 here, and dividing 0 by it would give NaN, which fails this comparison.
    for (size_t k = 0; k < 9; ++k) EXPECT_EQ(output.shell(0).filter(0, 0)[k], 0.0f);
}

} // namespace
