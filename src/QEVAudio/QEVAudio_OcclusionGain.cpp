#include "QEVAudio/QEVAudio_OcclusionGain.h"

#include "QEVAudio/signal/Dsp.h"

#include <algorithm>
#include <cmath>

namespace QevHQ {

namespace {

constexpr float kSecondsToClose = 0.15f;
constexpr float kSecondsToOpen = 0.05f;

/// A step of 100 dB below full level isn't heard.
constexpr float kInaudibleStep = 1e-5f;

} // namespace

void OcclusionGain::apply(float* left, float* right, int frames, int sampleRate) {
    if (current_ == 1.0f && target_ == 1.0f) return;

    // Each block aims at the target anew, so that longer ramps end in a curve.
    const float seconds = current_ > target_ ? kSecondsToClose : kSecondsToOpen;
    const float step = (target_ - current_) / (float(sampleRate) * seconds);
    const int rampFrames = std::min(frames, int(float(sampleRate) * seconds));
    for (float* output : {left, right}) {
        Dsp::rampMono(output, output, rampFrames, current_, step);
        Dsp::ampMono(output + rampFrames, output + rampFrames, frames - rampFrames, target_);
    }
    current_ += float(rampFrames) * step;
    if (rampFrames < frames || std::fabs(target_ - current_) < kInaudibleStep) current_ = target_;
}

} // namespace QevHQ
