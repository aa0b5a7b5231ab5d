/*
 * Creates and destroys propagation contexts, sets the memory functions they are built with and
 * passes settings on to them. Functions that act on a context refuse a null one themselves;
 * whether a property or an array fits is left to the context, whose false becomes an error code. A
 * context lives in a block from `Allocator`, so it must end through `qevAudio_DestroyContext2` and
 * not through delete.
 */
#include "api/scenes/Accessors.h"
#include "engine/GeometricAudioContext.h"
#include "scene/Tuning.h"

using namespace qeva;

// The pair is shared by all contexts. Set it while no object made with an earlier pair is alive,
// as nothing here records which function a block came from.
qevAudioResult qevAudio_SetAllocator(void* (*allocate)(size_t), void (*deallocate)(void*)) {
    if (!allocate || !deallocate) return qevAudioError_InvalidParam;
    Allocator::allocator = allocate;
    Allocator::deallocator = deallocate;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_InitializeContextConfiguration(
    qevAudioContextConfiguration* configuration) {
    if (!configuration) return qevAudioError_InvalidParam;
    *configuration = InternalSettings::defaults;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_CreateContext2(qevAudioPropagationContext* context,
                                       const qevAudioContextConfiguration* configuration) {
    // The configuration may be null and is then passed on as null. A rate equal to the maximum is
    // still accepted.
    if (!context || (configuration && configuration->sampleRate > tuning::maxSampleRate))
        return qevAudioError_InvalidParam;
    // Memory and construction are separate steps, so that a failed allocation can be reported
    // before `*context` is touched.
    void* block = Allocator::allocator(sizeof(GeometricAudioContext));
    if (!block) return qevAudioError_AllocationFailed;
    *context = new (block) GeometricAudioContext(configuration);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_DestroyContext2(qevAudioPropagationContext context) {
    if (!context) return qevAudioError_InvalidParam;
    Allocator::destroy(context);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_ContextSetPropertyf(qevAudioPropagationContext context,
                                            qevAudioContextProperty property, float value) {
    if (!context || !context->setProperty(property, value)) return qevAudioError_InvalidParam;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_ContextGetPropertyf(qevAudioPropagationContext context,
                                            qevAudioContextProperty property, float* value) {
    if (!context || !context->getProperty(property, value)) return qevAudioError_InvalidParam;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetSampleRate(qevAudioPropagationContext context, uint32_t sampleRate) {
    // The same limit as at creation, so a context can't be taken past it later.
    if (!context || sampleRate > tuning::maxSampleRate) return qevAudioError_InvalidParam;
    context->setSampleRate(float(sampleRate));
    return qevAudioSuccess;
}

qevAudioResult qevAudio_ContextGetFrequencyBandCenters(qevAudioPropagationContext context,
                                                       float* centers, size_t capacity) {
    if (!context || !context->getFrequencyBandCenters(centers, capacity))
        return qevAudioError_InvalidParam;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_ContextSetThreadAffinity(qevAudioPropagationContext context,
                                                 uint64_t mask) {
    if (!context) return qevAudioError_InvalidParam;
    // A refused mask gives Unknown, which tells it apart from a null context.
    return context->setThreadAffinity(mask) ? qevAudioSuccess : qevAudioError_Unknown;
}

qevAudioResult qevAudio_ContextSetFlag(qevAudioPropagationContext context, uint32_t flag,
                                       bool enable) {
    if (!context) return qevAudioError_InvalidParam;
    // Goes through the context's own getter and setter, so `setFlags` receives the complete new
    // set, just as it does from `qevAudio_ContextSetFlags`. Reading and writing are two calls:
    // changes from several threads need a lock around both.
    context->setFlags(api::withFlag(context->getFlags(), flag, enable));
    return qevAudioSuccess;
}

qevAudioResult qevAudio_ContextSetFlags(qevAudioPropagationContext context, uint32_t flags) {
    if (!context) return qevAudioError_InvalidParam;
    context->setFlags(flags);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_ContextGetFlags(qevAudioPropagationContext context, uint32_t* flags) {
    if (!context || !flags) return qevAudioError_InvalidParam;
    *flags = context->getFlags();
    return qevAudioSuccess;
}
