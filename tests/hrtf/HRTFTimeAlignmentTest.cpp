#include <cmath>
#include <numbers>

#include "hrtf/HarmonicSets.h"

using namespace qeva;
using Domain = HRTF::Domain;

namespace {

TEST(HRTFTimeAlignment, HighFrequenciesLoseTheirDelays) {
    // Impulses, so that all levels are 1: without delay, 10 samples later, and in every direction
    // at another time, which harmonics of order 3 can't follow at high frequencies.
    const Directions directions = evenDirections(3);
    HRTF taps(3, 256, 48000.0f, HRTF::Representation::Sampled, Domain::Time), spectra;
    HRTF::Shell& shell = addSampledShell(taps, directions);
    std::fill_n(shell.filters.data(), shell.filters.size(), 0.0f);
    for (size_t s = 0; s < directions.size(); ++s) {
        shell.filter(0, s)[20] = 1.0f;
        shell.filter(1, s)[30] = 1.0f;
        shell.filter(2, s)[20 + s] = 1.0f;
    }
    HRTF::ThreadLocalData scratch;
    ASSERT_TRUE(taps.convertDomainInternal(spectra, Domain::Spectrum, {}, scratch));

    const struct {
        size_t bin;
        float samples; ///< how late 10 samples of delay still are
    } cases[] = {
        {3, 10.0f},                   // 563 Hz
        {19, 0.5f * 10.0f / 3.5625f}, // Half way the phase is half of that at 1 kHz.
        {100, 0.0f},                  // 18750 Hz
    };
    for (const auto& [low, high] : {std::pair(1000.0f, 6000.0f), std::pair(6000.0f, 1000.0f)}) {
        HRTF fitted;
        ASSERT_TRUE(spectra.convertToSH(
            fitted, {.order = 3, .lowFrequency = low, .highFrequency = high}, scratch));
        for (const auto& c : cases) {
            for (const size_t channel : {0, 1, 2}) {
                if (channel == 2 && c.samples > 0.0f) continue;
                // All are late by a period of 1 kHz.
                const float late = 48.0f + (channel == 1 ? c.samples : 0.0f);
                const float angle = 2.0f * std::numbers::pi_v<float> * float(c.bin) / 256.0f * late;
                for (const HRTF::Direction& d : evenDirections(2)) {
                    EXPECT_NEAR(atDirection(fitted, channel, int(2 * c.bin), d), std::cos(angle),
                                0.01)
                        << c.bin;
                    EXPECT_NEAR(atDirection(fitted, channel, int(2 * c.bin + 1), d),
                                -std::sin(angle), 0.01)
                        << c.bin;
                }
            }
        }
    }
}

} // namespace
