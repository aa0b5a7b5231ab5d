#pragma once

#include <dlfcn.h>

#include <cmath>
#include <cstring>
#include <stdexcept>
#include <string>
#include <vector>

#include "plugin/HostInterface.h"

// A small game mixer, which knows of the module only what a host knows: its file, and the names
// that it exports.

class Module {
public:
    explicit Module(const char* path = MODULE_PATH)
        : library_(dlopen(path, RTLD_NOW | RTLD_LOCAL)) {
        if (!library_) throw std::runtime_error(dlerror());
    }
    ~Module() { dlclose(library_); }
    Module(const Module&) = delete;
    Module& operator=(const Module&) = delete;

    template <typename Symbol>
    Symbol& find(const char* name) const {
        void* symbol = dlsym(library_, name);
        if (!symbol) throw std::runtime_error(dlerror());
        return *reinterpret_cast<Symbol*>(symbol);
    }

    const UnityAudioEffectDefinition& effect(const char* name) const;

private:
    void* const library_;
};

/// A function or variable that the module exports, by the name under which its header declares it.
#define FROM(module, symbol) (module).find<decltype(symbol)>(#symbol)

inline const UnityAudioEffectDefinition& Module::effect(const char* name) const {
    UnityAudioEffectDefinition** effects;
    const int count = FROM(*this, UnityGetAudioEffectDefinitions)(&effects);
    for (int i = 0; i < count; ++i) {
        if (!std::strcmp(effects[i]->name, name)) return *effects[i];
    }
    throw std::runtime_error(std::string("no effect ") + name);
}

/// A field of an effect's definition, as a host finds it: by its published offset. The module's own
/// header could be wrong about that.
template <typename Field>
Field fieldAt(size_t offset, const UnityAudioEffectDefinition& definition) {
    Field field;
    std::memcpy(&field, reinterpret_cast<const char*>(&definition) + offset, sizeof field);
    return field;
}

/// An instance of an effect, from its creation to its release.
class Effect {
public:
    Effect(const Effect&) = delete;
    Effect& operator=(const Effect&) = delete;

    bool works() const { return works_; }

    void set(int parameter, float value) { call(112, parameter, value); }
    float get(int parameter) {
        float value = 0.0f;
        char text[16];
        call(120, parameter, &value, text);
        return value;
    }

    /// Plays a block of interleaved samples.
    void process(float* input, float* output, uint32_t frames, int inputChannels,
                 int outputChannels) {
        call(88, input, output, frames, inputChannels, outputChannels);
    }
    /// A mono clip arrives on both channels of stereo. There are as many channels on the way out as
    /// on the way in, unless a number is given.
    const std::vector<float>& play(const std::vector<float>& clip, int channels = 1,
                                   int outputChannels = 0, float gain = 1.0f) {
        const size_t frames = clip.size() / channels, copies = channels == 1 ? 2 : 1;
        channels *= int(copies);
        if (!outputChannels) outputChannels = channels;
        input_.resize(frames * channels);
        for (size_t i = 0; i < input_.size(); ++i) input_[i] = gain * clip[i / copies];
        output_.assign(frames * outputChannels, kNobodyWrote);
        process(input_.data(), output_.data(), uint32_t(frames), channels, outputChannels);
        return output_;
    }

    static constexpr float kNobodyWrote = 1e9f;

    UnityAudioEffectState state{};

protected:
    Effect(const UnityAudioEffectDefinition& definition, int frames) : definition_(definition) {
        state.size = sizeof state;
        state.sampleRate = 48000;
        state.dspBufferSize = frames;
        state.hostInterfaceVersion = kHostInterfaceVersion;
    }
    void create() { works_ = call(64) == 0; }
    void release() { call(72); }

private:
    template <typename... Arguments>
    int call(size_t offset, Arguments... arguments) {
        using Function = int (*)(UnityAudioEffectState*, Arguments...);
        return fieldAt<Function>(offset, definition_)(&state, arguments...);
    }

    const UnityAudioEffectDefinition& definition_;
    std::vector<float> input_, output_;
    bool works_ = false;
};

/// A source of the game, ahead of a listener who faces +z.
class Source : public Effect {
public:
    Source(const Module& module, int frames) : Effect(module.effect("HalvetSpatializer"), frames) {
        HostPlacement& placement = spatializer.placement;
        for (int i = 0; i < 16; i += 5) placement.listenerMatrix[i] = placement.sourceMatrix[i] = 1;
        placement.spatialBlend = 1.0f;
        place(0, 0, 2);
        state.spatializerData = &spatializer;
        create();
    }
    ~Source() { release(); }

    void place(float x, float y, float z) {
        float* position = &spatializer.placement.sourceMatrix[12];
        position[0] = x;
        position[1] = y;
        position[2] = z;
    }

    /// Before each block the effect is asked how loud.
    const std::vector<float>& play(const std::vector<float>& clip, int channels = 1,
                                   int outputChannels = 0) {
        const float gain =
            std::lerp(1.0f, attenuation(hostAttenuation), spatializer.placement.spatialBlend);
        return Effect::play(clip, channels, outputChannels, gain);
    }

    /// What becomes of the host's own attenuation.
    float attenuation(float ofTheHost) {
        float attenuation = 0.0f;
        spatializer.distanceAttenuation(&state, 10, ofTheHost, &attenuation);
        return attenuation;
    }

    /// Gives the source an ambisonic stream to play.
    void playField() {
        field.placement = spatializer.placement;
        state.ambisonicData = &field;
    }

    float hostAttenuation = 1.0f; ///< How loud the host's curve leaves the source.
    HostSpatializerData spatializer{};
    HostAmbisonicData field{};
};

/// A bus of the mixer with the room's effect.
class Bus : public Effect {
public:
    Bus(const Module& module, int frames)
        : Effect(module.effect("HalvetSpatializerReflection"), frames) {
        create();
    }
    ~Bus() { release(); }
};
