/*
 * Creates and destroys listeners, gives access to their settings and reads the sound that reaches
 * them. Most setters and getters are one-line calls of the templates in `Accessors.h`, which do
 * the checking and name the error. Creation, destruction and reading go through the listener's
 * context instead. Geometry, HRTF, directivity and user data are kept as plain pointers, so the
 * application must keep what they point to alive while the listener may use it.
 */
#include "api/scenes/Accessors.h"
#include "api/scenes/Transducers.h"
#include "engine/AudioContext.h"

using namespace qeva;
using namespace qeva::api;

qevAudioResult qevAudio_InitializeListenerConfiguration(
    qevAudioListenerConfiguration* configuration) {
    // Gives the application a full set of values to alter before it creates a listener.
    if (!configuration) return qevAudioError_InvalidParam;
    *configuration = AudioListener::defaults;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetListenerConfiguration(qevAudioListener listener,
                                                 qevAudioListenerConfiguration* configuration) {
    return getConfiguration(listener, configuration);
}

qevAudioResult qevAudio_CreateListener(qevAudioPropagationContext context,
                                       qevAudioListener* listener,
                                       const qevAudioListenerConfiguration* configuration) {
    if (!context || !listener) return qevAudioError_InvalidParam;
    // `isValid` leaves the channel layout to this function, which accepts the range from mono to
    // spherical harmonics. Layouts numbered outside these two would be refused. A null
    // configuration skips the tests and is passed on as null.
    if (configuration &&
        !(isValid(*configuration) && configuration->channelLayout >= qevAudioChannelLayout_Mono &&
          configuration->channelLayout <= qevAudioChannelLayout_SphericalHarmonics))
        return qevAudioError_InvalidParam;
    // A null result from the context becomes AllocationFailed and leaves `*listener` as it was.
    return deliver(context->createListener(configuration), listener);
}

qevAudioResult qevAudio_DestroyListener(qevAudioListener listener) {
    if (!listener) return qevAudioError_InvalidParam;
    // The context does the destroying, so a listener without one is refused and stays as it is.
    if (!listener->context) return qevAudioError_NotAttached;
    listener->context->destroyListener(listener);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_ListenerSetTransform(qevAudioListener listener, const float* transform) {
    // Expects sixteen numbers, in rows of four: three axes, then the position. The last of each
    // row is ignored.
    return setTransform(listener, transform);
}
qevAudioResult qevAudio_ListenerGetTransform(qevAudioListener listener, float* transform) {
    return getTransform(listener, transform);
}

qevAudioResult qevAudio_ListenerSetPropertyfv(qevAudioListener listener, uint32_t property,
                                              const float* values) {
    // With the transform's id this does the same as `qevAudio_ListenerSetTransform` and reads
    // sixteen numbers; other ids read three.
    return setVector(listener, property, values);
}
qevAudioResult qevAudio_ListenerGetPropertyfv(qevAudioListener listener, uint32_t property,
                                              float* values) {
    return getVector(listener, property, values);
}

qevAudioResult qevAudio_ListenerSetPropertyf(qevAudioListener listener, uint32_t property,
                                             float value) {
    // The number is converted on its way in and converted back by the getter, so rounding may make
    // the two differ slightly.
    return setNumber(listener, property, value);
}
qevAudioResult qevAudio_ListenerGetPropertyf(qevAudioListener listener, uint32_t property,
                                             float* value) {
    return getNumber(listener, property, value);
}

qevAudioResult qevAudio_ListenerSetGeometry(qevAudioListener listener, qevAudioGeometry geometry) {
    // The geometry must come from the listener's own context, or the result is NotAttached. Null
    // detaches it.
    return setGeometry(listener, geometry);
}
qevAudioResult qevAudio_ListenerGetGeometry(qevAudioListener listener, qevAudioGeometry* geometry) {
    return getField(listener, &AudioListener::geometry, geometry);
}

qevAudioResult qevAudio_ListenerSetHRTF(qevAudioListener listener, qevAudioHRTF hrtf) {
    // No context is compared, unlike for a geometry, because an HRTF isn't tied to one. Null takes
    // it off.
    return setField(listener, &AudioListener::hrtf, hrtf);
}
qevAudioResult qevAudio_ListenerGetHRTF(qevAudioListener listener, qevAudioHRTF* hrtf) {
    return getField(listener, &AudioListener::hrtf, hrtf);
}

qevAudioResult qevAudio_ListenerSetDTF(qevAudioListener listener, qevAudioHRTF dtf) {
    // A DTF has the same type as an HRTF but its own field, so setting one leaves the other alone.
    return setField(listener, &AudioListener::directivity, dtf);
}
qevAudioResult qevAudio_ListenerGetDTF(qevAudioListener listener, qevAudioHRTF* dtf) {
    return getField(listener, &AudioListener::directivity, dtf);
}

qevAudioResult qevAudio_ListenerSetFlag(qevAudioListener listener, uint32_t flag, bool enable) {
    // Changes the given bits alone, whereas `qevAudio_ListenerSetFlags` replaces the whole set.
    return setFlag(listener, flag, enable);
}
qevAudioResult qevAudio_ListenerSetFlags(qevAudioListener listener, uint32_t flags) {
    return setField(listener, &AudioListener::flags, flags);
}
qevAudioResult qevAudio_ListenerGetFlags(qevAudioListener listener, uint32_t* flags) {
    return getField(listener, &AudioListener::flags, flags);
}

qevAudioResult qevAudio_ListenerSetUserData(qevAudioListener listener, void* userData) {
    return setField(listener, &AudioListener::userData, userData);
}
qevAudioResult qevAudio_ListenerGetUserData(qevAudioListener listener, void** userData) {
    return getField(listener, &AudioListener::userData, userData);
}

qevAudioResult qevAudio_ListenerRead(qevAudioListener listener, qevAudioBuffer* output) {
    if (!listener || !output) return qevAudioError_InvalidParam;
    if (!listener->context) return qevAudioError_Unknown;
    // The buffer is checked against this listener before a view of it is made, so the context
    // isn't asked to fill an incomplete one.
    if (!isComplete(*output, *listener)) return qevAudioError_InvalidParam;
    WeakAudioBuffer view = viewOf(listener, *output);
    // The context reads for a list of listeners; this is a list of one. The view lives on the
    // stack and ends with this call.
    return listener->context->readListenerAudio(&view, 1) ? qevAudioSuccess : qevAudioError_Unknown;
}

qevAudioResult qevAudio_ListenerReadInterleaved(qevAudioListener listener, size_t channelCount,
                                                size_t frameCount, float* samples) {
    // The samples are tested here, before they are wrapped in a buffer. The listener is tested by
    // `qevAudio_ListenerRead`, which also checks whether the buffer suits it.
    if (!samples) return qevAudioError_InvalidParam;
    qevAudioBuffer output = interleaved(channelCount, frameCount, samples);
    return qevAudio_ListenerRead(listener, &output);
}
