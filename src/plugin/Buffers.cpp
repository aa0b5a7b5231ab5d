/*
 * Converts audio between interleaved and separate channels, and lends out the layer's scratch
 * buffers. The functions for stereo and noise take no length: they work on one block of the
 * context, whose length they read under the lock and use after releasing it. Their callers'
 * buffers must hold that many frames. The last two get their sizes from the caller and don't touch
 * the layer.
 */
#include "plugin/XAQGlobalState.h"
#include "plugin/XaqUtil.h"

qevAudioResult XAQ_GetAmbisonicScratchBuffers(float** field, float** stereo) {
    if (!field || !stereo) return qevAudioError_InvalidParam;
    XAQGlobalState& layer = s_xaq_globals;
    // The lock covers only the lookup. The pointers lead to the layer's own storage, which callers
    // share.
    const std::lock_guard lock(layer.lock);
    if (!layer.isInitialised()) return qevAudioError_NotInitialized;
    *field = layer.field.data();
    *stereo = layer.stereo.data();
    return qevAudioSuccess;
}

// One block of the context

namespace {

int blockLength() {
    const std::lock_guard lock(s_xaq_globals.lock);
    return s_xaq_globals.bufferLength;
}

} // namespace

void XAQ_InterleavedToLR(const float* input, int channels, float* left, float* right) {
    const int frames = blockLength();
    qevAudioShared_strideCopy(left, input, frames, channels);
    // Mono input goes to both ears. Of more than two channels, only the first two are read.
    qevAudioShared_strideCopy(right, channels > 1 ? input + 1 : input, frames, channels);
}

void XAQ_LRToInterleaved(const float* left, const float* right, float* output, int channels) {
    // A single channel has no place for the right ear at output + 1, so both are mixed instead.
    if (channels == 1) return XAQ_StereoToMono(left, right, output);
    const int frames = blockLength();
    qevAudioShared_strideCopyTo(output, left, frames, channels);
    qevAudioShared_strideCopyTo(output + 1, right, frames, channels);
}

void XAQ_StereoToMono(const float* left, const float* right, float* output) {
    const int frames = blockLength();
    // The average keeps full scale at full scale: 1 and 1 give 1, 1 and 0.5 give 0.75.
    for (int i = 0; i < frames; ++i) output[i] = 0.5f * (left[i] + right[i]);
}

qevAudioResult XAQ_FillWithNoise(float* left, float* right, float gain) {
    const int frames = blockLength();
    for (int i = 0; i < frames; ++i) {
        // Each ear draws its own number, so the two sides differ.
        left[i] = XaqUtil::Rand() * gain;
        right[i] = XaqUtil::Rand() * gain;
    }
    return qevAudioSuccess;
}

// Any number of channels

qevAudioResult XAQ_ChannelsToInterleaved(const float* const* input, int channels, int frames,
                                         float* output) {
    if (!input || !output || channels < 2 || frames < 1) return qevAudioError_InvalidParam;
    // Frame f of channel c belongs at f * channels + c: with 4 channels, frame 2 of channel 1 is
    // at 9.
    for (int channel = 0; channel < channels; ++channel)
        qevAudioShared_strideCopyTo(output + channel, input[channel], frames, channels);
    return qevAudioSuccess;
}

qevAudioResult XAQ_InterleavedToChannels(const float* input, float* const* output, int channels,
                                         int frames) {
    // Mirrors the checks above. Every entry of output must itself point to room for all frames.
    if (!input || !output || channels < 2 || frames < 1) return qevAudioError_InvalidParam;
    for (int channel = 0; channel < channels; ++channel)
        qevAudioShared_strideCopy(output[channel], input + channel, frames, channels);
    return qevAudioSuccess;
}
