/*
 * Writes zeros to a lent block in whichever layout it has, within its own channels and frames.
 */
#include "dsp/WeakAudioBuffer.h"

#include <algorithm>

namespace qeva {

void WeakAudioBuffer::silence() {
    if (interleaved) {
        std::fill_n(interleaved, channels * frames, 0.0f);
        return;
    }
    for (size_t c = 0; c < channels; ++c)
        std::fill_n(buffer ? buffer->channel(c) : planar[c], frames, 0.0f);
}

} // namespace qeva
