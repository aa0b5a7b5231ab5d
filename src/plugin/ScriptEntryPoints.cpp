/*
 * Adapts the calls of scripts to the XAQ functions: it drops unused arguments, checks pointers and
 * fills in fixed values. Its own logic lies mainly in the free-field streams, which take a voice
 * when created, render it block by block and give it back when destroyed. They share
 * s_xaq_globals.streamed to settle which of them plays the room. Where several steps touch shared
 * state, the lock is held across all of them, and the functions called inside may take it again.
 */
#include "plugin/ScriptEntryPoints.h"

#include <algorithm>

#include "plugin/XAQGlobalState.h"

using Voice = XAQSpatializerInstance;
using Slot = XAQAmbisonicInstance;

// Only reported to scripts. It bounds nothing here, and DYX_SetGlobalVoiceLimit doesn't change it.
constexpr int scriptVoices = 64;

// The context

void BRYK_GetVersion(int* major, int* minor, int* patch) {
    XAQ_GetQEVAudioVersion(major, minor, patch);
}

// Just stored. DYX_Unity_InitializeInternalContext reads it, so a later change does nothing to a
// context by itself.
void DYX_SetGlobalVoiceLimit(int voices) { voiceLimit = voices; }
int DYX_GetMaxNumSpatializedSounds() { return scriptVoices; }

qevAudioResult DYX_Unity_InitializeInternalContext(int sampleRate, int bufferLength) {
    return initialiseContext(sampleRate, bufferLength, voiceLimit, ClientType_Effects);
}

// Takes the default number of voices, not voiceLimit, and registers as a client for scripts rather
// than effects.
qevAudioResult BRYK_InitAmbisonics(int sampleRate, int bufferLength) {
    return initialiseContext(sampleRate, bufferLength, defaultVoiceCount(), ClientType_Scripts);
}

float* DYX_AllocBuffer(int count, float** samples) {
    float* const buffer = qevAudio_AllocSamples(count);
    // The same pointer goes out both ways, null included, and a caller may leave out the second.
    if (samples) *samples = buffer;
    return buffer;
}

// Sounds without an effect

namespace {

/// Those of a new context.
qevAudioResult applyFirstSettings(qevAudioContext_* context, int32_t sound) {
    // Fields that aren't named here keep the defaults of SoundSettings. Only the range is set
    // apart.
    SoundSettings settings;
    settings.rendering.attenuation = {.rangeMin = 0.0f, .rangeMax = 10000.0f};
    settings.applyTo(context, sound);
    return qevAudioSuccess;
}

/// Gives a voice's sound the settings that it has in a new context. A range of all voices stays. So
/// does its place, from where a traced room may still ring.
void resetSettings(Voice* voice) {
    // The order matters: the first call sets the range to 0 to 10000, and a range of all voices
    // has to replace it afterwards.
    callHeldSound(voice, applyFirstSettings);
    if (const auto& range = s_xaq_globals.falloff)
        callHeldSound(voice, qevAudio_SetAudioSourceRange, range->min, range->max);
}

} // namespace

void DYX_CreateFreeFieldStream(int sampleRate, int bufferLength, Voice** voice) {
    if (!voice) return;
    *voice = nullptr;
    const std::lock_guard lock(s_xaq_globals.lock);
    // A failure leaves the caller's voice null, as does a lack of voices further down.
    if (BRYK_InitAmbisonics(sampleRate, bufferLength)) return; // blocks would have another length
    constexpr float wall = 0.9f;
    // Both kinds of reflections are off in this room. A bus of the mixer that already runs one
    // keeps its own.
    if (!reflectionSystemEnabled)
        XAQ_EnableEarlyReflections(
            {false, false, 0, {8, 3, 5}, wall, wall, wall, wall, wall, wall, {1, 250}});
    *voice = XAQ_GetAvailableSpatializerInstance();
    if (!*voice) return;
    // A voice may come from an earlier holder, so its state and its sound's settings are both
    // reset before it is placed.
    XAQ_ResetSpatializerInstance(*voice);
    resetSettings(*voice);
    XAQ_SetSoundVectors(*voice, 0, 0, 0, 0, 0, -1, 0, 1, 0);
    s_xaq_globals.streamed.set((*voice)->index); // if it is the only one, it plays the room at once
}

