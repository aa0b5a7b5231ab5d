/*
 * Takes a listener's block from the ambisonic bus to its own channels, then to the caller's
 * buffer, adding to what is there.
 */
#include "render/OutputMixing.h"

#include "render/ListenerRenderState.h"
#include "scene/InternalHRTF.h"

namespace qeva {

// The gain doesn't move on here or in deliver, so that every channel gets the same; that is left
// to the caller.
void mixChannels(const AudioBuffer& input, const GainRamp& gain, AudioBuffer& output) {
    for (size_t c = 0; c < std::min(input.channels(), output.channels()); ++c)
        gain.mix(input.channel(c), output.channel(c), output.frames());
}

void mixBus(ListenerRenderState& listener) {
    const AudioBuffer& bus = listener.shBus;
    AudioBuffer& output = listener.output;
    const GainRamp unchanged(1.0f);

    if (!listener.isDecoded()) {
        mixChannels(bus, unchanged, output);
    } else if (listener.convolutionInstance != Convolution::none) {
        for (size_t c = 0; c < bus.channels(); ++c) {
            // The ears alternate: channels 0, 2 and 4 add up in ear 0, and 1, 3 and 5 in ear 1.
            const size_t ear = c % earCount;
            if (ear < output.channels())
                unchanged.mix(bus.channel(c), output.channel(ear), output.frames());
        }
    } else {
        // Also for a binaural listener without a convolution instance.
        listener.decoder.decode(bus, output);
    }
}

void deliver(AudioBuffer& block, const GainRamp& gain, WeakAudioBuffer& output, size_t offset) {
    const size_t frames = block.frames();
    for (size_t c = 0; c < block.channels(); ++c) {
        float* samples = block.channel(c);
        if (output.interleaved) {
            // This changes the block itself, unlike the other branch.
            gain.apply(samples, frames);
            // With 2 channels and an offset of 10, channel 1 starts at 21 and goes on at 23.
            float* target = output.interleaved + offset * output.channels + c;
            for (size_t n = 0; n < frames; ++n) target[n * output.channels] += samples[n];
        } else {
            float* target = output.buffer ? output.buffer->channel(c) : output.planar[c];
            gain.mix(samples, target + offset, frames);
        }
    }
}

} // namespace qeva
