#pragma once

#include "dsp/WeakAudioBuffer.h"
#include "render/GainRamp.h"

// The last steps of a block. All add to their output, and none moves a ramp on that it is given.

namespace qeva {

struct ListenerRenderState;

/// Into each channel of the output, over all its frames.
void mixChannels(const AudioBuffer& input, const GainRamp& gain, AudioBuffer& output);

/// From a listener's bus into its block: as it is for ambisonics, summed into two ears when it has
/// been convolved with an HRTF, and else decoded for loudspeakers.
void mixBus(ListenerRenderState& listener);

/// Into the caller's buffer, from frame `offset` on. The block is used up.
void deliver(AudioBuffer& block, const GainRamp& gain, WeakAudioBuffer& output, size_t offset);

} // namespace qeva
