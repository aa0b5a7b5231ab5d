#pragma once

#include <cmath>
#include <cstddef>

#include "scene/Tuning.h"

namespace qeva {

/// How loudly a pair still rings after its sources have left it.
class TailMeter {
public:
    void measure(const float* samples, size_t frames, float sampleRate) {
        const float seconds = float(frames) / sampleRate;
        float energy = energy_ * std::exp(-seconds / smoothingTime);
        for (size_t n = 0; n < frames; ++n) energy += samples[n] * samples[n];
        energy_ = energy;
        seconds_ += seconds;
    }

    /// Of the last tenth of a second, about.
    float energy() const { return energy_; }

    /// No sound can be hidden in the pair's delays any more: from now on it only gets fainter.
    bool hasSettled() const {
        return seconds_ > tuning::sourceGainFallTime + tuning::maxPreDelay + tuning::maxPathDelay;
    }

private:
    static constexpr float smoothingTime = 0.1f;

    float energy_ = 0.0f;
    float seconds_ = 0.0f;
};

} // namespace qeva
