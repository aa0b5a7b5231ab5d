#pragma once

#include <atomic>

#include "qevAudio.h"

// The layer between a game's mixer and the sounds of the module. It holds one context, and lends
// its numbered sounds, called voices, to the mixer's effects and to scripts.
//
// Contents
//   Shared settings
//   The context         created for a rate and a length of blocks; all else needs it
//   Voices              taken, moved, rendered and freed
//   Tails               what still sounds of released voices
//   The room            reflections and reverberation around all voices
//   Ambisonics          slots for streams, taken and freed like voices
//   Buffers
//   Forwarded settings
//
// Any thread may call any function: each holds the layer's lock while it uses what threads share.
// Results are those of qevAudio.h. A block is as long as the context's; the mixer's effects, whose
// blocks may differ, render through EffectBlock.h.
//
// The context's blocks may grow while a script holds a voice or a slot. Then rendering with that
// returns qevAudioError_InvalidParam, and writes silence only for as many frames as a block had
// when it was taken. Clear the rest of a longer buffer yourself, and take voice and slot anew.

extern "C" {

// Shared settings

/// How many voices the next initialisation makes. At first as many as Unity has virtual voices,
/// since sources that it finds too quiet to play keep theirs. One for a script's stream makes at
/// least 64.
QEV_AUDIO_API extern std::atomic<int> voiceLimit;
/// Metres in one of the game's units.
QEV_AUDIO_API extern std::atomic<float> globalScale;
/// Whether an effect plays the room. Without it voices have no reflections.
QEV_AUDIO_API extern std::atomic<bool> reflectionSystemEnabled;

// The context

/// Makes the context and `voices` voices, 1 to 1024, with this range in metres. Does nothing when
/// the rate and the length are those that it has; otherwise the same context starts anew, and tails
/// end. Who holds a voice or a slot keeps it, but has to place the voice and set up the slot anew.
/// The update period, the HRTF interpolation and the ambisonic order of early reflections have
/// their defaults again. All else that scripts have set stays, for the listener, the room and the
/// voices that they hold. So do their HRTFs, geometries and materials. A refusal leaves the context
/// at work.
QEV_AUDIO_API qevAudioResult XAQ_InitSpatializerContext(int sampleRate, int bufferLength,
                                                        float rangeMin, float rangeMax, int voices,
                                                        unsigned clientType);
/// Everything falls silent until the next initialisation. The context's geometries and materials
/// end with it.
QEV_AUDIO_API void XAQ_DeleteSpatializerContext();

QEV_AUDIO_API qevAudioResult XAQ_GetAPIContext(void** context);
QEV_AUDIO_API qevAudioContext_* GetGlobalAudioContext();
QEV_AUDIO_API qevAudioResult XAQ_GetInternalContext(void** shared);

QEV_AUDIO_API const char* XAQ_GetQEVAudioVersion(int* major, int* minor, int* patch);
QEV_AUDIO_API void XAQ_GetSampleRateRange(int* lowest, int* highest);

// Voices

struct XAQAmbisonicInstance;

/// A voice that an effect or a script may hold.
struct XAQSpatializerInstance {
    enum State : int {
        Free = -1,
        Processed = 0,
        Taken = 1, ///< And not rendered since, or since the last search for unused voices.
        Draining = 2
    };

    int index; ///< The number of its sound in the context.
    int state;
    uint32_t flags; ///< qevAudioSoundFlag_*, which reach the sound by XAQ_SetAudioSourceFlags.
    float position[3];
    float previousPosition[3];       ///< Where the last block was rendered.
    float tailGain;                  ///< At which its tail is heard; 0 until someone sets it.
    XAQAmbisonicInstance* ambisonic; ///< Decodes the ambisonics that the voice plays, if any.
    int frames;                      ///< In a block, when it was taken.
};

/// Null when all are held. The oldest tail ends when nothing else is left. The voice may still ring
/// from its last sound: reset it.
QEV_AUDIO_API XAQSpatializerInstance* XAQ_GetAvailableSpatializerInstance();
QEV_AUDIO_API qevAudioResult XAQ_FreeSpatializerInstance(XAQSpatializerInstance* voice);
QEV_AUDIO_API qevAudioResult XAQ_ResetSpatializerInstance(XAQSpatializerInstance* voice);

/// Calls back with each voice that is held but wasn't rendered since the last search.
QEV_AUDIO_API void XAQ_DetectUnusedSpatializerInstances(int (*callback)(XAQSpatializerInstance*));
/// Held or draining.
QEV_AUDIO_API int XAQ_CurrentUsedSpatializerInstanceCount();
/// -1 and null for what isn't there.
QEV_AUDIO_API int XAQ_SpatializerInstanceToIndex(const XAQSpatializerInstance* voice);
QEV_AUDIO_API XAQSpatializerInstance* XAQ_IndexToSpatializerInstance(int index);

QEV_AUDIO_API qevAudioResult XAQ_SetSoundPositionXYZ(XAQSpatializerInstance* voice, float x,
                                                     float y, float z);
/// Angles in radians: to the right, and up.
QEV_AUDIO_API qevAudioResult XAQ_SetSoundPositionDAE(XAQSpatializerInstance* voice, float distance,
                                                     float azimuth, float elevation);
QEV_AUDIO_API qevAudioResult XAQ_SetSoundVectors(XAQSpatializerInstance* voice, float positionX,
                                                 float positionY, float positionZ, float forwardX,
                                                 float forwardY, float forwardZ, float upX,
                                                 float upY, float upZ);

/// These two change the voice's flags, which XAQ_SetAudioSourceFlags then hands to its sound. Hint
/// 1 blends changes quickly, 2 slowly; others change nothing, and after 1 neither does 2.
QEV_AUDIO_API qevAudioResult XAQ_SetDisableReflectionsOnSound(XAQSpatializerInstance* voice,
                                                              bool disable);
QEV_AUDIO_API qevAudioResult XAQ_SetFrequencyHint(XAQSpatializerInstance* voice, int hint);
QEV_AUDIO_API qevAudioResult XAQ_SetAudioSourceFlags(XAQSpatializerInstance* voice);
/// After XAQ_SetAudioSourceFlags, which forgets it.
QEV_AUDIO_API qevAudioResult XAQ_SetSourceDirectivityEnabled(XAQSpatializerInstance* voice,
                                                             bool enabled);

QEV_AUDIO_API qevAudioResult XAQ_SetAttenuation(XAQSpatializerInstance* voice, float gain);
QEV_AUDIO_API qevAudioResult XAQ_SetAttenuationFixed(XAQSpatializerInstance* voice, float gain);
QEV_AUDIO_API qevAudioResult XAQ_SetAttenuationInverseSquare(XAQSpatializerInstance* voice);
/// Ranges and radii in metres.
QEV_AUDIO_API qevAudioResult XAQ_SetAttenuationRange(XAQSpatializerInstance* voice, float rangeMin,
                                                     float rangeMax);
QEV_AUDIO_API qevAudioResult XAQ_SetSourceRadius(XAQSpatializerInstance* voice, float radius);
QEV_AUDIO_API qevAudioResult XAQ_SetNearFieldDistance(XAQSpatializerInstance* voice,
                                                      float distance);
QEV_AUDIO_API qevAudioResult XAQ_SetAudioReverbSendLeveldB(XAQSpatializerInstance* voice,
                                                           float decibels);
QEV_AUDIO_API qevAudioResult XAQ_GetSourceOverallGain(XAQSpatializerInstance* voice, float* gain);
QEV_AUDIO_API qevAudioResult XAQ_CalculateSphericalHarmonicProjection(XAQSpatializerInstance* voice,
                                                                      const float* pattern,
                                                                      float* projection);

/// The range of all voices, in the game's units.
QEV_AUDIO_API qevAudioResult XAQ_SetFalloffRange(float rangeMin, float rangeMax);

/// Renders a block, or without input a block of the tail. Its gain goes from `startGain` towards
/// `targetGain`. `status` gets qevAudioStatus_*, and may be null. A refused block is silent, but
/// XAQ_Spatialize then leaves `status` as it was.
QEV_AUDIO_API qevAudioResult XAQ_Spatialize(XAQSpatializerInstance* voice, unsigned* status,
                                            const float* input, float* left, float* right,
                                            float targetGain, float startGain);
QEV_AUDIO_API qevAudioResult XAQ_SpatializeInterleaved(XAQSpatializerInstance* voice,
                                                       unsigned* status, const float* input,
                                                       float* stereo, float targetGain,
                                                       float startGain);

// Tails

/// Takes a voice back from who held it, and lets it ring out while the room has early reflections.
/// Returns qevAudioError_Unknown when it rings on; set its tail gain then.
QEV_AUDIO_API qevAudioResult XAQ_AddSpatializerInstanceToDrainTail(XAQSpatializerInstance* voice);
/// Adds a block of all tails. Returns qevAudioError_Unknown when none is left.
QEV_AUDIO_API qevAudioResult XAQ_DrainTail(float* left, float* right);
/// In seconds.
QEV_AUDIO_API float XAQ_CalculateMaxTailSize();

// The room

struct XAQRoomModel {
    bool earlyReflections;
    bool reverb;
    int reserved;
    float size[3]; ///< Metres along x, y and z.
    float reflectLeft, reflectRight, reflectUp, reflectDown, reflectBehind, reflectFront;
    float sharedReverbRange[2]; ///< Kept, without effect.
};

/// Keeps the room, for the next context too.
QEV_AUDIO_API void XAQ_EnableEarlyReflections(const XAQRoomModel& room);
QEV_AUDIO_API bool XAQ_GetGlobalEarlyReflectionEnabled();
QEV_AUDIO_API bool XAQ_GetGlobalReverbEnabled();
QEV_AUDIO_API qevAudioResult XAQ_SetReflectionsEnabled(bool early, bool reverb);

/// Adds to a block the reflections and reverberation of all voices. `produced` may be null.
QEV_AUDIO_API qevAudioResult XAQ_MixInSharedReverb(float* left, float* right, bool* produced);
QEV_AUDIO_API qevAudioResult XAQ_MixInSharedReverbInterleaved(float* stereo, bool* produced);
QEV_AUDIO_API qevAudioResult XAQ_SetSharedReverbWetLeveldB(float decibels);
/// These two change nothing.
QEV_AUDIO_API qevAudioResult XAQ_EnablePerSourceReverb(int enable);
QEV_AUDIO_API qevAudioResult XAQ_SetSharedReverbAttenuationRange(float rangeMin, float rangeMax);

// Ambisonics

/// A stream of the context that an effect or a script may hold.
struct XAQAmbisonicInstance {
    /// The render mode for the ears.
    QEV_AUDIO_API static const int HalvetAmbiMode;

    qevAudioAmbisonicStream* stream;
    int frames; ///< In a block, when it was taken.
    bool inUse;
};

/// There are eight slots of order 1, and one of a higher order, up to 8.
QEV_AUDIO_API qevAudioResult XAQ_GetAvailableAmbisonicInstance(XAQAmbisonicInstance** slot,
                                                               int order);
QEV_AUDIO_API qevAudioResult XAQ_FreeAmbisonicInstance(XAQAmbisonicInstance* slot);
QEV_AUDIO_API qevAudioResult XAQ_ResetAmbisonicInstance(XAQAmbisonicInstance* slot);
/// -1 for the slot of a higher order.
QEV_AUDIO_API qevAudioResult XAQ_GetAmbisonicInstanceIndex(const XAQAmbisonicInstance* slot,
                                                           int* index);

QEV_AUDIO_API qevAudioResult XAQ_SetAmbisonicSourceVectors(XAQAmbisonicInstance* slot,
                                                           float forwardX, float forwardY,
                                                           float forwardZ, float upX, float upY,
                                                           float upZ);
QEV_AUDIO_API qevAudioResult XAQ_SetAmbisonicRenderMode(XAQAmbisonicInstance* slot, int mode);
QEV_AUDIO_API qevAudioResult XAQ_GetAmbisonicRenderMode(XAQAmbisonicInstance* slot, int* mode);

/// Write a block as the ears hear it; silence when they are refused.
QEV_AUDIO_API qevAudioResult XAQ_SpatializeAmbisonicInterleaved(XAQAmbisonicInstance* slot,
                                                                const float* input, float* stereo);
QEV_AUDIO_API qevAudioResult XAQ_SpatializeAmbisonicInterleavedInternal(XAQAmbisonicInstance* slot,
                                                                        const float* input,
                                                                        float* stereo,
                                                                        int channels);

/// Encodes a sound from a direction as interleaved ambisonics.
QEV_AUDIO_API qevAudioResult XAQ_MonoToAmbisonic(const float* input, float x, float y, float z,
                                                 int order, float* output, int frames);
QEV_AUDIO_API qevAudioResult XAQ_ProcessQuadBinaural(const float* stereo0, const float* stereo90,
                                                     const float* stereo180, const float* stereo270,
                                                     float forwardX, float forwardY, float forwardZ,
                                                     int frames, float* stereo);

// Buffers

/// A block for first-order ambisonics and one for stereo. They stay where they are.
QEV_AUDIO_API qevAudioResult XAQ_GetAmbisonicScratchBuffers(float** field, float** stereo);

QEV_AUDIO_API void XAQ_InterleavedToLR(const float* input, int channels, float* left, float* right);
QEV_AUDIO_API void XAQ_LRToInterleaved(const float* left, const float* right, float* output,
                                       int channels);
QEV_AUDIO_API void XAQ_StereoToMono(const float* left, const float* right, float* output);
QEV_AUDIO_API qevAudioResult XAQ_ChannelsToInterleaved(const float* const* input, int channels,
                                                       int frames, float* output);
QEV_AUDIO_API qevAudioResult XAQ_InterleavedToChannels(const float* input, float* const* output,
                                                       int channels, int frames);
QEV_AUDIO_API void XAQ_RampGainMono(float* samples, float startGain, float endGain);
QEV_AUDIO_API qevAudioResult XAQ_FillWithNoise(float* left, float* right, float gain);

// Forwarded settings: each as the function of qevAudio.h with the rest of its name.

QEV_AUDIO_API qevAudioResult XAQ_SetListenerVectors(float positionX, float positionY,
                                                    float positionZ, float forwardX, float forwardY,
                                                    float forwardZ, float upX, float upY,
                                                    float upZ);
QEV_AUDIO_API qevAudioResult XAQ_SetUnitScale(float metres);
QEV_AUDIO_API qevAudioResult XAQ_SetHeadSize(float radius);

QEV_AUDIO_API qevAudioResult XAQ_LoadHRTFDataSet(const char* path, int* index);
QEV_AUDIO_API qevAudioResult XAQ_SetHRTFDataSetIndex(int index);
QEV_AUDIO_API qevAudioResult XAQ_SetHRTFModeSphericalHarmonicsEnabled(int enabled);
QEV_AUDIO_API qevAudioResult XAQ_SetHRTFSphericalHarmonicsOrder(int order);

QEV_AUDIO_API qevAudioResult XAQ_SetReflectionModel(int model);
QEV_AUDIO_API qevAudioResult XAQ_AssignRayCastCallback(qevAudioRaycastCallback callback,
                                                       void* userData);
QEV_AUDIO_API qevAudioResult XAQ_SetDynamicRoomRaysPerSecond(int rays);
QEV_AUDIO_API qevAudioResult XAQ_SetDynamicRoomInterpSpeed(float speed);
QEV_AUDIO_API qevAudioResult XAQ_SetDynamicRoomMaxWallDistance(float distance);
QEV_AUDIO_API qevAudioResult XAQ_SetDynamicRoomRaysRayCacheSize(int size);
QEV_AUDIO_API qevAudioResult XAQ_GetRoomDimensions(float* extents, float* reflectances,
                                                   qevAudioVector3f_* centre);
QEV_AUDIO_API qevAudioResult XAQ_GetRaycastHits(qevAudioVector3f_* points,
                                                qevAudioVector3f_* normals, int count);
/// There is no such setting.
QEV_AUDIO_API qevAudioResult XAQ_SetPropagationQuality(float quality);

QEV_AUDIO_API qevAudioResult XAQ_CreateSpectrumAnalyzer(int channels, int fftSize, int overlap,
                                                        void** analyzer);
QEV_AUDIO_API qevAudioResult XAQ_DestroySpectrumAnalyzer(void* analyzer);
QEV_AUDIO_API qevAudioResult XAQ_ResetSpectrumAnalyzer(void* analyzer);
QEV_AUDIO_API qevAudioResult XAQ_SpectrumAnalyzerProcessBufferInterleaved(void* analyzer,
                                                                          const float* input,
                                                                          int frames, int channels);
QEV_AUDIO_API qevAudioResult XAQ_SpectrumAnalyzerGetSpectrumInterleaved(void* analyzer,
                                                                        float* magnitudes);
QEV_AUDIO_API qevAudioResult XAQ_SpectrumAnalyzerCalculateAmbisonicCoefficients(
    void* analyzer, float x, float y, float z, int order, float* coefficients);
QEV_AUDIO_API qevAudioResult XAQ_SpectrumAnalyzerGetSpectrumAmbisonic(void* analyzer,
                                                                      const float* coefficients,
                                                                      float* magnitudes);

QEV_AUDIO_API qevAudioResult XAQ_SetProfilerEnabled(bool enabled);
QEV_AUDIO_API qevAudioResult XAQ_SetProfilerPort(int port);

} // extern "C"

/// Who asks for a context.
enum ClientType : unsigned { ClientType_Effects = 6, ClientType_Scripts = 10 };

/// XAQ_InitSpatializerContext with the range of voices that nobody has given one.
inline qevAudioResult initialiseContext(int sampleRate, int bufferLength, int voices,
                                        ClientType client) {
    return XAQ_InitSpatializerContext(sampleRate, bufferLength, 0.0f, 10000.0f, voices, client);
}
