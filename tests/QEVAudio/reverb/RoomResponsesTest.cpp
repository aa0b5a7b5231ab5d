/*
 * Measures the room responses that are built in, to catch data that is damaged, scaled wrongly or
 * sounds unlike its place. channel() turns the stored half-float spectra back into an impulse
 * response at 24 kHz, from which the tests take decay time, energy and echo density. The last test
 * plays a low tone through the real convolver instead, since ticks between partitions show only
 * there.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "QEVAudio/reverb/OladConvolver.h"
#include "QEVAudio/signal/Fft.h"
#include "QEVAudio/signal/HalfFloats.h"
#include "math/LargestError.h"

namespace QevHQ {
namespace {

using OladConv::kBlockSize;
using OladConv::kSpectrumSize;

constexpr int kSampleRate = 24000;

template <int Partitions>
Samples channel(const RoomResponse<Partitions>& response, int channel) {
    Fft fft(Fft::Real, kSpectrumSize);
    Samples result(Partitions * kBlockSize), block(kSpectrumSize);
    const float gain = 2.0f * response.header.gain(); // the convolver transforms to twice the rate
    for (int partition = 0; partition < Partitions; ++partition) {
        Dsp::convertHalfsToFloatsIEEE(response.spectra[partition][channel], block.data(),
                                      kSpectrumSize, gain);
        fft.inverse(block.data(), block.data());
        // Only the first half of the transform holds the partition's samples; the rest is room for
        // the convolution to spill into.
        std::copy_n(block.begin(), kBlockSize, &result[partition * kBlockSize]);
    }
    return result;
}

double energy(const Samples& signal) {
    double sum = 0.0;
    for (const float sample : signal) sum += double(sample) * sample;
    return sum;
}

/// Seconds in which the octave around a frequency fades by 60 dB, judged between −5 and −25 dB.
double t20(const Samples& response, double hertz) {
    constexpr int length = 1 << 18;
    Fft fft(Fft::Real, length);
    Samples signal(length);
    std::copy(response.begin(), response.end(), signal.begin());
    // The ordered transform sorts its output by frequency, which the index below relies on. Zeros
    // fill the signal up to the length of the transform.
    fft.forwardOrdered(signal.data(), signal.data());
    for (int i = 0; i < length; ++i) {
        // Values i and i + 1 of an even i are the real and imaginary part of one bin, hence i / 2.
        // The band kept for 1000 Hz runs from 707 to 1414 Hz.
        const double ratio = double(i / 2) * kSampleRate / length / hertz;
        if (ratio < std::sqrt(0.5) || ratio > std::sqrt(2.0)) signal[i] = 0.0f;
    }
    fft.inverseOrdered(signal.data(), signal.data());
    signal.resize(response.size());

    const double whole = energy(signal);
    double left = whole;
    int from = 0, to = 0;
    for (int i = 0; i < int(signal.size()); ++i) {
        // Sums the energy backwards in effect: left is what still comes after sample i. It falls
        // smoothly where the signal itself fluctuates, so the last sample above each limit is well
        // defined. Both limits are relative to the whole, so a constant scale from the transforms
        // cancels out.
        left -= double(signal[i]) * signal[i];
        if (left > whole * std::pow(10.0, -0.5)) from = i;
        if (left > whole * std::pow(10.0, -2.5)) to = i;
    }
    // From −5 to −25 dB are 20 dB, a third of 60. A decay of 1.9 s means 15200 samples between the
    // two.
    return 3.0 * (to - from) / kSampleRate;
}

template <int Partitions>
void check(const RoomResponse<Partitions>& response, const char* name, double decay) {
    SCOPED_TRACE(name);
    EXPECT_STREQ(response.header.name, name);
    EXPECT_EQ(response.header.dataSize, sizeof response.spectra);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(&response) % 64, 0u);
    for (const auto& partition : response.spectra) {
        for (const auto& spectrum : partition) {
            for (const uint16_t half : spectrum) {
                // Zeros and normal numbers pass. An exponent of 0 with a mantissa is a subnormal,
                // and 31 is infinity or NaN.
                const int exponent = half >> 10 & 31;
                ASSERT_TRUE((exponent > 0 || (half & 0x3FF) == 0) && exponent < 31) << half;
            }
        }
    }
    const Samples w = channel(response, 0);
    EXPECT_NEAR(t20(w, 1000.0), decay, 0.1);
    EXPECT_NEAR(energy(w), 4.0, 0.02); // with W 3 dB lower, 9 dB above the direct sound
}

TEST(RoomResponses, RingAsLongAsTheirPlaces) {
    const auto& [forest, garage] = builtInRoomResponses;
    check(forest, "DenseForest", 1.9);
    check(garage, "ParkingGarage", 2.5);
    // No sound comes from the sky above a forest.
    EXPECT_LT(energy(channel(forest, 3)), 0.2 * energy(channel(forest, 1)));
}

/// The normalised echo density: samples outside the standard deviation, against those of Gaussian
/// noise, of which 0.3173 lie there. It is 1 where single echoes can't be told apart.
TEST(RoomResponses, AreDenseFromTheStart) {
    const auto& [forest, garage] = builtInRoomResponses;
    for (const Samples& w : {channel(forest, 0), channel(garage, 0)}) {
        // From 20 to 100 ms, which are 1920 samples.
        const Samples early(w.begin() + kSampleRate / 50, w.begin() + kSampleRate / 10);
        const double variance = energy(early) / double(early.size());
        // Comparing squares with the variance is the same as comparing magnitudes with the
        // standard deviation, for a mean of zero.
        const auto outside = std::ranges::count_if(
            early, [&](float sample) { return double(sample) * sample > variance; });
        EXPECT_NEAR(double(outside) / double(early.size()) / 0.3173, 1.0, 0.15);
    }
}

/// A steady sine of the angular frequency ω obeys x[n + 1] + x[n − 1] = 2 cos(ω) x[n].
TEST(RoomResponses, LeaveLowTonesWithoutTicks) {
    constexpr int length = 250000; // longer than any response
    // 110 Hz at the 48 kHz that the convolver runs at.
    const double omega = 2 * std::numbers::pi * 110 / (2 * kSampleRate);
    Samples tone(length), w(length), others(length);
    for (int i = 0; i < length; ++i) tone[i] = float(std::sin(omega * i));

    const auto& [forest, garage] = builtInRoomResponses;
    for (const auto* response : {&forest.header, &garage.header}) {
        OladConvolver convolver(2 * kSampleRate);
        convolver.setIR(response, INFINITY, 0);
        convolver.process(tone.data(), {w.data(), others.data(), others.data(), others.data()},
                          length);
        LargestError peak, tick;
        // By now the whole response has filled with the tone, and its output is a steady sine of
        // any level and phase. The 5000 samples span at least two borders between partitions of
        // 2048. The loop stops one early because it reads w[i + 1].
        for (int i = length - 5000; i < length - 1; ++i) {
            peak.add(w[i]);
            tick.add(w[i + 1] + w[i - 1] - 2 * std::cos(omega) * w[i]);
        }
        EXPECT_LT(tick.value(), 0.005 * peak.value()) << response->name;
    }
}

} // namespace
} // namespace QevHQ
