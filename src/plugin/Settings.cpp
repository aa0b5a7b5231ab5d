/*
 * Passes settings and queries on to the audio library and keeps no values of its own. Those of the
 * context go through callContext, while the spherical harmonics and the spectrum analysers need no
 * context and call the library directly. The profiler gets the context pointer as it is, under the
 * lock. Only the loader of HRTF data does work of its own, as it reads a file before it turns to
 * the context. The aliases at the end export the same functions under further names, so a change
 * to one shows under all its names.
 */
#include <fstream>
#include <sstream>
#include <string>

#include "plugin/ScriptName.h"
#include "plugin/XAQGlobalState.h"

// Settings of the context, forwarded.

// The listener

qevAudioResult XAQ_SetListenerVectors(float positionX, float positionY, float positionZ,
                                      float forwardX, float forwardY, float forwardZ, float upX,
                                      float upY, float upZ) {
    const std::lock_guard lock(s_xaq_globals.lock);
    // Held from this test to the call, the lock keeps the context from being deleted in between.
    if (!s_xaq_globals.isInitialised()) return qevAudioError_NotInitialized;
    return callContext(qevAudio_SetListenerVectors, positionX, positionY, positionZ, forwardX,
                       forwardY, forwardZ, upX, upY, upZ);
}

qevAudioResult XAQ_SetUnitScale(float metres) { return callContext(qevAudio_SetUnitScale, metres); }

qevAudioResult XAQ_SetHeadSize(float radius) { return callContext(qevAudio_SetHeadRadius, radius); }

qevAudioResult XAQ_LoadHRTFDataSet(const char* path, int* index) {
    // Refused before the file is touched. Whether there is a context only shows after reading.
    if (!path || !index) return qevAudioError_InvalidParam;
    std::ostringstream file;
    // Inserting a stream buffer fails when it yields no characters, so a file that can't be opened
    // and an empty one both end here. The temporary stream lives until the condition is evaluated,
    // long enough for the copy. Binary mode keeps the bytes as they are.
    if (!(file << std::ifstream(path, std::ios::binary).rdbuf())) return qevAudioError_Unknown;
    const std::string image = file.str();
    // The library takes the size as an int, and a larger one would not survive the cast below.
    if (image.size() > INT32_MAX) return qevAudioError_Unknown;
    // Only now: the mixer's effects must not wait for a disk.
    return callContext(qevAudio_LoadHRTFDataSetMemory, image.data(), int(image.size()), index);
}

qevAudioResult XAQ_SetHRTFDataSetIndex(int index) {
    return callContext(qevAudio_SetHRTFDataSetIndex, index);
}

// Takes neither the lock nor a context, so it can be called before there is one. The same holds
// for the order below.
qevAudioResult XAQ_SetHRTFModeSphericalHarmonicsEnabled(int enabled) {
    return qevAudio_SetHRTFModeSphericalHarmonicsEnabled(enabled);
}

qevAudioResult XAQ_SetHRTFSphericalHarmonicsOrder(int order) {
    return qevAudio_SetHRTFSphericalHarmonicsOrder(order);
}

// The room

qevAudioResult XAQ_SetReflectionModel(int model) {
    return callContext(qevAudio_SetReflectionModel, model);
}

// The user data is passed on as a bare pointer. Nothing here keeps it alive, so its owner must do
// so for as long as the callback is assigned.
qevAudioResult XAQ_AssignRayCastCallback(qevAudioRaycastCallback callback, void* userData) {
    return callContext(qevAudio_AssignRaycastCallback, callback, userData);
}

qevAudioResult XAQ_SetDynamicRoomRaysPerSecond(int rays) {
    return callContext(qevAudio_SetDynamicRoomRaysPerSecond, rays);
}

qevAudioResult XAQ_SetDynamicRoomInterpSpeed(float speed) {
    return callContext(qevAudio_SetDynamicRoomInterpSpeed, speed);
}

qevAudioResult XAQ_SetDynamicRoomMaxWallDistance(float distance) {
    return callContext(qevAudio_SetDynamicRoomMaxWallDistance, distance);
}

