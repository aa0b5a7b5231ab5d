#pragma once

#include <algorithm>
#include <cstddef>

/// One block of interleaved samples that an effect gives to the host.
struct HostOutput {
    float* samples;
    size_t frames;
    int channels;

    void clear() const { std::fill_n(samples, frames * channels, 0.0f); }

    /// Adds what each ear hears to the first two channels, or the mean of both to a single one.
    void add(const float* left, const float* right, size_t stride = 1) const {
        if (channels == 1) {
            for (size_t i = 0; i < frames; ++i)
                samples[i] += 0.5f * (left[i * stride] + right[i * stride]);
        } else if (channels > 1) {
            for (size_t i = 0; i < frames; ++i) {
                samples[i * channels] += left[i * stride];
                samples[i * channels + 1] += right[i * stride];
            }
        }
    }
};
