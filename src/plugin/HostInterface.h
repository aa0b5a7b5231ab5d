#pragma once

#include <cstddef>
#include <cstdint>

#include "qevAudio.h"

// The records through which a game's mixer and the module's effects speak. Their layout is the
// host's. Callbacks return 0, or 1 when they fail.

/// Compiles only where a record has this size, and the fields that the module uses are at these
/// offsets, which the host publishes.
#define HOST_RECORD(record, bytes, fields)            \
    static_assert([] {                                \
        using Record = record;                        \
        return sizeof(Record) == (bytes) && (fields); \
    }())
#define AT(offset, field) (offsetof(Record, field) == (offset))

constexpr uint32_t kHostInterfaceVersion = 0x010300;

struct UnityAudioEffectState;

/// What every spatialised sound has. Matrices list the images of the axes +x right, +y up and
/// +z ahead, four numbers each, and then that of the origin.
struct HostPlacement {
    float listenerMatrix[16]; ///< Turns places in the world into those that the listener sees.
    float sourceMatrix[16];   ///< Turns places around the source into those in the world.
    float spatialBlend;       ///< 0: the sound has no direction. 1: it comes from its place.
};
HOST_RECORD(HostPlacement, 132,
            AT(0, listenerMatrix) && AT(64, sourceMatrix) && AT(128, spatialBlend));

/// Tells the host how loud a source is at a distance, in place of its own attenuation.
using HostDistanceAttenuation = int (*)(UnityAudioEffectState*, float distance,
                                        float hostAttenuation, float* attenuation);

struct HostSpatializerData {
    HostPlacement placement;
    float reserved[3];
    HostDistanceAttenuation distanceAttenuation; ///< Set by the effect.
};
HOST_RECORD(HostSpatializerData, 152, AT(0, placement) && AT(144, distanceAttenuation));

struct HostAmbisonicData {
    HostPlacement placement;
};
HOST_RECORD(HostAmbisonicData, 132, AT(0, placement));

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
HOST_RECORD(UnityAudioEffectState, 80,
            AT(0, size) && AT(4, sampleRate) && AT(32, effectData) && AT(40, flags) &&
                AT(56, spatializerData) && AT(64, dspBufferSize) && AT(68, hostInterfaceVersion) &&
                AT(72, ambisonicData));

struct HostParameterDefinition {
    char name[16];
    char unit[16];
    const char* description;
    float minimum, maximum, defaultValue;
    float displayScale = 1.0f;
    float displayExponent = 1.0f;
};
HOST_RECORD(HostParameterDefinition, 64,
            AT(0, name) && AT(16, unit) && AT(32, description) && AT(40, minimum) &&
                AT(44, maximum) && AT(48, defaultValue) && AT(52, displayScale) &&
                AT(56, displayExponent));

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

    const HostParameterDefinition* parameters;

    int (*setFloatParameter)(UnityAudioEffectState*, int index, float value);
    int (*getFloatParameter)(UnityAudioEffectState*, int index, float* value, char* text);
    int (*getFloatBuffer)(UnityAudioEffectState*, const char* name, float* buffer, int count);
};
HOST_RECORD(UnityAudioEffectDefinition, 136,
            AT(0, size) && AT(4, parameterSize) && AT(8, hostInterfaceVersion) &&
                AT(12, pluginVersion) && AT(20, parameterCount) && AT(24, flags) && AT(32, name) &&
                AT(64, create) && AT(72, release) && AT(88, process) && AT(104, parameters) &&
                AT(112, setFloatParameter) && AT(120, getFloatParameter) &&
                AT(128, getFloatBuffer));

#undef HOST_RECORD
#undef AT

/// The one function that the host looks for. Writes the effects' definitions and returns their
/// number.
extern "C" QEV_AUDIO_API int UnityGetAudioEffectDefinitions(
    UnityAudioEffectDefinition*** definitions);
