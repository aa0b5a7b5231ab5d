#pragma once

#include "dsp/AudioBuffer.h"

namespace qeva {

/// A caller's block of sound, lent for the time of one call.
struct WeakAudioBuffer {
    AudioBuffer* buffer = nullptr; ///< may be larger than `channels` × `frames`
    float* interleaved = nullptr;
    float** planar = nullptr; ///< one pointer for each channel

    void* owner = nullptr; ///< the source that is written, or the listener that is read
    size_t channels = 0;
    size_t frames = 0;

    bool hasSamples() const { return buffer || interleaved || planar; }
    /// Writes zeros where rendered sound would go: to `interleaved` when it is set, else to
    /// `buffer`, else to `planar`. There must be samples.
    void silence();
};

} // namespace qeva