void DYX_DestroyFreeFieldStream(Voice* voice) {
    const std::lock_guard lock(s_xaq_globals.lock);
    // Done while the voice is still held, since callHeldSound works on a held one.
    resetSettings(voice);
    s_xaq_globals.roomIsPlayed = false; // until its other players come again
    XAQ_FreeSpatializerInstance(voice);
    // Asked only after the release, because this voice would itself count as a use of the context.
    if (!s_xaq_globals.isInUse()) XAQ_DeleteSpatializerContext();
}

// The position is set first, so that this very block is rendered from there.
qevAudioResult DYX_ProcessFreeFieldStreamInterleaved(Voice* voice, const float* input,
                                                     float* stereo, float x, float y, float z) {
    const std::lock_guard lock(s_xaq_globals.lock);
    XAQ_SetSoundPositionXYZ(voice, x, y, z);
    const auto result = XAQ_SpatializeInterleaved(voice, nullptr, input, stereo, 1.0f, 1.0f);
    // A refused stream may have no room for a whole block. The mixer's bus plays the room itself.
    if (result == qevAudioError_InvalidParam || reflectionSystemEnabled) return result;

    // Only one stream may play the room in each block. It is the first that comes again.
    auto& streamed = s_xaq_globals.streamed;
    // With streams A and B both marked, A comes, plays the room and leaves only itself marked. B
    // is then marked without playing, and A plays again in the next block. If A stops, B finds its
    // own mark on its second call and takes over.
    const bool comesAgain = streamed.test(voice->index);
    streamed.set(voice->index);
    if (!comesAgain) return result;
    const auto roomResult = XAQ_MixInSharedReverbInterleaved(stereo, nullptr);
    // Only success starts a new round. After a failure the marks stay, so the next marked stream
    // tries as well.
    if (!roomResult) streamed.reset().set(voice->index);
    // From here on the room's result replaces that of the sound.
    return roomResult;
}

qevAudioResult DYX_SetFreeFieldReflectionsEnabled(Voice* voice, int enabled) {
    // The first call only takes the inverted switch, the second hands the flags on, and its result
    // is the one returned.
    XAQ_SetDisableReflectionsOnSound(voice, !enabled);
    return XAQ_SetAudioSourceFlags(voice);
}

qevAudioResult DYX_SetFreeFieldAttenuationRange(Voice* voice, int inverseSquare, float rangeMin,
                                                float rangeMax) {
    // Either way the range is set afterwards, and only that result reaches the script.
    if (inverseSquare) {
        XAQ_SetAttenuationInverseSquare(voice);
    } else {
        XAQ_SetAttenuationFixed(voice, 1.0f);
    }
    return XAQ_SetAttenuationRange(voice, rangeMin, rangeMax);
}

qevAudioResult DYX_SetFreeFieldAmbisonicReflectionOrder(Voice*, int order) {
    // Reaches the whole context, so the voice is ignored.
    return callContext(qevAudio_SetAmbisonicReflectionOrder, order);
}

qevAudioResult DYX_SetFreeFieldReflectionBounceCount(Voice*, int count) {
    return callContext(qevAudio_SetReflectionBounceCount, count);
}

// Ambisonics

qevAudioResult BRYK_GetAvailableAmbisonicInstance(Slot** slot) {
    // The 1 asks for first order, which has four channels.
    return XAQ_GetAvailableAmbisonicInstance(slot, 1);
}

Slot* DYX_CreateAmbisonicStream(int, int order, int, Slot** out) {
    // Stays null if no slot is found, so both ways out report the failure.
    Slot* slot = nullptr;
    XAQ_GetAvailableAmbisonicInstance(&slot, order);
    if (out) *out = slot;
    return slot;
}

