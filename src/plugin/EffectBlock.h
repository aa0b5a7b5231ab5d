#pragma once

#include <mutex>

#include "platform/RecursiveMutex.h"
#include "plugin/XAQ_Global.h"

/// One block of an effect of the mixer. Begin it before the first call on the layer: it holds the
/// layer's lock, so that the context, its voices and its settings stay while the block is rendered.
///
/// The mixer's block may have another length than the context's. Then all is refused with
/// qevAudioError_InvalidParam.
class EffectBlock {
public:
    explicit EffectBlock(int frames);

    /// Writes a voice as each ear hears it, or silence when it is refused.
    qevAudioResult spatialize(XAQSpatializerInstance* voice, const float* input, float* left,
                              float* right) const;
    /// Decodes ambisonics likewise, interleaved; the input has the slot's channels.
    qevAudioResult decode(XAQAmbisonicInstance* slot, const float* input, float* stereo) const;

    /// Adds the tails of released voices, and the reflections and reverberation of all voices. A
    /// refusal leaves the block as it was.
    qevAudioResult addRoom(float* left, float* right) const;

private:
    std::unique_lock<qeva::RecursiveMutex> lock_;
    const int frames_;
};
