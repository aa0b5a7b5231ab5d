#pragma once

#include "plugin/HostInterface.h"

/// The effect that the host puts on a mixer's bus. It describes the room in which all sources
/// sound, and mixes in their early reflections, their reverberation and the tails of released
/// sources. Of several instances, one does so until it is gone or no longer played.
namespace HalvetSpatializerReflection {

/// Indices of its parameters.
enum Parameter {
    Parameter_GlobalScale, ///< Metres in a unit of the game.
    Parameter_EarlyReflections,
    Parameter_Reverb,
    Parameter_RoomX, ///< Metres
    Parameter_RoomY,
    Parameter_RoomZ,
    Parameter_ReflectionLeft, ///< The walls' reflection coefficients.
    Parameter_ReflectionRight,
    Parameter_ReflectionUp,
    Parameter_ReflectionDown,
    Parameter_ReflectionBehind,
    Parameter_ReflectionFront,
    Parameter_SharedReverbMin, ///< Kept with the room, without effect, like the next.
    Parameter_SharedReverbMax,
    Parameter_SharedReverbWet,    ///< dB
    Parameter_PropagationQuality, ///< Without effect, like the next.
    Parameter_VoiceLimit,
    Parameter_Count
};

/// Fills in the effect's name, callbacks and parameters, and returns how many there are.
int InternalRegisterEffectDefinition(UnityAudioEffectDefinition& definition);

} // namespace HalvetSpatializerReflection
