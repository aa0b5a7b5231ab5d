#pragma once

#include "dsp/WeakAudioBuffer.h"
#include "engine/AudioTransducer.h"

/// How an application configures sources and listeners, and hands over blocks of their sound.
namespace qeva::api {

/// More than any layout needs. Beyond it, a count is a mistake that would cost all memory.
constexpr uint64_t maxChannelCount = 1024;

/// Each kind also has its own layouts.
inline bool isValid(const qevAudioTransducerConfiguration& configuration) {
    return configuration.channelCount >= 1 && configuration.channelCount <= maxChannelCount;
}

inline qevAudioResult getConfiguration(const AudioTransducer* transducer,
                                       qevAudioTransducerConfiguration* configuration) {
    if (!transducer || !configuration) return qevAudioError_InvalidParam;
    const ChannelLayout& layout = transducer->layout;
    *configuration = {transducer->flags, 0, uint32_t(layout.type()), 0, layout.channelCount()};
    return qevAudioSuccess;
}

inline qevAudioBuffer interleaved(size_t channelCount, size_t frameCount, const float* samples) {
    return {channelCount, frameCount, const_cast<float*>(samples), nullptr};
}

/// Whether there are samples for every channel of the source or listener.
inline bool isComplete(const qevAudioBuffer& buffer, const AudioTransducer& owner) {
    return (buffer.interleaved || buffer.planar) &&
           buffer.channelCount >= owner.layout.channelCount();
}

inline WeakAudioBuffer viewOf(AudioTransducer* owner, const qevAudioBuffer& buffer) {
    return {nullptr, buffer.interleaved,  buffer.planar,
            owner,   buffer.channelCount, buffer.frameCount};
}

} // namespace qeva::api
