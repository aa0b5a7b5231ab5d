/*
 * Sends short pulses through the partitioned convolver and checks when, where and how loud they
 * come out. The responses are synthetic: tapAt() builds one with a single tap, so the output is
 * the input delayed, in one channel. The host runs at 48 kHz and the responses at 24 kHz, which
 * makes a burst of 2048 host samples one partition. Output lags by one such burst, so outputFor()
 * returns what the call before it put in.
 */
#include "QEVAudio/reverb/OladConvolver.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <memory>
#include <vector>

#include "QEVAudio/signal/HalfFloats.h"
#include "math/LargestError.h"

namespace QevHQ {
namespace {

using OladConv::kBlockSize;
using OladConv::kSpectrumSize;

constexpr int kHostRate = 48000;
constexpr int kBurst = 2048;
using Response = RoomResponse<4>;

/// A single tap of 1.
std::unique_ptr<Response> tapAt(int sample, int channel) {
    auto response = std::make_unique<Response>();
    response->header = {"Tap", kBlockSize, 4, 4, kHostRate / 2, 2.0f, sizeof response->spectra,
                        1,     0x00010000};
    Fft fft(Fft::Real, kSpectrumSize);
    Samples spectrum(kSpectrumSize);
    // The factors undo what playback multiplies by: the header's gain, the spectrum size from an
    // unnormalised transform there and back, and 2 for the step to twice the rate.
    spectrum[sample % kBlockSize] = 1.0f / (2 * kSpectrumSize * response->header.gain());
    fft.forward(spectrum.data(), spectrum.data());
    // 2^-14 is the smallest normal half float. Anything below would become a subnormal, so it is
    // set to zero first.
    for (float& value : spectrum) value = std::fabs(value) < 0x1p-14f ? 0.0f : value;
    Dsp::convertFloatsToHalfsIEEE(spectrum.data(), response->spectra[sample / kBlockSize][channel],
                                  kSpectrumSize);
    return response;
}

/// A bell without anything above 12 kHz.
float pulse(int samplesFromPeak) {
    // The standard deviation is 3 samples. Half of the responses' 24 kHz is 12 kHz, so a sharper
    // pulse would lose part of its spectrum and come back changed.
    return std::exp(-0.5f * float(samplesFromPeak * samplesFromPeak) / 9.0f);
}

class OladConvolverTest : public testing::Test {
protected:
    /// Returns the four channels.
    std::vector<Samples> play(const Samples& input, int blockLength) {
        std::vector<Samples> outputs(4, Samples(input.size()));
        // Collects the return values of process() for this call alone, so a test can ask about its
        // last burst.
        sounds = false;
        for (int done = 0; done < int(input.size()); done += blockLength) {
            const int frames = std::min(blockLength, int(input.size()) - done);
            sounds |= convolver.process(
                &input[done],
                {&outputs[0][done], &outputs[1][done], &outputs[2][done], &outputs[3][done]},
                frames);
        }
        return outputs;
    }

    /// The peak of the first channel in the burst after one with a pulse.
    float outputFor(float level) {
        Samples input(kBurst);
        for (int i = 0; i < kBurst; ++i) input[i] = level * pulse(i - 1000);
        return play(input, kBurst)[0][1000];
    }

