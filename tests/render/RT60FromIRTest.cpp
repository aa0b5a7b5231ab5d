/*
 * Builds histograms of energy over time with known decays and checks the reverberation times that
 * RT60FromIR fits to them. Each band of a SIMD array carries a case of its own, so one call covers
 * them all and would show one band disturbing another. The second test cuts slow decays off early.
 */
#include "render/RT60FromIR.h"

#include <gmock/gmock.h>

#include <vector>

using namespace qeva;

namespace {

constexpr float binWidth = 1024.0f / 44100;

std::vector<float> decay(size_t bins, float rt60, float lateShare = 0, float lateRT60 = 1) {
    std::vector<float> energies;
    for (size_t bin = 0; bin < bins; ++bin) {
        const float t = float(bin) * binWidth;
        // Down by 60 dB, a factor of 10⁻⁶, at t = rt60. The second decay starts at lateShare and
        // adds nothing by default.
        energies.push_back(std::pow(10.0f, -6 * t / rt60) +
                           lateShare * std::pow(10.0f, -6 * t / lateRT60));
    }
    return energies;
}

TEST(RT60FromIR, FitsEachBandOnItsOwn) {
    const struct {
        const char* what;
        std::vector<float> energies;
        float rt60;
    } bands[] = {
        // 60 × the width ÷ 10 log(0.6 ÷ 0.1)
        {"two points", {0, 0, 0, 1, 0.5f, 0.1f}, 0.1790f},
        {"the onset has no say", {0, 0, 0, 1e-9f, 0.5f, 0.1f}, 0.1790f},
        // The slow one takes over 22 dB down.
        {"two slopes", decay(130, 0.3f, 0.001f, 2), 0.5099f},
        {"one slope", decay(130, 1.2f), 1.2f},
        {"no fall", {0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0.3f}, INFINITY},
        {"too few bins", {0, 0, 0, 0, 0, 0, 1, 1}, 0},
        {"at the floor", std::vector<float>(130, 1e-15f), 0},
        {"over within two bins", decay(130, 0.02f), 0.02f},
    };
    using Bands = math::SIMDArray<float, std::size(bands)>;
    // Longer than any case; the bins beyond a case stay 0.
    std::vector<Bands> histogram(140), curve(140);
    for (size_t b = 0; b < Bands::size(); ++b)
        for (size_t i = 0; i < bands[b].energies.size(); ++i)
            histogram[i][b] = bands[b].energies[i];

    Bands rt60;
    size_t decayStart;
    RT60FromIR::estimateRT60Robust(histogram.data(), curve.data(), histogram.size(), binWidth,
                                   1e-15f, rt60, decayStart);
    for (size_t b = 0; b < Bands::size(); ++b)
        EXPECT_THAT(rt60[b], testing::FloatNear(bands[b].rt60, 1e-4f)) << bands[b].what;
    EXPECT_EQ(decayStart, 7u) << "one past the latest first bin";

    // Without bins both results must still be written, replacing those of the call above. The band
    // count is spelled out because a null pointer cannot tell it.
    RT60FromIR::estimateRT60Robust<8>(nullptr, nullptr, 0, binWidth, 1e-15f, rt60, decayStart);
    EXPECT_EQ(sum(rt60), 0);
    EXPECT_EQ(decayStart, 0u);
}

TEST(RT60FromIR, KnowsADecayThatIsCutOffByItsFirstSecond) {
    using Bands = math::SIMDArray<float, 4>;
    // 43 bins span 0.998 s, in which the decay of 4 s falls by just 15 dB. The missing tail must
    // not shorten the estimate.
    std::vector<Bands> histogram(43), curve(43);
    for (size_t b = 0; b < Bands::size(); ++b) {
        const std::vector<float> energies = decay(histogram.size(), float(b + 1));
        for (size_t i = 0; i < energies.size(); ++i) histogram[i][b] = energies[i];
    }
    Bands rt60;
    size_t decayStart;
    RT60FromIR::estimateRT60Robust(histogram.data(), curve.data(), histogram.size(), binWidth,
                                   1e-15f, rt60, decayStart);
    for (size_t b = 0; b < Bands::size(); ++b) EXPECT_NEAR(rt60[b], float(b + 1), 0.001f);
}

} // namespace
