/*
 * Creates, places and links the objects of the world for the application. Creation and destruction
 * go to the context, while the transform, vector, flag and field calls hand over to shared
 * templates, which get a pointer to a member where a plain field is meant. Setting the parent is
 * worked out here, because it must keep the chain of parents free of loops.
 */
#include "api/scenes/Accessors.h"
#include "engine/AudioContext.h"

using namespace qeva;
using namespace qeva::api;

qevAudioResult qevAudio_CreateObject(qevAudioPropagationContext context, qevAudioObject* object,
                                     const qevAudioObjectConfiguration* configuration) {
    // The configuration is not checked here, so a null one reaches the context as it is.
    if (!context || !object) return qevAudioError_InvalidParam;
    return deliver(context->createObject(configuration), object);
}

qevAudioResult qevAudio_DestroyObject(qevAudioObject object) {
    if (!object) return qevAudioError_InvalidParam;
    // An object without a context has no owner that could destroy it.
    if (!object->context) return qevAudioError_Unknown;
    object->context->destroyObject(object);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_ObjectSetTransform(qevAudioObject object, const float* transform) {
    return setTransform(object, transform);
}
qevAudioResult qevAudio_ObjectGetTransform(qevAudioObject object, float* transform) {
    return getTransform(object, transform);
}

qevAudioResult qevAudio_ObjectSetPropertyfv(qevAudioObject object, uint32_t property,
                                            const float* values) {
    return setVector(object, property, values);
}
qevAudioResult qevAudio_ObjectGetPropertyfv(qevAudioObject object, uint32_t property,
                                            float* values) {
    return getVector(object, property, values);
}

qevAudioResult qevAudio_ObjectSetGeometry(qevAudioObject object, qevAudioGeometry geometry) {
    return setGeometry(object, geometry);
}
qevAudioResult qevAudio_ObjectGetGeometry(qevAudioObject object, qevAudioGeometry* geometry) {
    return getField(object, &AudioObject::geometry, geometry);
}

// A loop of parents would have no place in the world.
qevAudioResult qevAudio_ObjectSetParent(qevAudioObject object, qevAudioObject parent) {
    // A null parent skips the context test and makes the object a root. Any other parent must
    // belong to the same context.
    if (!object || (parent && parent->context != object->context))
        return qevAudioError_InvalidParam;
    // Walks up from the new parent. If B already has the parent A, making B the parent of A visits
    // B, then A, and is refused. An object as its own parent is caught at the first step. The walk
    // relies on the existing chains having an end, which this test preserves.
    for (const AudioObject* ancestor = parent; ancestor; ancestor = ancestor->parent)
        if (ancestor == object) return qevAudioError_InvalidParam;
    // Only the link changes, and the object's own transform is not recomputed here.
    object->parent = parent;
    return qevAudioSuccess;
}
qevAudioResult qevAudio_ObjectGetParent(qevAudioObject object, qevAudioObject* parent) {
    return getField(object, &AudioObject::parent, parent);
}

qevAudioResult qevAudio_ObjectSetFlag(qevAudioObject object, uint32_t flag, bool enable) {
    return setFlag(object, flag, enable);
}
// This hands over the whole word of flags, whereas qevAudio_ObjectSetFlag names one flag to
// switch.
qevAudioResult qevAudio_ObjectSetFlags(qevAudioObject object, uint32_t flags) {
    return setField(object, &AudioObject::flags, flags);
}
qevAudioResult qevAudio_ObjectGetFlags(qevAudioObject object, uint32_t* flags) {
    return getField(object, &AudioObject::flags, flags);
}

qevAudioResult qevAudio_ObjectSetUserData(qevAudioObject object, void* userData) {
    return setField(object, &AudioObject::userData, userData);
}
qevAudioResult qevAudio_ObjectGetUserData(qevAudioObject object, void** userData) {
    return getField(object, &AudioObject::userData, userData);
}
