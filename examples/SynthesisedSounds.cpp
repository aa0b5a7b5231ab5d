/*
 * Computes three test sounds sample by sample, as floats at 48000 Hz. Each function fills a vector
 * of fixed length from oscillators or noise, shaped by an envelope, and keeps no state between
 * calls.
 */
#include "SynthesisedSounds.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace {

constexpr float sampleRate = 48000.0f;
constexpr float pi = 3.14159265f;

} // namespace

/// A beating of wings, 190 times a second and never quite even. Without its lows, which tell the
/// ears little.
std::vector<float> buzzingBee(float seconds) {
    constexpr float fade = 0.2f;
    std::vector<float> samples(size_t(seconds * sampleRate));
    float phase = 0.0f, lows = 0.0f;
    for (size_t i = 0; i < samples.size(); ++i) {
        const float t = float(i) / sampleRate;
        const float pitch =
            190.0f + 12.0f * std::sin(2 * pi * 2.3f * t) + 6.0f * std::sin(2 * pi * 7.1f * t);
        // Adding up steps keeps the wave unbroken while the pitch wanders between 172 and 208 Hz.
        // The phase stays below 1.
        phase = std::fmod(phase + pitch / sampleRate, 1.0f);
        const float saw = 2.0f * phase - 1.0f;
        // Follows the saw slowly, so that subtracting it below takes out the lows.
        lows += 0.2f * (saw - lows);
        // The last factor climbs from 0 to 1 over the first 0.2 s and falls likewise at the end:
        // at 0.05 s it is 0.25.
        samples[i] = (saw - lows) * (0.4f + 0.1f * std::sin(2 * pi * 11.0f * t)) *
                     std::min({t, seconds - t, fade}) / fade;
    }
    return samples;
}

std::vector<float> rushingWind(float seconds) {
    std::vector<float> samples(size_t(seconds * sampleRate));
    // The fixed seed gives the same noise on each call.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> noise(-1.0f, 1.0f);
    float smooth = 0.0f;
    for (size_t i = 0; i < samples.size(); ++i) {
        const float white = noise(random);
        smooth += 0.15f * (white - smooth);
        samples[i] = (smooth + 0.25f * white) * std::sin(pi * float(i) / float(samples.size()));
    }
    return samples;
}

/// Wood that rings at three frequencies, and the click of the knuckle.
std::vector<float> threeKnocks() {
    constexpr float gap = 0.35f, length = 1.2f;
    std::vector<float> samples(size_t(length * sampleRate));
    for (size_t i = 0; i < samples.size(); ++i) {
        // Time starts again at 0 every 0.35 s, which strikes the next knock. By then the last one
        // has decayed to almost nothing.
        const float t = std::fmod(float(i) / sampleRate, gap);
        // Stops before a fourth knock at 1.05 s. The rest stays silent.
        if (float(i) / sampleRate > 3 * gap) break;
        samples[i] = 0.5f * std::sin(2 * pi * 210.0f * t) * std::exp(-t * 35.0f) +
                     0.4f * std::sin(2 * pi * 570.0f * t) * std::exp(-t * 55.0f) +
                     0.5f * std::sin(2 * pi * 2900.0f * t) * std::exp(-t * 400.0f);
    }
    return samples;
}
