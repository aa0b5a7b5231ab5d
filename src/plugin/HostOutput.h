#pragma once

#include <algorithm>
#include <cstddef>

#include "QEVAudio/signal/Dsp.h"

/// One block of interleaved samples that an effect gives to the host.
struct HostOutput {
    float* samples;
    size_t frames;
    int channels;

    void clear() const { std::fill_n(samples, frames * channels, 0.0f); }

    /// Writes what each ear hears to the first two channels, or the mean of both to a single one.
    /// Further channels fall silent.
    void write(const float* left, const float* right) const {
        if (channels == 2) return QevHQ::Dsp::interleave2x32(left, right, samples, int(frames));
        clear();
        add(left, right);
    }

    /// Adds it likewise. Further channels stay as they are.
    void add(const float* left, const float* right) const {
        if (channels == 2) return QevHQ::Dsp::mixInterleave2xf32(left, right, samples, int(frames));
        for (size_t i = 0; i < frames; ++i) {
            float* const frame = samples + i * channels;
            if (channels == 1) {
                frame[0] += 0.5f * (left[i] + right[i]);
            } else if (channels > 2) {
                frame[0] += left[i];
                frame[1] += right[i];
            }
        }
    }
};
