#pragma once

#include "plugin/XAQ_Global.h"

// What a game's scripts call. They find functions by their plain names, and pass some arguments
// that nothing uses.
//
// Many more of their names belong to functions of XAQ_Global.h: look for SCRIPT_NAME. It also says
// what to do when the mixer's rate or block length changes.

extern "C" {

// The context

QEV_AUDIO_API void BRYK_GetVersion(int* major, int* minor, int* patch);
/// How many voices the mixer's effects may have, instead of 512; before the first one is created.
QEV_AUDIO_API void DYX_SetGlobalVoiceLimit(int voices);
QEV_AUDIO_API int DYX_GetMaxNumSpatializedSounds();
QEV_AUDIO_API qevAudioResult DYX_Unity_InitializeInternalContext(int sampleRate, int bufferLength);
QEV_AUDIO_API qevAudioResult BRYK_InitAmbisonics(int sampleRate, int bufferLength);

/// Samples that are never released. Null when there can't be so many.
QEV_AUDIO_API float* DYX_AllocBuffer(int count, float** samples);

// A sound of the script's own, without an effect of the mixer

/// Null when there is no voice left. Turns the room off, unless a bus of the mixer plays it.
QEV_AUDIO_API void DYX_CreateFreeFieldStream(int sampleRate, int bufferLength,
                                             XAQSpatializerInstance** voice);
/// The context goes with it once nothing else needs that: no voice or slot is held, no effect plays
/// the room, and no geometry, material or ray callback of the application's is in it.
QEV_AUDIO_API void DYX_DestroyFreeFieldStream(XAQSpatializerInstance* voice);
/// Call it once for each block of the mixer: further calls take parts out of the room of all
/// sounds. One of the streams also plays that room, unless a bus of the mixer does. Returns
/// qevAudioError_ReverbDisabled, with sound all the same, while it is off.
QEV_AUDIO_API qevAudioResult DYX_ProcessFreeFieldStreamInterleaved(XAQSpatializerInstance* voice,
                                                                   const float* input,
                                                                   float* stereo, float x, float y,
                                                                   float z);

QEV_AUDIO_API qevAudioResult DYX_SetFreeFieldReflectionsEnabled(XAQSpatializerInstance* voice,
                                                                int enabled);
QEV_AUDIO_API qevAudioResult DYX_SetFreeFieldAttenuationRange(XAQSpatializerInstance* voice,
                                                              int inverseSquare, float rangeMin,
                                                              float rangeMax);
/// These two are settings of all voices.
QEV_AUDIO_API qevAudioResult DYX_SetFreeFieldAmbisonicReflectionOrder(XAQSpatializerInstance*,
                                                                      int order);
QEV_AUDIO_API qevAudioResult DYX_SetFreeFieldReflectionBounceCount(XAQSpatializerInstance*,
                                                                   int count);

// Ambisonics

QEV_AUDIO_API qevAudioResult BRYK_GetAvailableAmbisonicInstance(XAQAmbisonicInstance** slot);
/// Null when there is no slot for this order.
QEV_AUDIO_API XAQAmbisonicInstance* DYX_CreateAmbisonicStream(int, int order, int,
                                                              XAQAmbisonicInstance** slot);
QEV_AUDIO_API qevAudioResult DYX_ProcessAmbisonicStreamInterleaved(XAQAmbisonicInstance* slot,
                                                                   const float* input,
                                                                   float* stereo, int,
                                                                   int channels);
/// Takes the four channels of first-order ambisonics as two interleaved pairs.
QEV_AUDIO_API void BRYK_SpatializeAmbisonicInterleavedStereoPairs(XAQAmbisonicInstance* slot,
                                                                  const float* firstPair,
                                                                  const float* secondPair, int,
                                                                  float* stereo);

// The room

QEV_AUDIO_API qevAudioResult DYX_SetReflectionsEnabled(int early, int reverb);
/// Of 3 lengths, and the 6 reflectances of the walls left, right, up, down, behind and in front.
QEV_AUDIO_API void DYX_SetRoomModelling(int early, int reverb, const float* size,
                                        const float* reflectances);
/// These two take the addresses of arrays.
QEV_AUDIO_API qevAudioResult DYX_GetRoomDimensions(float** extents, float** reflectances,
                                                   qevAudioVector3f_* centre);
QEV_AUDIO_API qevAudioResult DYX_GetRaycastHits(qevAudioVector3f_** points,
                                                qevAudioVector3f_** normals, int count);
/// The room of the mixer's effect. Without one only `early` is written.
QEV_AUDIO_API void BRYK_GetGlobalRoomReflectionValues(bool* early, bool* reverb, float* x, float* y,
                                                      float* z);

QEV_AUDIO_API qevAudioResult DYX_AssignRayCastCallback(qevAudioRaycastCallback callback);
QEV_AUDIO_API int DYX_Unity_AssignRaycastCallback(qevAudioRaycastCallback callback, void* userData);

/// These two change nothing: rendering updates the room, and each sound has its own directivity.
QEV_AUDIO_API int DYX_Unity_UpdateRoomModel();
QEV_AUDIO_API void DYX_SetGlobalDirectivityMode(int mode);

} // extern "C"
