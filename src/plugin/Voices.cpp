/*
 * Checks, locks and forwards the calls that effects and scripts make about single voices. Many
 * setters go through callHeldSound, which refuses null and free voices, and then callSound, which
 * refuses voices without a sound in the current context and adds the context and the voice's
 * index. Flags take two steps: they gather in the voice's record, and reach the sound by a
 * separate call. Functions that lock and then use these helpers lock again on the same thread, so
 * the lock has to be recursive.
 */
#include "plugin/ScriptName.h"
#include "plugin/XAQGlobalState.h"
#include "plugin/XaqUtil.h"

using Voice = XAQSpatializerInstance;

namespace {

/// Calls a function that takes lengths in the game's units with lengths in metres.
template <typename Function, typename... Metres>
qevAudioResult callWithMetres(const Voice* voice, Function function, Metres... metres) {
    // Held over both calls, so that the scale belongs to the context that then gets the lengths.
    // With a scale of 2, 10 m goes out as 5.
    const std::lock_guard lock(s_xaq_globals.lock);
    float unitScale;
    if (auto failure = callContext(qevAudio_GetUnitScale, &unitScale)) return failure;
    return callHeldSound(voice, function, metres / unitScale...);
}

} // namespace

// Holding voices

Voice* XAQ_GetAvailableSpatializerInstance() {
    const std::lock_guard lock(s_xaq_globals.lock);
    Voice* const voice = s_xaq_globals.voices.take();
    if (voice) s_xaq_globals.reportCounts();
    return voice;
}

qevAudioResult XAQ_FreeSpatializerInstance(Voice* voice) {
    if (!voice) return qevAudioError_InvalidParam;
    const std::lock_guard lock(s_xaq_globals.lock);
    // Takes voices beyond the current count too, so a holder can return one after the context has
    // shrunk. One that is free already also succeeds.
    if (!s_xaq_globals.voices.free(voice)) {
        XaqUtil::Log("ERROR XAQSpatializerInstance has invalid sound index\n");
        return qevAudioError_InvalidParam;
    }
    s_xaq_globals.reportCounts();
    return qevAudioSuccess;
}

qevAudioResult XAQ_ResetSpatializerInstance(Voice* voice) {
    return callHeldSound(voice, qevAudio_ResetAudioSource);
}

void XAQ_DetectUnusedSpatializerInstances(int (*callback)(Voice*)) {
    const std::lock_guard lock(s_xaq_globals.lock);
    for (Voice& voice : s_xaq_globals.voices) {
        // A processed voice falls back to taken here, so the next search reports it unless it was
        // marked as processed again in between. Draining voices are passed over. The state is read
        // again after the callback, so a voice freed there stays free.
        if (voice.state == Voice::Taken && callback) callback(&voice);
        if (voice.state == Voice::Processed) voice.state = Voice::Taken;
    }
}

int XAQ_CurrentUsedSpatializerInstanceCount() {
    const std::lock_guard lock(s_xaq_globals.lock);
    return s_xaq_globals.voices.used();
}

int XAQ_SpatializerInstanceToIndex(const Voice* voice) {
    const std::lock_guard lock(s_xaq_globals.lock);
    // A held voice beyond the current count gives -1 as well.
    return s_xaq_globals.voices.hasSound(voice) ? voice->index : -1;
}

Voice* XAQ_IndexToSpatializerInstance(int index) {
    const std::lock_guard lock(s_xaq_globals.lock);
    VoicePool& voices = s_xaq_globals.voices;
    return index >= 0 && index < voices.count() ? &voices.begin()[index] : nullptr;
}

// Places

qevAudioResult XAQ_SetSoundPositionXYZ(Voice* voice, float x, float y, float z) {
    const std::lock_guard lock(s_xaq_globals.lock);
    const auto result = callHeldSound(voice, qevAudio_SetAudioSourcePos, x, y, z);
    // Zero is success. The record follows only when the sound took the place, and both change
    // under one lock.
    if (!result) {
        voice->position[0] = x;
        voice->position[1] = y;
        voice->position[2] = z;
    }
    return result;
}

qevAudioResult XAQ_SetSoundPositionDAE(Voice* voice, float distance, float azimuth,
                                       float elevation) {
    float x, y, z;
    XaqUtil::SphericalToCartesian(distance, azimuth, elevation, &x, &y, &z);
    return XAQ_SetSoundPositionXYZ(voice, x, y, z);
}

qevAudioResult XAQ_SetSoundVectors(Voice* voice, float positionX, float positionY, float positionZ,
                                   float forwardX, float forwardY, float forwardZ, float upX,
                                   float upY, float upZ) {
    // callSound doesn't ask whether the voice is held, so a free one passes too if its index has a
    // sound.
    return callSound(voice, qevAudio_SetAudioSourceVectors, positionX, positionY, positionZ,
                     forwardX, forwardY, forwardZ, upX, upY, upZ);
}