    OladConvolver convolver{kHostRate};
    bool sounds = false;
};

TEST_F(OladConvolverTest, ATapReturnsThePulse) {
    for (const int blockLength : {441, 1024, 4096}) {
        for (const auto& [tap, channel] : {std::pair(0, 0), {1023, 1}, {1500, 2}, {4095, 3}}) {
            const auto response = tapAt(tap, channel);
            // Without the reset, the response of the tap before would fade out over the 1 s given
            // below and mix into this one.
            convolver.reset();
            convolver.setIR(&response->header, INFINITY, 1.0f);
            const int peak = 1900; // rings on into the next block
            // Long enough for the last tap: its pulse peaks at 1900 + 2048 + 2 × 4095 = 12138 of
            // 14336 samples.
            Samples input(7 * kBurst);
            for (int i = 0; i < 2 * kBurst; ++i) input[i] = 0.5f * pulse(i - peak);
            const std::vector<Samples> outputs = play(input, blockLength);
            for (int c = 0; c < 4; ++c) {
                LargestError error;
                for (int i = 0; i < int(input.size()); ++i) {
                    // One burst of latency, then two host samples for each sample of the tap.
                    const float expected = c == channel ? pulse(i - peak - kBurst - 2 * tap) : 0.0f;
                    error.add(outputs[c][i] - 0.5f * expected);
                }
                EXPECT_LT(error.value(), c == channel ? 0.005f : 1e-9f)
                    << blockLength << " " << tap;
            }
        }
    }
}

TEST_F(OladConvolverTest, FadesToSilence) {
    const auto response = tapAt(0, 0);
    convolver.setIR(&response->header, INFINITY, 1.0f);
    outputFor(1.0f);
    for (int n = 0; n < 24; ++n) {
        // Asking for silence again at n = 8 and 16 must not start the fade anew.
        if (n % 8 == 0) convolver.setIR(nullptr, 0, 1.0f);
        const float left = 1.0f - float(n) / 24.0f;
        const float before = n == 0 ? 1.0f : left + 1.0f / 24.0f;
        // The gain is one burst old and, with no other response to blend with, squared: at n = 12
        // it is (13 ÷ 24)², or 0.29.
        EXPECT_NEAR(outputFor(1.0f), before * before, 0.01f) << n;
    }
    outputFor(1.0f);
    outputFor(1.0f);
    EXPECT_EQ(outputFor(1.0f), 0.0f);
    EXPECT_FALSE(sounds);
}

TEST_F(OladConvolverTest, AResponseAfterSilenceHearsNoOldSound) {
    const auto near = tapAt(0, 0), far = tapAt(3 * kBlockSize, 0);
    convolver.setIR(&near->header, INFINITY, 0.0f);
    outputFor(1.0f);
    convolver.setIR(nullptr, 0, 0.0f);
    outputFor(1.0f);
    convolver.setIR(&far->header, INFINITY, 0.0f);
    outputFor(0.0f); // the end of the first response
    // The two pulses from before would return through the far tap after 1 + 3 bursts, which falls
    // into this loop, had the convolver kept them.
    for (int burst = 0; burst < 4; ++burst) EXPECT_LT(std::fabs(outputFor(0.0f)), 1e-6f) << burst;
    // New sound is heard again.
    outputFor(1.0f);
    for (int burst = 0; burst < 3; ++burst) outputFor(0.0f);
    EXPECT_NEAR(outputFor(0.0f), 1.0f, 0.01f);
}

TEST_F(OladConvolverTest, HearsQuietSound) {
    const auto response = tapAt(0, 0);
    convolver.setIR(&response->header, INFINITY, 1.0f);
    outputFor(4e-5f);
    EXPECT_NEAR(outputFor(0.0f), 4e-5f, 4e-7f);
}

TEST_F(OladConvolverTest, ForgetsWhatIsSilentOrNoNumber) {
    const auto response = tapAt(0, 0);
    for (const float level :
         {3e-5f, std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()}) {
        convolver.reset();
        convolver.setIR(&response->header, INFINITY, 1.0f);
        // The limit lies between this 3e-5 and the 4e-5 of the test above. Infinity also brings
        // NaN into the input, as infinity × 0, where the pulse has underflowed to zero.
        outputFor(level);
        EXPECT_EQ(outputFor(0.0f), 0.0f) << level;
        EXPECT_FALSE(sounds);
    }
}

TEST_F(OladConvolverTest, RefusesForeignResponses) {
    const auto right = tapAt(0, 0);
    convolver.setIR(&right->header, INFINITY, 0.0f);

    using OladConv::IRheader;
    const struct {
        uint32_t IRheader::*field;
        uint32_t value;
    } cases[] = {{&IRheader::blockSize, 512},  {&IRheader::partitionCount, 0},
                 {&IRheader::channelCount, 5}, {&IRheader::sampleRate, 16000},
                 {&IRheader::flags, 0},        {&IRheader::version, 2}};
    testing::internal::CaptureStdout();
    for (const auto& [field, value] : cases) {
        // The tap is in channel 1, so a response accepted by mistake would silence channel 0,
        // which is the one that outputFor() reads.
        const auto wrong = tapAt(0, 1);
        wrong->header.*field = value;
        convolver.setIR(&wrong->header, INFINITY, 0.0f);
        outputFor(1.0f);
        EXPECT_NEAR(outputFor(1.0f), 1.0f, 0.01f) << value;
    }
    // Six refusals, but a single message.
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "checkIR: \nQevHQ::OladConvolver::checkIR( Tap ): incompatible IR format!\n");
}

} // namespace
} // namespace QevHQ
