#include "dsp/DelayFilter.h"

namespace qeva {

void DelayFilter::initialize(const Configuration& configuration) {
    configuration_ = configuration;
    // Rounded up: at the longest delay, the oldest frame of a block still needs its neighbour.
    const double maxDelaySamples =
        double(configuration.limits.maxDelay) * configuration.limits.sampleRate;
    ring_.resize(configuration.channelCount,
                 size_t(std::ceil(maxDelaySamples)) + configuration.blockFrames);
    delay_ = {};
    reset();
}

void DelayFilter::reset() {
    std::fill_n(ring_.data(), ring_.size(), 0.0f);
    writePosition_ = 0;
    delay_.jumpToTarget();
}

void DelayFilter::process(const AudioBuffer& input, AudioBuffer& output, size_t frames) {
    if (frames == 0) return;
    const size_t ringLength = ring_.extent(1);
    const size_t untilEnd = std::min(frames, ringLength - writePosition_);
    const GlidingDelay::Tap tap = delay_.advance(frames, configuration_.limits);

    for (size_t c = 0; c < configuration_.channelCount; ++c) {
        const float* samples = input.channel(c);
        float* ring = ring_.row(c);
        std::copy_n(samples, untilEnd, ring + writePosition_);
        std::copy_n(samples + untilEnd, frames - untilEnd, ring);
        interpolateDelay(output.channel(c), ring, ringLength, writePosition_, tap, frames);
    }
    writePosition_ = (writePosition_ + frames) % ringLength;
}

} // namespace qeva