qevAudioResult DYX_ProcessAmbisonicStreamInterleaved(Slot* slot, const float* input, float* stereo,
                                                     int, int channels) {
    return XAQ_SpatializeAmbisonicInterleavedInternal(slot, input, stereo, channels);
}

void BRYK_SpatializeAmbisonicInterleavedStereoPairs(Slot* slot, const float* firstPair,
                                                    const float* secondPair, int, float* stereo) {
    // A missing pointer ends the call with the output untouched.
    if (!slot || !firstPair || !secondPair || !stereo) return;
    const std::lock_guard lock(s_xaq_globals.lock);
    std::vector<float>& field = s_xaq_globals.field;
    // The shorter of both lengths, so neither the pairs nor the slot are overrun.
    const int frames = std::min(slot->frames, s_xaq_globals.bufferLength);
    for (int i = 0; i < frames; ++i) {
        // Frame 1 takes samples 2 and 3 of each pair: the first go to field[4] and field[5], the
        // second to field[6] and field[7]. The lock stays held until the field is decoded, as the
        // buffer is shared.
        std::copy_n(firstPair + 2 * i, 2, &field[4 * i]);
        std::copy_n(secondPair + 2 * i, 2, &field[4 * i + 2]);
    }
    XAQ_SpatializeAmbisonicInterleavedInternal(slot, field.data(), stereo, 4);
}

// The room

qevAudioResult DYX_SetReflectionsEnabled(int early, int reverb) {
    return XAQ_SetReflectionsEnabled(early, reverb);
}

void DYX_SetRoomModelling(int early, int reverb, const float* size, const float* reflectances) {
    // The whole room stays as it was if either array is missing.
    if (!size || !reflectances) return;
    const float* const wall = reflectances;
    XAQ_EnableEarlyReflections({early != 0,
                                reverb != 0,
                                0,
                                {size[0], size[1], size[2]},
                                wall[0],
                                wall[1],
                                wall[2],
                                wall[3],
                                wall[4],
                                wall[5],
                                {1.0f, 250.0f}});
}

qevAudioResult DYX_GetRoomDimensions(float** extents, float** reflectances,
                                     qevAudioVector3f_* centre) {
    // Only the outer pointers are checked here. The arrays behind them and the centre are passed
    // on as they are.
    if (!extents || !reflectances) return qevAudioError_InvalidParam;
    return XAQ_GetRoomDimensions(*extents, *reflectances, centre);
}

qevAudioResult DYX_GetRaycastHits(qevAudioVector3f_** points, qevAudioVector3f_** normals,
                                  int count) {
    if (!points || !normals) return qevAudioError_InvalidParam;
    return XAQ_GetRaycastHits(*points, *normals, count);
}

void BRYK_GetGlobalRoomReflectionValues(bool* early, bool* reverb, float* x, float* y, float* z) {
    const std::lock_guard lock(s_xaq_globals.lock);
    // Written before the test, so a script can rely on this one even without a room. The others
    // then keep their old values.
    if (early) *early = false;
    if (!reflectionSystemEnabled || !s_xaq_globals.room) return;
    const XAQRoomModel& room = *s_xaq_globals.room;
    if (early) *early = room.earlyReflections;
    if (reverb) *reverb = room.reverb;
    float* const size[] = {x, y, z};
    for (int i = 0; i < 3; ++i)
        if (size[i]) *size[i] = room.size[i];
}

qevAudioResult DYX_AssignRayCastCallback(qevAudioRaycastCallback callback) {
    return XAQ_AssignRayCastCallback(callback, nullptr);
}

int DYX_Unity_AssignRaycastCallback(qevAudioRaycastCallback callback, void* userData) {
    XAQ_AssignRayCastCallback(callback, userData);
    // The result of the assignment isn't passed on: scripts get 0 either way.
    return 0;
}

int DYX_Unity_UpdateRoomModel() { return 0; }
void DYX_SetGlobalDirectivityMode(int) {}
