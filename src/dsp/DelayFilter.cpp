/*
 * Delays all channels alike through a ring buffer, with a delay that can glide or jump. Each block
 * is written to the ring and then read back at the current delay. After a jump, the old delay is
 * read as well and faded out, which avoids a click. The buffers get their sizes in initialize, so
 * it comes first, and a block may not exceed the configured frames.
 */
#include "dsp/DelayFilter.h"

namespace qeva {

void DelayFilter::initialize(const Configuration& configuration) {
    configuration_ = configuration;
    // Rounded up: at the longest delay, the oldest frame of a block still needs its neighbour.
    const double maxDelaySamples =
        double(configuration.limits.maxDelay) * configuration.limits.sampleRate;
    // Room for the longest delay plus the block that is written before reading: 0.5 s at 48000 Hz
    // with blocks of 256 gives 24256 frames.
    ring_.resize(configuration.channelCount,
                 size_t(std::ceil(maxDelaySamples)) + configuration.blockFrames);
    oldSound_.resize(configuration.blockFrames);
    delay_ = {};
    reset();
}

void DelayFilter::reset() {
    std::fill_n(ring_.data(), ring_.size(), 0.0f);
    writePosition_ = 0;
    delay_.jumpToTarget();
    fadeFramesLeft_ = 0;
}

void DelayFilter::jumpToTarget() {
    // A further jump during a fade changes the target only; the fade goes on from the same old
    // delay.
    if (fadeFramesLeft_ == 0) {
        oldDelay_ = delay_.current();
        fadeFramesLeft_ = size_t(fadeSeconds * configuration_.limits.sampleRate);
    }
    delay_.jumpToTarget();
}

// Scales what is in the ring but not yet heard, oldest first, so the ramp follows the order of
// hearing. With a gain of 0.5, samples halfway through the ramp are multiplied by 0.75, and those
// after it by 0.5.
void DelayFilter::fadeSoundOnItsWay(float gain, float seconds) {
    const float sampleRate = configuration_.limits.sampleRate;
    const size_t ringLength = ring_.extent(1);
    const size_t count = std::min(ringLength, size_t(std::ceil(delay_.current() * sampleRate)));
    // Adding the length first keeps the unsigned difference from wrapping.
    size_t slot = (writePosition_ + ringLength - count) % ringLength;
    for (size_t n = 0; n < count; ++n) {
        const float share = std::min(float(n) / (seconds * sampleRate), 1.0f);
        for (size_t c = 0; c < configuration_.channelCount; ++c)
            ring_.row(c)[slot] *= 1.0f + (gain - 1.0f) * share;
        if (++slot == ringLength) slot = 0;
    }
}

void DelayFilter::process(const AudioBuffer& input, AudioBuffer& output, size_t frames) {
    if (frames == 0) return;
    const size_t ringLength = ring_.extent(1);
    const size_t untilEnd = std::min(frames, ringLength - writePosition_);
    // Advanced once per block, outside the loop, so that the channels stay in step.
    const GlidingDelay::Tap tap = delay_.advance(frames, configuration_.limits);

    for (size_t c = 0; c < configuration_.channelCount; ++c) {
        const float* samples = input.channel(c);
        float* ring = ring_.row(c);
        std::copy_n(samples, untilEnd, ring + writePosition_);
        std::copy_n(samples + untilEnd, frames - untilEnd, ring);
        interpolateDelay(output.channel(c), ring, ringLength, writePosition_, tap, frames);
        if (fadeFramesLeft_ > 0) fadeFromOldDelay(ring, output.channel(c), frames);
    }
    // Only after the last channel, since every channel's fade reads this counter and the write
    // position.
    fadeFramesLeft_ -= std::min(frames, fadeFramesLeft_);
    writePosition_ = (writePosition_ + frames) % ringLength;
}

void DelayFilter::fadeFromOldDelay(const float* ring, float* output, size_t frames) {
    frames = std::min(frames, fadeFramesLeft_);
    const float rate = configuration_.limits.sampleRate;
    const GlidingDelay::Tap tap{.delaySamples = double(oldDelay_) * rate, .step = 1.0};
    interpolateDelay(oldSound_.data(), ring, ring_.extent(1), writePosition_, tap, frames);
    // The old sound's weight falls evenly across blocks: in a fade of 480 frames it is 1 at the
    // start and 0.75 after 120.
    for (size_t n = 0; n < frames; ++n)
        output[n] +=
            (oldSound_[n] - output[n]) * (float(fadeFramesLeft_ - n) / (fadeSeconds * rate));
}

} // namespace qeva