qevAudioResult XAQ_SetDynamicRoomRaysRayCacheSize(int size) {
    return callContext(qevAudio_SetDynamicRoomRaysRayCacheSize, size);
}

// Takes the arrays themselves, whereas DYX_GetRoomDimensions takes their addresses and unwraps
// them before it calls this.
qevAudioResult XAQ_GetRoomDimensions(float* extents, float* reflectances,
                                     qevAudioVector3f_* centre) {
    return callContext(qevAudio_GetRoomDimensions, extents, reflectances, centre);
}

// The count is passed on unchecked, so it must not exceed the room in either array.
qevAudioResult XAQ_GetRaycastHits(qevAudioVector3f_* points, qevAudioVector3f_* normals,
                                  int count) {
    return callContext(qevAudio_GetRaycastHits, points, normals, count);
}

// The value is ignored, and callers are told so by the result.
qevAudioResult XAQ_SetPropagationQuality(float) { return qevAudioError_Unsupported; }

// Spectrum analysers

qevAudioResult XAQ_CreateSpectrumAnalyzer(int channels, int fftSize, int overlap, void** analyzer) {
    // The analyser comes back as an opaque pointer that the caller owns and hands to the functions
    // below. They take no lock, so a caller that shares one between threads has to order the calls
    // itself.
    return qevAudio_CreateSpectrumAnalyzer(channels, fftSize, overlap, analyzer);
}

// Ends the life of the pointer: none of the other functions may get it afterwards.
qevAudioResult XAQ_DestroySpectrumAnalyzer(void* analyzer) {
    return qevAudio_DestroySpectrumAnalyzer(analyzer);
}

qevAudioResult XAQ_ResetSpectrumAnalyzer(void* analyzer) {
    return qevAudio_ResetSpectrumAnalyzer(analyzer);
}

qevAudioResult XAQ_SpectrumAnalyzerProcessBufferInterleaved(void* analyzer, const float* input,
                                                            int frames, int channels) {
    return qevAudio_SpectrumAnalyzerProcessBufferInterleaved(analyzer, input, frames, channels);
}

qevAudioResult XAQ_SpectrumAnalyzerGetSpectrumInterleaved(void* analyzer, float* magnitudes) {
    return qevAudio_SpectrumAnalyzerGetSpectrumInterleaved(analyzer, magnitudes);
}

qevAudioResult XAQ_SpectrumAnalyzerCalculateAmbisonicCoefficients(void* analyzer, float x, float y,
                                                                  float z, int order,
                                                                  float* coefficients) {
    // The order of arguments differs: the library wants the direction last, after the order and
    // the output array.
    return qevAudio_SpectrumAnalyzerCalculateAmbisonicCoefficients(analyzer, order, coefficients, x,
                                                                   y, z);
}

// Reads the coefficients and writes the magnitudes, so the coefficients have to be filled
// beforehand.
qevAudioResult XAQ_SpectrumAnalyzerGetSpectrumAmbisonic(void* analyzer, const float* coefficients,
                                                        float* magnitudes) {
    return qevAudio_SpectrumAnalyzerGetSpectrumAmbisonic(analyzer, coefficients, magnitudes);
}

// The profiler. Its calls have their own answer to a missing context.

qevAudioResult XAQ_SetProfilerEnabled(bool enabled) {
    const std::lock_guard lock(s_xaq_globals.lock);
    // The pointer may be null here, which is why this doesn't go through callContext. It is read
    // under the lock, so it can't be deleted before the library is done with it.
    return qevAudio_SetProfilerEnabled(s_xaq_globals.context, enabled);
}

// Works like the switch above, with or without a context.
qevAudioResult XAQ_SetProfilerPort(int port) {
    const std::lock_guard lock(s_xaq_globals.lock);
    return qevAudio_SetProfilerPort(s_xaq_globals.context, port);
}

