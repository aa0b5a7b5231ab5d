#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>
#include <span>
#include <vector>

/// Sounds to play, and ways to listen to them with numbers. All at 48 kHz.
namespace signals {

constexpr float rate = 48000;
using Samples = std::vector<float>;

/// Of amplitude 1.
inline Samples sine(size_t frames, size_t hertz = 1000) {
    Samples samples(frames);
    for (size_t n = 0; n < frames; ++n)
        samples[n] = float(std::sin(2 * std::numbers::pi * double(n * hertz % 48000) / 48000));
    return samples;
}

inline Samples impulse(size_t frames) {
    Samples samples(frames);
    samples[0] = 1;
    return samples;
}

inline Samples noise(size_t frames, unsigned seed = 1) {
    std::minstd_rand random(seed);
    Samples samples(frames);
    for (float& sample : samples) sample = std::uniform_real_distribution<float>(-1, 1)(random);
    return samples;
}

/// NaN if any sample is.
inline double energy(std::span<const float> samples) {
    double total = 0;
    for (const float sample : samples) total += double(sample) * sample;
    return total;
}

/// Of a sine, over its last 20 periods.
inline double amplitude(std::span<const float> samples) {
    return std::sqrt(energy(samples.last(960)) / 480);
}

/// The first frame from `from` on that is louder than the floor; the length if there is none.
inline size_t onset(std::span<const float> samples, size_t from = 0, float floor = 0) {
    while (from < samples.size() && std::abs(samples[from]) <= floor) ++from;
    return from;
}

} // namespace signals
