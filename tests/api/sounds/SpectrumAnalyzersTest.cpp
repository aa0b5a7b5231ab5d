#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "qevAudio.h"

namespace {

using testing::Each;

/// An analyser of first-order fields. What it hears is a sine on one of its bins, which comes from
/// the direction (2, 3, −6) ÷ 7.
class SpectrumAnalyzers : public testing::Test {
protected:
    static constexpr int size = 64, overlap = 16, bins = size / 2, bin = 8;
    static constexpr float gains[] = {1, -2 / 7.0f, 3 / 7.0f, 6 / 7.0f}; // W Y Z X

    void SetUp() override {
        ASSERT_EQ(qevAudio_CreateSpectrumAnalyzer(4, size, overlap, &analyzer), qevAudioSuccess);
    }
    ~SpectrumAnalyzers() override {
        EXPECT_EQ(qevAudio_DestroySpectrumAnalyzer(analyzer), qevAudioSuccess);
    }

    /// Enough for one frame. For the channels each counts as much as all before it, so the first
    /// shows half.
    void hear() {
        constexpr int frames = size + overlap; // pushes out the silence that it begins with
        std::vector<float> field;
        for (int i = 0; i < frames; ++i)
            for (const float gain : gains)
                field.push_back(gain * float(std::sin(2 * std::numbers::pi * bin * i / size)));
        EXPECT_EQ(
            qevAudio_SpectrumAnalyzerProcessBufferInterleaved(analyzer, field.data(), frames, 4),
            qevAudioSuccess);
    }

    /// A row for each bin. Hamming's window puts 0.23 ÷ 0.54 of a sine into the two bins beside it.
    static auto isSpectrumOf(const std::vector<float>& amplitudes) {
        std::vector<float> rows;
        for (int i = 0; i < bins; ++i) {
            const float share = i == bin ? 1 : std::abs(i - bin) == 1 ? 0.23f / 0.54f : 0;
            for (const float amplitude : amplitudes) rows.push_back(share * amplitude);
        }
        return testing::Pointwise(testing::FloatNear(1e-5f), rows); // the transform's rounding
    }

    void* analyzer = nullptr;
};

TEST_F(SpectrumAnalyzers, MeasureEachChannelUntilTheyAreReset) {
    std::vector<float> magnitudes(4 * bins, 9.0f);
    const auto measure = [&] {
        EXPECT_EQ(qevAudio_SpectrumAnalyzerGetSpectrumInterleaved(analyzer, magnitudes.data()),
                  qevAudioSuccess);
        return magnitudes;
    };
    hear();
    EXPECT_THAT(measure(), isSpectrumOf({0.5f, 1 / 7.0f, 1.5f / 7, 3 / 7.0f}));
    EXPECT_EQ(qevAudio_ResetSpectrumAnalyzer(analyzer), qevAudioSuccess);
    EXPECT_THAT(measure(), Each(0));
}

/// At first order a direction has 1 + the cosine of its angle to the sound.
TEST_F(SpectrumAnalyzers, ListenInADirection) {
    const struct {
        float x, y, z, cosine;
    } cases[] = {{1, 0, 0, 2 / 7.0f},
                 {0, 1, 0, 3 / 7.0f},
                 {0, 0, 1, -6 / 7.0f},
                 {2 / 7.0f, 3 / 7.0f, -6 / 7.0f, 1}};
    hear();
    for (const auto& [x, y, z, cosine] : cases) {
        float coefficients[4]{}, magnitudes[bins]{};
        EXPECT_EQ(qevAudio_SpectrumAnalyzerCalculateAmbisonicCoefficients(analyzer, 1, coefficients,
                                                                          x, y, z),
                  qevAudioSuccess);
        EXPECT_EQ(qevAudio_SpectrumAnalyzerGetSpectrumAmbisonic(analyzer, coefficients, magnitudes),
                  qevAudioSuccess);
        EXPECT_THAT(magnitudes, isSpectrumOf({1 + cosine})) << "cosine " << cosine;
    }
}

} // namespace