// An alias is a second symbol for the same code, not a wrapper. The compiler needs the target
// defined in this source file, so a function that moves elsewhere must take its line along. The
// type follows by decltype: new parameters change what scripts have to pass as well.
SCRIPT_NAME(BRYK_SetListenerVectors, XAQ_SetListenerVectors);
SCRIPT_NAME(DYX_SetHeadSize, XAQ_SetHeadSize);
SCRIPT_NAME(DYX_LoadHRTFDataSet, XAQ_LoadHRTFDataSet);
SCRIPT_NAME(DYX_SetHRTFDataSetIndex, XAQ_SetHRTFDataSetIndex);
SCRIPT_NAME(DYX_SetHRTFModeSphericalHarmonicsEnabled, XAQ_SetHRTFModeSphericalHarmonicsEnabled);
SCRIPT_NAME(DYX_SetHRTFSphericalHarmonicsOrder, XAQ_SetHRTFSphericalHarmonicsOrder);

SCRIPT_NAME(DYX_Unity_SetReflectionModel, XAQ_SetReflectionModel);
SCRIPT_NAME(DYX_SetDynamicRoomRaysPerSecond, XAQ_SetDynamicRoomRaysPerSecond);
SCRIPT_NAME(DYX_SetDynamicRoomInterpSpeed, XAQ_SetDynamicRoomInterpSpeed);
SCRIPT_NAME(DYX_SetDynamicRoomMaxWallDistance, XAQ_SetDynamicRoomMaxWallDistance);
SCRIPT_NAME(DYX_SetDynamicRoomRaysRayCacheSize, XAQ_SetDynamicRoomRaysRayCacheSize);
// These four lead to the same functions as the names just above, so either name sets the same
// value.
SCRIPT_NAME(DYX_Unity_SetDynamicRoomRaysPerSecond, XAQ_SetDynamicRoomRaysPerSecond);
SCRIPT_NAME(DYX_Unity_SetDynamicRoomInterpSpeed, XAQ_SetDynamicRoomInterpSpeed);
SCRIPT_NAME(DYX_Unity_SetDynamicRoomMaxWallDistance, XAQ_SetDynamicRoomMaxWallDistance);
SCRIPT_NAME(DYX_Unity_SetDynamicRoomRaysRayCacheSize, XAQ_SetDynamicRoomRaysRayCacheSize);
// Not interchangeable with DYX_GetRoomDimensions and DYX_GetRaycastHits, which expect one more
// level of pointers.
SCRIPT_NAME(DYX_Unity_GetRoomDimensions, XAQ_GetRoomDimensions);
SCRIPT_NAME(DYX_Unity_GetRaycastHits, XAQ_GetRaycastHits);

// An analyser created under one name may be used under the other, since the code is the same.
SCRIPT_NAME(DYX_CreateSpectrumAnalyzer, XAQ_CreateSpectrumAnalyzer);
SCRIPT_NAME(DYX_DestroySpectrumAnalyzer, XAQ_DestroySpectrumAnalyzer);
SCRIPT_NAME(DYX_ResetSpectrumAnalyzer, XAQ_ResetSpectrumAnalyzer);
SCRIPT_NAME(DYX_SpectrumAnalyzerProcessBufferInterleaved,
            XAQ_SpectrumAnalyzerProcessBufferInterleaved);
SCRIPT_NAME(DYX_SpectrumAnalyzerGetSpectrumInterleaved, XAQ_SpectrumAnalyzerGetSpectrumInterleaved);
SCRIPT_NAME(DYX_SpectrumAnalyzerCalculateAmbisonicCoefficients,
            XAQ_SpectrumAnalyzerCalculateAmbisonicCoefficients);
SCRIPT_NAME(DYX_SpectrumAnalyzerGetSpectrumAmbisonic, XAQ_SpectrumAnalyzerGetSpectrumAmbisonic);

SCRIPT_NAME(BRYK_SetProfilerEnabled, XAQ_SetProfilerEnabled);
SCRIPT_NAME(BRYK_SetProfilerPort, XAQ_SetProfilerPort);