// Flags

qevAudioResult XAQ_SetDisableReflectionsOnSound(Voice* voice, bool disable) {
    if (!voice) return qevAudioError_InvalidParam;
    const std::lock_guard lock(s_xaq_globals.lock);
    // Cleared first, so that false takes an earlier true back. Only the record changes here.
    voice->flags &= ~qevAudioSoundFlag_NoReflections;
    if (disable) voice->flags |= qevAudioSoundFlag_NoReflections;
    return qevAudioSuccess;
}

qevAudioResult XAQ_SetFrequencyHint(Voice* voice, int hint) {
    if (!voice) return qevAudioError_InvalidParam;
    const std::lock_guard lock(s_xaq_globals.lock);
    // Bits are added and not removed: hint 1 and then 2 leaves both set. A voice that is taken
    // anew starts without either.
    if (hint == 1) voice->flags |= qevAudioSoundFlag_ShortBlend;
    if (hint == 2) voice->flags |= qevAudioSoundFlag_LongBlend;
    return qevAudioSuccess;
}

qevAudioResult XAQ_SetAudioSourceFlags(Voice* voice) {
    const std::lock_guard lock(s_xaq_globals.lock);
    // The argument is evaluated before callHeldSound can refuse a null voice, hence the test here.
    return callHeldSound(voice, qevAudio_SetAudioSourceFlags, voice ? voice->flags : 0);
}

qevAudioResult XAQ_SetSourceDirectivityEnabled(Voice* voice, bool enabled) {
    return callSound(voice, qevAudio_SetSourceDirectivityEnabled, enabled);
}

// Distances and levels

qevAudioResult XAQ_SetAttenuation(Voice* voice, float gain) {
    return XAQ_SetAttenuationFixed(voice, gain);
}

qevAudioResult XAQ_SetAttenuationFixed(Voice* voice, float gain) {
    constexpr uint32_t fixed = 1;
    return callHeldSound(voice, qevAudio_SetAudioSourceAttenuationMode, fixed, gain);
}

qevAudioResult XAQ_SetAttenuationInverseSquare(Voice* voice) {
    return callHeldSound(voice, qevAudio_SetAudioSourceAttenuationMode,
                         qevAudioSoundAttenuation_Distance, 1.0f);
}

qevAudioResult XAQ_SetAttenuationRange(Voice* voice, float rangeMin, float rangeMax) {
    return callWithMetres(voice, qevAudio_SetAudioSourceRange, rangeMin, rangeMax);
}

qevAudioResult XAQ_SetSourceRadius(Voice* voice, float radius) {
    return callWithMetres(voice, qevAudio_SetAudioSourceRadius, radius);
}

qevAudioResult XAQ_SetNearFieldDistance(Voice* voice, float distance) {
    // Handed over as it is, without the division by the unit scale that range and radius get.
    return callHeldSound(voice, qevAudio_SetNearFieldDistance, distance);
}

qevAudioResult XAQ_SetAudioReverbSendLeveldB(Voice* voice, float decibels) {
    return callHeldSound(voice, qevAudio_SetAudioReverbSendLevel, XaqUtil::dbToLinear(decibels));
}

qevAudioResult XAQ_GetSourceOverallGain(Voice* voice, float* gain) {
    return callHeldSound(voice, qevAudio_GetAudioSourceOverallGain, gain);
}

qevAudioResult XAQ_CalculateSphericalHarmonicProjection(Voice* voice, const float* pattern,
                                                        float* projection) {
    return callSound(voice, qevAudio_CalculateSphericalHarmonicProjection, pattern, projection);
}

qevAudioResult XAQ_SetFalloffRange(float rangeMin, float rangeMax) {
    XAQGlobalState& layer = s_xaq_globals;
    const std::lock_guard lock(layer.lock);
    const XAQGlobalState::Range range{rangeMin, rangeMax};
    // A restart or the end of the context empties falloff, so an equal range is set again
    // afterwards.
    if (layer.falloff == range) return qevAudioSuccess;
    if (!layer.isInitialised()) return qevAudioError_Unknown;
    for (int i = 0; i < layer.voices.count(); ++i)
        if (auto failure = qevAudio_SetAudioSourceRange(layer.context, i, rangeMin, rangeMax))
            return failure;
    // Kept only after all voices took it: after a failure halfway, the same call tries all of them
    // again.
    layer.falloff = range;
    return qevAudioSuccess;
}

SCRIPT_NAME(DYX_SetFreeFieldSourceRadius, XAQ_SetSourceRadius);
SCRIPT_NAME(DYX_SetNearFieldDistance, XAQ_SetNearFieldDistance);
SCRIPT_NAME(DYX_CalculateSphericalHarmonicProjection, XAQ_CalculateSphericalHarmonicProjection);
