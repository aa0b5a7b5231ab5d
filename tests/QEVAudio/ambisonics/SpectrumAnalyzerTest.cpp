/*
 * Feeds sines of known amplitude to a SpectrumAnalyzer and reads its bins back, to pin down scale,
 * window, averaging and channel layout. Sound enters by processBuffer in interleaved frames, and
 * the two getters return 512 bins for a transform of 1024 samples, either for each channel or for
 * one direction of an ambisonic field. The running average outlives a query, so many tests push
 * enough frames for it to settle first.
 */
#include "QEVAudio/ambisonics/SpectrumAnalyzer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

namespace QevHQ {
namespace {

using testing::Each;

/// A sine on a bin of a transform of 1024 samples.
std::vector<float> sine(int bin, int count) {
    std::vector<float> samples(count);
    for (int i = 0; i < count; ++i) {
        samples[i] = float(std::sin(2.0 * std::numbers::pi * bin * i / 1024.0 + 0.7));
    }
    return samples;
}

TEST(SpectrumAnalyzer, AcceptsWhatTheTransformTakes) {
    EXPECT_TRUE(SpectrumAnalyzer::accepts(1, 32, 0));
    EXPECT_TRUE(SpectrumAnalyzer::accepts(16, 1024, 1024));
    // Each row breaks one rule: no channels, no transform, a length that is no power of two, or an
    // overlap below 0 or above the length. 1 << 30 is a power of two, so those rows are refused
    // for their sheer size.
    const int refused[][3] = {{0, 1024, 0},      {1, 0, 0},       {1, 1000, 0},
                              {1, 1024, -1},     {1, 1024, 1025}, {1, 1 << 30, 1 << 30},
                              {1 << 30, 1024, 0}};
    for (const auto& [channels, fftSize, overlap] : refused) {
        EXPECT_FALSE(SpectrumAnalyzer::accepts(channels, fftSize, overlap)) << fftSize;
    }
}

TEST(SpectrumAnalyzer, ASineMeasuresItsAmplitude) {
    SpectrumAnalyzer analyzer(2, 1024, 512);
    const std::vector<float> wave = sine(32, 1024 * 16);
    std::vector<float> stereo;
    for (const float x : wave) stereo.insert(stereo.end(), {x, -0.5f * x});
    // Bins are interleaved like the samples: bin b of channel c is at 2 * b + c.
    std::vector<float> bins(2 * 512);
    // 16 * 1024 frames make 32 steps of 512, and a step is 1024 floats because there are two
    // channels.
    for (int i = 0; i < 16 * 2; ++i) {
        analyzer.processBuffer(&stereo[i * 1024], 512, 2);
        analyzer.getSpectrumMultiChannel(bins.data());
    }
    EXPECT_NEAR(bins[2 * 32], 1.0f, 1e-4f);
    EXPECT_NEAR(bins[2 * 32 + 1], 0.5f, 1e-4f);
    // The window's side: 0.23 ÷ 0.54.
    EXPECT_NEAR(bins[2 * 31], 0.4259f, 1e-4f);
    EXPECT_NEAR(bins[2 * 33], 0.4259f, 1e-4f);
    // Two bins away the window has no line left, so a sine on a bin touches just three bins.
    EXPECT_NEAR(bins[2 * 34], 0.0f, 1e-4f);
}

TEST(SpectrumAnalyzer, ANewFrameCountsAsMuchAsAllBefore) {
    SpectrumAnalyzer analyzer(1, 1024, 0);
    const std::vector<float> wave = sine(32, 1024);
    std::vector<float> bins(512);
    // The average starts at 0 and moves half the way to 1 with each frame: 0.5, 0.75, 0.875.
    for (const float expected : {0.5f, 0.75f, 0.875f}) {
        // 1000 and 24 samples complete one frame of 1024, so a frame may arrive in pieces.
        analyzer.processBuffer(wave.data(), 1000, 1);
        analyzer.processBuffer(wave.data() + 1000, 24, 1);
        analyzer.getSpectrumMultiChannel(bins.data());
        EXPECT_NEAR(bins[32], expected, 1e-4f);
        analyzer.getSpectrumMultiChannel(bins.data());
        EXPECT_NEAR(bins[32], expected, 1e-4f) << "without new sound";
    }
    analyzer.reset();
    analyzer.getSpectrumMultiChannel(bins.data());
    EXPECT_THAT(bins, Each(0.0f));
}

/// From each frame to the next, the sine's phase turns by half.
TEST(SpectrumAnalyzer, ListensInADirectionOfAnAmbisonicField) {
    const QEV::Vector3<float> source{0.48f, 0.6f, -0.64f};
    float gains[4];
    SpectrumAnalyzer::calculateAmbisonicCoefficients(source, 1, gains);
    // 33 is odd: a step of 512 samples holds 16.5 periods. An average of complex values would
    // cancel out, one of magnitudes doesn't.
    const std::vector<float> wave = sine(33, 1024 * 16);
    std::vector<float> field;
    for (const float x : wave) {
        for (const float gain : gains) field.push_back(gain * x);
    }
    SpectrumAnalyzer analyzer(4, 1024, 512);
    std::vector<float> bins(512);
    for (int i = 0; i < 32; ++i) {
        analyzer.processBuffer(&field[i * 2048], 512, 4);
        analyzer.getSpectrumAmbisonic(gains, bins.data());
    }
    // The first order hears 1 + cos(angle).
    EXPECT_NEAR(bins[33], 2.0f, 1e-3f);
    float opposite[4];
    SpectrumAnalyzer::calculateAmbisonicCoefficients(source * -1.0f, 1, opposite);
    // No sound arrives between the two queries, so the answer for the new gains must come from
    // frames taken in before, without a rest of the 2 heard in the other direction.
    analyzer.getSpectrumAmbisonic(opposite, bins.data());
    EXPECT_NEAR(bins[33], 0.0f, 1e-3f);

    // The channels' own spectra have taken in the same frames.
    std::vector<float> channels(4 * 512);
    analyzer.getSpectrumMultiChannel(channels.data());
    EXPECT_NEAR(channels[4 * 33], 1.0f, 1e-3f);
}

TEST(SpectrumAnalyzer, TakesAnyNumberOfChannelsAndFrames) {
    const std::vector<float> wave = sine(32, 4096);
    for (const int channels : {0, 1, 2, 5}) {
        std::vector<float> input(4096 * channels);
        // With 0 channels the input is empty and the loop doesn't run, so nothing is divided by
        // zero.
        for (size_t i = 0; i < input.size(); ++i)
            input[i] = float(i % channels + 1) * wave[i / channels];
        // The overlap is the whole length. Without overlap, 4096 samples would be 4 frames and the
        // average would stop at 1 - 1/16 = 0.9375, outside the tolerance.
        SpectrumAnalyzer analyzer(2, 1024, 1024);
        analyzer.processBuffer(input.data(), 4096, channels);
        std::vector<float> bins(2 * 512);
        analyzer.getSpectrumMultiChannel(bins.data());
        EXPECT_NEAR(bins[2 * 32], channels > 0 ? 1.0f : 0.0f, 1e-4f) << channels;
        // Channel c carries c + 1 times the wave. Channels the input lacks stay silent, and those
        // beyond the analyzer's two are ignored.
        EXPECT_NEAR(bins[2 * 32 + 1], channels > 1 ? 2.0f : 0.0f, 1e-4f) << channels;
    }
}

} // namespace
} // namespace QevHQ
