#pragma once

#include "qevAudio.h"

/// The same listener and sounds in a scene of the propagation engine, which traces them through the
/// application's geometry.
struct TracedScene {
    static constexpr int kBands = 4;
    static constexpr int kChannels = 4; ///< The listener hears a first-order field.

    qevAudioPropagationContext context = nullptr;
    qevAudioScene scene = nullptr;
    qevAudioListener listener = nullptr;
    int geometryCount = 0; ///< Without geometry there is nothing to trace.

    TracedScene() = default;
    TracedScene(const TracedScene&) = delete;
    TracedScene& operator=(const TracedScene&) = delete;
    ~TracedScene();

    /// Once. What is there after a failure goes with the object.
    qevAudioResult create();

    /// Adds a source with these ranges, in application units.
    qevAudioResult addSource(float rangeMin, float rangeMax, qevAudioSource* source);
    /// Destroys all sources.
    void clearSources();

    /// Lets the engine catch up with the application's objects in the background.
    qevAudioResult update(float seconds, bool traceIndirectPaths);

    /// Which part of a source's direct sound arrives, as an amplitude. Fails before it is traced.
    qevAudioResult directGain(qevAudioSource source, float* gain) const;
};
