/*
 * Starts, restarts and ends the one context that the layer shares, hands out its pointer, and
 * keeps the room. Initialisation only checks and logs here; XAQGlobalState::initialise does the
 * work. The room is stored apart from the context, so it can be given before there is one, and is
 * applied when a new one is initialised.
 */
#include "plugin/XAQ_Global.h"

#include "plugin/XAQGlobalState.h"
#include "plugin/XaqUtil.h"

// Atomic, since readers such as defaultVoiceCount() take no lock.
std::atomic<int> voiceLimit = 512;
std::atomic<float> globalScale = 1.0f;
std::atomic<bool> reflectionSystemEnabled = false;

// The context

qevAudioResult XAQ_InitSpatializerContext(int sampleRate, int bufferLength, float rangeMin,
                                          float rangeMax, int voices, unsigned clientType) {
    constexpr int shortestBuffer = 32;
    XAQGlobalState& layer = s_xaq_globals;
    const std::lock_guard lock(layer.lock);
    // Comes before the checks and compares only rate and length: asking for 256 voices when 64 run
    // at the same rate and length succeeds and leaves 64.
    if (layer.isInitialised() && bufferLength == layer.bufferLength &&
        sampleRate == layer.sampleRate)
        return qevAudioSuccess;
    if (bufferLength < shortestBuffer) {
        XaqUtil::Log("XAQ_InitSpatializerContext ERROR: buffer size less then 32:  %d\n",
                     bufferLength);
        return qevAudioError_InvalidParam;
    }
    if (voices < 1 || voices > VoicePool::kMost) {
        XaqUtil::Log(
            "XAQ_InitSpatializerContext ERROR: invalid voice limit:  %d, expected range (%d -%d)\n",
            voices, 1, VoicePool::kMost);
        return qevAudioError_InvalidParam;
    }
    // Logged before initialise() overwrites the old values.
    if (layer.isInitialised())
        XaqUtil::Log(
            "XAQ_InitQEVAudioContexts: configuration changed reinitializing to (%d voices, %d @ %d "
            "Hz) from (%d voices, %d @ %d Hz)\n",
            voices, bufferLength, sampleRate, layer.voices.count(), layer.bufferLength,
            layer.sampleRate);
    int major, minor, patch;
    const char* const version = qevAudio_GetVersion(&major, &minor, &patch);
    XaqUtil::Log("Using qevAudio: \"%s\"\nVersion: %d.%d.%d\n", version, major, minor, patch);

    const qevAudioSpatializerContextConfiguration configuration{
        sizeof configuration, uint32_t(voices), uint32_t(sampleRate), uint32_t(bufferLength)};
    // Any result but zero is a failure; callers get qevAudioError_Unknown in its place.
    if (layer.initialise(configuration, {rangeMin, rangeMax}, clientType)) {
        XaqUtil::Log("ERROR Could not initialize spatializer context\n");
        return qevAudioError_Unknown;
    }
    return qevAudioSuccess;
}

void XAQ_DeleteSpatializerContext() {
    const std::lock_guard lock(s_xaq_globals.lock);
    s_xaq_globals.deleteContext();
}

qevAudioResult qevAudio_GetPluginContext(void** context, uint32_t clientType) {
    XAQGlobalState& layer = s_xaq_globals;
    const std::lock_guard lock(layer.lock);
    // Without a configuration sampleRate stays 0, so callContext works with this context while
    // callSound still refuses. A later initialisation then configures it rather than creating
    // another.
    if (!layer.context) qevAudio_CreateContext(&layer.context, nullptr, int32_t(clientType));
    return XAQ_GetAPIContext(context);
}

qevAudioResult XAQ_GetAPIContext(void** context) {
    if (!context) return qevAudioError_InvalidParam;
    *context = GetGlobalAudioContext();
    // Success even without a context; the caller then gets null.
    return qevAudioSuccess;
}

qevAudioContext_* GetGlobalAudioContext() {
    // Covers only the reading of the pointer, and ends with the call.
    const std::lock_guard lock(s_xaq_globals.lock);
    return s_xaq_globals.context;
}

qevAudioResult XAQ_GetInternalContext(void** shared) {
    return callContext(qevAudio_GetInternalContext, shared);
}

const char* XAQ_GetQEVAudioVersion(int* major, int* minor, int* patch) {
    return qevAudio_GetVersion(major, minor, patch);
}

void XAQ_GetSampleRateRange(int* lowest, int* highest) {
    if (lowest) *lowest = 16000;
    if (highest) *highest = 48000;
}

// The room

void XAQ_EnableEarlyReflections(const XAQRoomModel& room) {
    const std::lock_guard lock(s_xaq_globals.lock);
    s_xaq_globals.room = room;
    // Does nothing before initialisation; initialise() then applies the stored room.
    s_xaq_globals.applyRoom();
}

bool XAQ_GetGlobalEarlyReflectionEnabled() {
    const std::lock_guard lock(s_xaq_globals.lock);
    return s_xaq_globals.room && s_xaq_globals.room->earlyReflections;
}

bool XAQ_GetGlobalReverbEnabled() {
    const std::lock_guard lock(s_xaq_globals.lock);
    return s_xaq_globals.room && s_xaq_globals.room->reverb;
}

qevAudioResult XAQ_SetReflectionsEnabled(bool early, bool reverb) {
    // Switches the context only. The kept room is untouched, so the two getters above and the tail
    // size go on answering from it.
    const std::lock_guard lock(s_xaq_globals.lock);
    callContext(qevAudio_Enable, qevAudioEnable_EarlyReflections, early);
    return callContext(qevAudio_Enable, qevAudioEnable_LateReverberation, reverb);
}

// Reverb alone gives 0, since only early reflections are asked for.
float XAQ_CalculateMaxTailSize() { return XAQ_GetGlobalEarlyReflectionEnabled() ? 0.667f : 0.0f; }
