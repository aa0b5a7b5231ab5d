/*
 * Creates sources, sets their properties and passes audio through them. Settings go straight to
 * fields, mostly through shared accessors, while resetting, writing audio and fetching a direct
 * response are carried out by the source's context. The interleaved calls wrap their samples in a
 * buffer description and hand it to the general calls, so the checks on handles and formats are
 * made in one place. Calls that join a source to a listener require both to share a context.
 */
#include "api/scenes/Accessors.h"
#include "api/scenes/Transducers.h"
#include "engine/AudioContext.h"

using namespace qeva;
using namespace qeva::api;

// Gives the application a full set of defaults, so that it can change a few fields and pass the
// rest on to qevAudio_CreateSource unchanged.
qevAudioResult qevAudio_InitializeSourceConfiguration(qevAudioSourceConfiguration* configuration) {
    if (!configuration) return qevAudioError_InvalidParam;
    *configuration = AudioSource::defaults;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetSourceConfiguration(qevAudioSource source,
                                               qevAudioSourceConfiguration* configuration) {
    return getConfiguration(source, configuration);
}

qevAudioResult qevAudio_CreateSource(qevAudioPropagationContext context, qevAudioSource* source,
                                     const qevAudioSourceConfiguration* configuration) {
    if (!context || !source) return qevAudioError_InvalidParam;
    // A null configuration skips these checks and is passed on as null. One that is given must be
    // valid in general and also use the mono or the spherical harmonics layout, as any other
    // layout is refused for a source.
    if (configuration &&
        !(isValid(*configuration) &&
          (configuration->channelLayout == qevAudioChannelLayout_Mono ||
           configuration->channelLayout == qevAudioChannelLayout_SphericalHarmonics)))
        return qevAudioError_InvalidParam;
    return deliver(context->createSource(configuration), source);
}

qevAudioResult qevAudio_DestroySource(qevAudioSource source) {
    if (!source) return qevAudioError_InvalidParam;
    // Destruction reports a missing context as an unknown error, whereas resetting and audio calls
    // report NotAttached.
    if (!source->context) return qevAudioError_Unknown;
    source->context->destroySource(source);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SourceReset(qevAudioSource source) {
    if (!source) return qevAudioError_InvalidParam;
    if (!source->context) return qevAudioError_NotAttached;
    return source->context->resetSource(source) ? qevAudioSuccess : qevAudioError_Unknown;
}

qevAudioResult qevAudio_SourceSetTransform(qevAudioSource source, const float* transform) {
    return setTransform(source, transform);
}
qevAudioResult qevAudio_SourceGetTransform(qevAudioSource source, float* transform) {
    return getTransform(source, transform);
}

qevAudioResult qevAudio_SourceSetPropertyfv(qevAudioSource source, uint32_t property,
                                            const float* values) {
    return setVector(source, property, values);
}
qevAudioResult qevAudio_SourceGetPropertyfv(qevAudioSource source, uint32_t property,
                                            float* values) {
    return getVector(source, property, values);
}

qevAudioResult qevAudio_SourceSetPropertyf(qevAudioSource source, uint32_t property, float value) {
    const qevAudioResult result = setNumber(source, property, value);
    // Keeps rangeMax from falling below rangeMin, as the two arrive in separate calls. With a
    // range of 1 to 10, setting the minimum to 20 also moves the maximum to 20, and a maximum of 5
    // would then be stored as 20. Lowering the minimum again does not bring back the old maximum.
    // Setting the minimum first and the maximum second therefore gives the wanted range from any
    // starting point.
    if (result == qevAudioSuccess) source->rangeMax = std::max(source->rangeMax, source->rangeMin);
    return result;
}
// Reads the stored field, so after such an adjustment it returns the raised maximum and not the
// number that was last set.
qevAudioResult qevAudio_SourceGetPropertyf(qevAudioSource source, uint32_t property, float* value) {
    return getNumber(source, property, value);
}

qevAudioResult qevAudio_SourceSetAttenuation(qevAudioSource source, uint32_t mode,
                                             qevAudioAttenuationCurve curve) {
    // A curve is required only when the mode is to use one. Other modes are accepted with or
    // without it.
    if (!source || (mode == qevAudioSourceAttenuation_Curve && !curve))
        return qevAudioError_InvalidParam;
    source->attenuationMode = mode;
    // Stored in every mode, so changing to another mode with a null curve also forgets the earlier
    // curve.
    source->attenuationCurve = curve;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SourceSetGeometry(qevAudioSource source, qevAudioGeometry geometry) {
    return setGeometry(source, geometry);
}
qevAudioResult qevAudio_SourceGetGeometry(qevAudioSource source, qevAudioGeometry* geometry) {
    return getField(source, &AudioSource::geometry, geometry);
}

qevAudioResult qevAudio_SourceSetDTF(qevAudioSource source, qevAudioHRTF dtf) {
    return setField(source, &AudioSource::directivity, dtf);
}
qevAudioResult qevAudio_SourceGetDTF(qevAudioSource source, qevAudioHRTF* dtf) {
    return getField(source, &AudioSource::directivity, dtf);
}

qevAudioResult qevAudio_SourceSetFlag(qevAudioSource source, uint32_t flag, bool enable) {
    return setFlag(source, flag, enable);
}
// Passes the whole word, so flags missing from it are not kept, and that includes those that allow
// qevAudio_SourceReadWrite and qevAudio_SourceGetDirectIR.
qevAudioResult qevAudio_SourceSetFlags(qevAudioSource source, uint32_t flags) {
    return setField(source, &AudioSource::flags, flags);
}
qevAudioResult qevAudio_SourceGetFlags(qevAudioSource source, uint32_t* flags) {
    return getField(source, &AudioSource::flags, flags);
}

qevAudioResult qevAudio_SourceSetUserData(qevAudioSource source, void* userData) {
    return setField(source, &AudioSource::userData, userData);
}
qevAudioResult qevAudio_SourceGetUserData(qevAudioSource source, void** userData) {
    return getField(source, &AudioSource::userData, userData);
}

qevAudioResult qevAudio_SourceWrite(qevAudioSource source, const qevAudioBuffer* input) {
    if (!source || !input) return qevAudioError_InvalidParam;
    if (!source->context) return qevAudioError_NotAttached;
    // The buffer is measured against this particular source, before a view of it is made. As the
    // context is tested earlier, a detached source reports NotAttached even if its buffer is wrong
    // too.
    if (!isComplete(*input, *source)) return qevAudioError_InvalidParam;
    const WeakAudioBuffer view = viewOf(source, *input);
    // The context takes an array of views, so a single write is passed as an array of one.
    return source->context->writeSourceAudio(&view, 1) ? qevAudioSuccess : qevAudioError_Unknown;
}

qevAudioResult qevAudio_SourceWriteInterleaved(qevAudioSource source, size_t channelCount,
                                               size_t frameCount, const float* samples) {
    // Tested here because qevAudio_SourceWrite is handed the address of a local buffer, which is
    // not null even when the samples are. The source is left for that call to check.
    if (!samples) return qevAudioError_InvalidParam;
    const qevAudioBuffer input = interleaved(channelCount, frameCount, samples);
    return qevAudio_SourceWrite(source, &input);
}

qevAudioResult qevAudio_SourceReadWrite(qevAudioSource source, qevAudioListener listener,
                                        const qevAudioBuffer* input, qevAudioBuffer* output) {
    if (!source || !listener || !input || !output) return qevAudioError_InvalidParam;
    // One call on the source's context handles both ends, so the listener has to belong to it as
    // well. The first test also rules out two null contexts, which would compare as equal.
    if (!source->context || source->context != listener->context) return qevAudioError_NotAttached;
    // Only a source with its own output may be read back this way. The input has to suit the
    // source and the output the listener, so the two buffers may differ in channels.
    if (!(source->flags & qevAudioSourceFlag_OwnOutput) || !isComplete(*input, *source) ||
        !isComplete(*output, *listener))
        return qevAudioError_InvalidParam;
    const WeakAudioBuffer inputView = viewOf(source, *input);
    WeakAudioBuffer outputView = viewOf(listener, *output);
    return source->context->readWriteSourceAudio(inputView, outputView) ? qevAudioSuccess
                                                                        : qevAudioError_Unknown;
}

qevAudioResult qevAudio_SourceReadWriteInterleaved(qevAudioSource source, qevAudioListener listener,
                                                   size_t inputChannelCount,
                                                   size_t outputChannelCount, size_t frameCount,
                                                   const float* input, float* output) {
    if (!input || !output) return qevAudioError_InvalidParam;
    // Both buffers share one frame count but have their own channel counts. With 256 frames, one
    // input channel and two output channels, input must hold 256 floats and output must have room
    // for 512.
    const qevAudioBuffer inputBuffer = interleaved(inputChannelCount, frameCount, input);
    qevAudioBuffer outputBuffer = interleaved(outputChannelCount, frameCount, output);
    return qevAudio_SourceReadWrite(source, listener, &inputBuffer, &outputBuffer);
}

qevAudioResult qevAudio_SourceGetDirectIR(qevAudioSource source, qevAudioListener listener,
                                          qevAudioSourceDirectIR* directIR) {
    // The structure must arrive with its two arrays already set, and it is tested for null before
    // they are read. The source also needs the flag for direct responses, or the call is refused
    // as a bad argument.
    if (!source || !listener || !directIR || !directIR->gains || !directIR->coefficients ||
        !(source->flags & qevAudioSourceFlag_SourceDirectIR))
        return qevAudioError_InvalidParam;
    // The flag is tested before the context here, so a detached source without the flag reports a
    // bad argument rather than NotAttached.
    if (!source->context || source->context != listener->context) return qevAudioError_NotAttached;
    return source->context->getSourceDirectIR(source, listener, directIR) ? qevAudioSuccess
                                                                          : qevAudioError_Unknown;
}
