#pragma once

#include "dsp/AudioMedium.h"
#include "engine/Scene.h"

namespace qeva {

/// The sources, listeners, objects and air that are simulated together, as the application sets
/// them.
struct AudioScene {
    AudioScene(AudioContext& context, AudioMedium medium)
        : context(&context), medium(std::move(medium)) {}

    AudioContext* context;
    void* userData = nullptr;
    AudioSceneResultSet* results = nullptr;

    ArrayList<AudioObject*> objects;
    ArrayList<AudioSource*> sources;
    ArrayList<AudioListener*> listeners;

    AudioMedium medium;
    float unitScale = 1.0f; ///< metres in a scene unit
};

/// A scene with what the engine keeps of it.
struct GeometricAudioScene : AudioScene {
    GeometricAudioScene(AudioContext& context, AudioMedium medium, Shared<Scene> internal)
        : AudioScene(context, std::move(medium)), internal(std::move(internal)) {}

    /// Held by a reference, so that it is built and freed outside the pool lock.
    Shared<Scene> internal;
    uint32_t poolIndex = 0;
};

} // namespace qeva
