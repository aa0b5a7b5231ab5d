#pragma once

#include <cstddef>
#include <cstdint>

#include "qevAudio.h"

// The records through which a game's mixer and the module's effects speak. Their layout is the
// host's. Callbacks return 0, or 1 when they fail.

constexpr uint32_t kHostInterfaceVersion = 0x010300;

struct UnityAudioEffectState;

/// What every spatialised sound has. Matrices list the images of the axes +x right, +y up and
/// +z ahead, four numbers each, and then that of the origin.
struct HostPlacement {
    float listenerMatrix[16]; ///< Turns places in the world into those that the listener sees.
    float sourceMatrix[16];   ///< Turns places around the source into those in the world.
    float spatialBlend;       ///< 0: the sound has no direction. 1: it comes from its place.
};
QEV_AUDIO_RECORD(HostPlacement, 132, spatialBlend, 128);

/// Tells the host how loud a source is at a distance, in place of its own attenuation.
using HostDistanceAttenuation = int (*)(UnityAudioEffectState*, float distance,
                                        float hostAttenuation, float* attenuation);

struct HostSpatializerData {
    HostPlacement placement;
    float reserved[3];
    HostDistanceAttenuation distanceAttenuation; ///< Set by the effect.
};
QEV_AUDIO_RECORD(HostSpatializerData, 152, distanceAttenuation, 144);

struct HostAmbisonicData {
    HostPlacement placement;
};

enum HostStateFlag : uint32_t { HostStateFlag_Paused = 2, HostStateFlag_Muted = 4 };

/// An instance of an effect, as the host keeps it.
struct UnityAudioEffectState {
    uint32_t size; ///< Of this record.
    uint32_t sampleRate;
    uint64_t reserved0[3];
    void* effectData; ///< The effect's own.
    uint32_t flags;
    uint32_t reserved1[3];
    HostSpatializerData* spatializerData; ///< Null unless the effect spatialises a source.
    uint32_t dspBufferSize;               ///< Frames in a block, or 0 when the host can't tell.
    uint32_t hostInterfaceVersion;
    HostAmbisonicData* ambisonicData; ///< Null unless the source plays ambisonics.

    /// Whether the host is new enough to fill the whole record.
    bool isComplete() const {
        return size >= sizeof *this && hostInterfaceVersion >= kHostInterfaceVersion;
    }
};
QEV_AUDIO_RECORD(UnityAudioEffectState, 80, ambisonicData, 72);

struct HostParameterDefinition {
    char name[16];
    char unit[16];
    const char* description;
    float minimum, maximum, defaultValue;
    float displayScale = 1.0f;
    float displayExponent = 1.0f;
};
QEV_AUDIO_RECORD(HostParameterDefinition, 64, displayExponent, 56);

enum HostEffectFlag : uint64_t {
    HostEffectFlag_IsSpatializer = 2,
    HostEffectFlag_IsAmbisonicDecoder = 4
};

struct UnityAudioEffectDefinition {
    uint32_t size;          ///< Of this record.
    uint32_t parameterSize; ///< Of a parameter's record.
    uint32_t hostInterfaceVersion;
    uint32_t pluginVersion;
    uint32_t channelCount; ///< 0: any.
    uint32_t parameterCount;
    uint64_t flags; ///< HostEffectFlag_*
    char name[32];

    int (*create)(UnityAudioEffectState*);
    int (*release)(UnityAudioEffectState*);
    int (*reset)(UnityAudioEffectState*);
    /// Samples are interleaved.
    int (*process)(UnityAudioEffectState*, float* input, float* output, uint32_t frames,
                   int inputChannels, int outputChannels);
    int (*setPosition)(UnityAudioEffectState*, uint32_t position);
    int (*setFloatParameter)(UnityAudioEffectState*, int index, float value);
    int (*getFloatParameter)(UnityAudioEffectState*, int index, float* value, char* text);
    int (*getFloatBuffer)(UnityAudioEffectState*, const char* name, float* buffer, int count);

    const HostParameterDefinition* parameters;
};
QEV_AUDIO_RECORD(UnityAudioEffectDefinition, 136, parameters, 128);

/// The one function that the host looks for. Writes the effects' definitions and returns their
/// number.
extern "C" QEV_AUDIO_API int UnityGetAudioEffectDefinitions(
    UnityAudioEffectDefinition*** definitions);
