/*
 * Lets tools look into a context and tune it: one sound's ear gains, the time spent on rendering,
 * the profiler and the propagation engine. Calls about a sound or a counter go through SoundCall
 * or ContextCall, whose refusal() is zero when the work may go ahead and otherwise is the error to
 * return. The profiler and engine settings test the context themselves and lock its mutex
 * directly.
 */
#include "api/sounds/SoundCall.h"

// What happens inside, for tools and tuning.

qevAudioResult qevAudio_CalculateSphericalHarmonicProjection(qevAudioContext_* context,
                                                             int32_t index, const float* pattern,
                                                             float* projection) {
    const SoundCall sound(context, index, pattern && projection);
    // A refused call leaves the caller's projection untouched.
    if (!sound.refusal()) *projection = sound->voice.calculateSphericalHarmonicProjection(pattern);
    return sound.refusal();
}

// One number selects both the kind of state and the ear, so that four values fit one call.
qevAudioResult qevAudio_GetHRTFEffectPrivateState(qevAudioContext_* context, int32_t index,
                                                  int32_t which, float* value) {
    const SoundCall sound(context, index, value);
    if (sound.refusal()) return sound.refusal();
    switch (which) {
        case 0:
        case 1:
            *value = sound->voice.earGains()[which];
            break;
        // Numbers 2 and 3 move down by two to index the ears: 3 reads earFilterAmounts()[1].
        case 2:
        case 3:
            *value = sound->voice.earFilterAmounts()[which - 2];
            break;
        // Other numbers are no error. They give zero and success, so a caller can't tell them from
        // a real zero.
        default:
            *value = 0.0f;
    }
    return qevAudioSuccess;
}

// Performance

namespace {

// The number later indexes the context's counters, so this check keeps it in range. A new counter
// has to be added here as well.
bool isCounter(int32_t counter) {
    return counter == qevAudioPerformanceCounter_Spatialization ||
           counter == qevAudioPerformanceCounter_SharedReverb;
}

} // namespace

qevAudioResult qevAudio_GetPerformanceCounter(qevAudioContext_* context, int32_t counter,
                                              uint64_t* calls, double* microseconds) {
    const ContextCall call(context, isCounter(counter) && calls && microseconds);
    if (call.refusal()) return call.refusal();
    *calls = context->counters[counter].calls;
    *microseconds = 1e6 * qevAudioShared_ClocksToSeconds(context->counters[counter].clocks);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_ResetPerformanceCounter(qevAudioContext_* context, int32_t counter) {
    const ContextCall call(context, isCounter(counter));
    // Clears calls and clocks together, which keeps averages meaningful.
    if (!call.refusal()) context->counters[counter] = {};
    return call.refusal();
}

// The profiler

void qevAudioContext_::reportToProfiler() {
    // Takes no lock of its own, while the setters below change the profiler under the mutex, so
    // callers should hold it.
    profiler.Update(enabled[qevAudioEnable_EarlyReflections],
                    enabled[qevAudioEnable_LateReverberation], shared.activeRoom());
}

qevAudioResult qevAudio_SetProfilerEnabled(qevAudioContext_* context, int32_t enabled) {
    if (!context) return qevAudioError_Unknown;
    const std::lock_guard lock(context->mutex);
    context->profiler.SetEnabled(enabled);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetProfilerPort(qevAudioContext_* context, int32_t port) {
    if (!context) return qevAudioError_Unknown;
    // Tested before the cast to uint16_t, where 65536 would turn into 0.
    if (port < 0 || port > UINT16_MAX) return qevAudioError_InvalidParam;
    const std::lock_guard lock(context->mutex);
    context->profiler.port = uint16_t(port);
    return qevAudioSuccess;
}

qevAudioResult qevAudioProfilerSetNumSpatializedSounds(qevAudioContext_* context, int count) {
    if (!context) return qevAudioError_Unknown;
    const std::lock_guard lock(context->mutex);
    // The profiler's own answer becomes the result.
    return context->profiler.SetNumSpatializedSounds(count);
}

qevAudioResult qevAudioProfilerSetNumAmbisonicSounds(qevAudioContext_* context, int count) {
    if (!context) return qevAudioError_Unknown;
    const std::lock_guard lock(context->mutex);
    return context->profiler.SetNumAmbisonicSounds(count);
}

// The propagation engine

qevAudioResult qevAudio_SetPropagationQuality(qevAudioContext_* context, float quality) {
    // Both 0 and 2 are allowed. The negated form refuses NaN as well.
    if (!context || !(quality >= 0.0f && quality <= 2.0f)) return REFUSE("Invalid parameter");
    const std::lock_guard lock(context->mutex);
    return qevAudio_ListenerSetPropertyf(context->traced.listener,
                                         qevAudioListenerProperty_RayFactor, quality);
}

// The mask goes to the engine as it is, without a look at which bits are set.
qevAudioResult qevAudio_SetPropagationThreadAffinity(qevAudioContext_* context, uint64_t mask) {
    if (!context) return REFUSE("Invalid parameter");
    const std::lock_guard lock(context->mutex);
    return qevAudio_ContextSetThreadAffinity(context->traced.context, mask);
}
