#pragma once

#include "plugin/HostInterface.h"

/// The effect that the host puts on each spatialised source. From its first block to its release an
/// instance holds one voice, which is rendered binaurally from the source's place. While all voices
/// are taken it pans the source by itself. The lower the source's spatial blend is, the more is
/// heard of its clip as it is instead, and the less of the room.
namespace HalvetSpatializer {

/// Indices of its parameters.
enum Parameter {
    Parameter_Gain,             ///< dB
    Parameter_UseInverseSquare, ///< The engine fades the source with distance instead of the host.
    Parameter_Near,             ///< Metres up to which the source keeps its full level
    Parameter_Far,              ///< and from which on it is silent.
    Parameter_Radius,
    Parameter_DisableReflections,
    Parameter_AmbisonicStatus,          ///< Written by the effect: AmbisonicStatus_*
    Parameter_GlobalReflectionsEnabled, ///< Only read, like the next.
    Parameter_VoicesInUse,
    Parameter_ReverbSend, ///< dB
    Parameter_DirectivityEnabled,
    Parameter_Count
};

/// What became of the ambisonics that the host gave to a source.
enum AmbisonicStatus {
    AmbisonicStatus_None = -1,
    AmbisonicStatus_Decoding = 1,
    AmbisonicStatus_NotFourChannels = 2, ///< The first channel is heard as a plain source.
    AmbisonicStatus_Failed = 3
};

/// Fills in the effect's name, flags, callbacks and parameters, and returns how many there are.
int InternalRegisterEffectDefinition(UnityAudioEffectDefinition& definition);

} // namespace HalvetSpatializer
