/*
 * Lets the application fill a scene, advance it and trace rays through it. The objects, sources
 * and listeners sit in three lists of pointers, and one set of templates serves them all through a
 * pointer to the list. Updates and rays need the scene's context, which does the actual work. An
 * update may run in the background, so replacing the result of a scene first finishes the update
 * that could still write to the old one.
 */
#include <cmath>

#include "api/scenes/Accessors.h"
#include "engine/AudioContext.h"
#include "engine/AudioScene.h"
#include "scene/RayRecord.h"

using namespace qeva;
using namespace qeva::api;

namespace {

// The three lists of a scene

template <typename T>
using List = ArrayList<T*> AudioScene::*;

// The type of entry is deduced from the pointer to the list, so the wrappers below only name the
// member.
template <typename T>
qevAudioResult getCount(const AudioScene* scene, List<T> list, size_t* count) {
    if (!scene || !count) return qevAudioError_InvalidParam;
    *count = (scene->*list).size();
    return qevAudioSuccess;
}

template <typename T>
qevAudioResult getEntry(const AudioScene* scene, List<T> list, size_t index, T** entry) {
    // The size is read only after the scene has passed its null test. With an empty list even
    // index 0 is refused, and the output stays as it was.
    if (!scene || !entry || index >= (scene->*list).size()) return qevAudioError_InvalidParam;
    *entry = (scene->*list)[index];
    return qevAudioSuccess;
}

// Only null handles are refused here. How an entry that is already listed is treated is up to
// addNew.
template <typename T>
qevAudioResult add(AudioScene* scene, List<T> list, T* entry) {
    if (!scene || !entry) return qevAudioError_InvalidParam;
    (scene->*list).addNew(entry);
    return qevAudioSuccess;
}

// Removes the first match and keeps the order of the rest. An entry that is not listed counts as
// success, so removing twice does no harm.
template <typename T>
qevAudioResult remove(AudioScene* scene, List<T> list, T* entry) {
    if (!scene || !entry) return qevAudioError_InvalidParam;
    ArrayList<T*>& entries = scene->*list;
    T** found = std::find(entries.begin(), entries.end(), entry);
    if (found != entries.end()) {
        // Moves the later entries down by one, then drops the leftover at the end. Removing B from
        // A, B, C, D gives A, C, D, D and then A, C, D. Indices that the application kept for C
        // and D are now one too high.
        std::copy(found + 1, entries.end(), found);
        entries.removeLast();
    }
    return qevAudioSuccess;
}

template <typename T>
qevAudioResult clear(AudioScene* scene, List<T> list) {
    if (!scene) return qevAudioError_InvalidParam;
    (scene->*list).clear();
    return qevAudioSuccess;
}

// Serves both kinds of update, with the member function as the only difference. NaN and infinite
// times are refused, but zero and negative ones pass through to the context.
qevAudioResult update(AudioScene* scene, bool (AudioContext::*update)(float, AudioScene*),
                      float seconds) {
    if (!scene || !std::isfinite(seconds)) return qevAudioError_InvalidParam;
    // Checked after the arguments, so a scene without a context gets this code only when the time
    // is valid.
    if (!scene->context) return qevAudioError_NotAttached;
    return (scene->context->*update)(seconds, scene) ? qevAudioSuccess : qevAudioError_Unknown;
}

// The order matters, as the context can be read only once the scene is known not to be null.
bool canTrace(const AudioScene* scene, const qevAudioRay* ray) {
    return scene && ray && scene->context;
}

} // namespace

qevAudioResult qevAudio_CreateScene(qevAudioPropagationContext context, qevAudioScene* scene,
                                    const qevAudioSceneConfiguration* configuration) {
    if (!context || !scene) return qevAudioError_InvalidParam;
    return deliver(context->createScene(configuration), scene);
}

qevAudioResult qevAudio_DestroyScene(qevAudioScene scene) {
    if (!scene) return qevAudioError_InvalidParam;
    // A scene is destroyed through its context, so without one nothing is released and the call
    // reports an unknown error.
    if (!scene->context) return qevAudioError_Unknown;
    scene->context->destroyScene(scene);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SceneGetObjectCount(qevAudioScene scene, size_t* count) {
    return getCount(scene, &AudioScene::objects, count);
}
qevAudioResult qevAudio_SceneGetSourceCount(qevAudioScene scene, size_t* count) {
    return getCount(scene, &AudioScene::sources, count);
}
qevAudioResult qevAudio_SceneGetListenerCount(qevAudioScene scene, size_t* count) {
    return getCount(scene, &AudioScene::listeners, count);
}

qevAudioResult qevAudio_SceneGetObject(qevAudioScene scene, size_t index, qevAudioObject* object) {
    return getEntry(scene, &AudioScene::objects, index, object);
}
qevAudioResult qevAudio_SceneGetSource(qevAudioScene scene, size_t index, qevAudioSource* source) {
    return getEntry(scene, &AudioScene::sources, index, source);
}
qevAudioResult qevAudio_SceneGetListener(qevAudioScene scene, size_t index,
                                         qevAudioListener* listener) {
    return getEntry(scene, &AudioScene::listeners, index, listener);
}

qevAudioResult qevAudio_SceneAddObject(qevAudioScene scene, qevAudioObject object) {
    return add(scene, &AudioScene::objects, object);
}
qevAudioResult qevAudio_SceneAddSource(qevAudioScene scene, qevAudioSource source) {
    return add(scene, &AudioScene::sources, source);
}
qevAudioResult qevAudio_SceneAddListener(qevAudioScene scene, qevAudioListener listener) {
    return add(scene, &AudioScene::listeners, listener);
}

qevAudioResult qevAudio_SceneRemoveObject(qevAudioScene scene, qevAudioObject object) {
    return remove(scene, &AudioScene::objects, object);
}
qevAudioResult qevAudio_SceneRemoveSource(qevAudioScene scene, qevAudioSource source) {
    return remove(scene, &AudioScene::sources, source);
}
qevAudioResult qevAudio_SceneRemoveListener(qevAudioScene scene, qevAudioListener listener) {
    return remove(scene, &AudioScene::listeners, listener);
}

qevAudioResult qevAudio_SceneClearObjects(qevAudioScene scene) {
    return clear(scene, &AudioScene::objects);
}
qevAudioResult qevAudio_SceneClearSources(qevAudioScene scene) {
    return clear(scene, &AudioScene::sources);
}
qevAudioResult qevAudio_SceneClearListeners(qevAudioScene scene) {
    return clear(scene, &AudioScene::listeners);
}

// The table for scenes holds a single number, the unit scale, whose conversion raises negative
// values to zero.
qevAudioResult qevAudio_SceneSetPropertyf(qevAudioScene scene, uint32_t property, float value) {
    return setNumber(scene, property, value);
}
qevAudioResult qevAudio_SceneGetPropertyf(qevAudioScene scene, uint32_t property, float* value) {
    return getNumber(scene, property, value);
}

qevAudioResult qevAudio_SceneSetResult(qevAudioScene scene, qevAudioSceneResult result) {
    // Null is refused, so a scene that has a result can be given a different one here but cannot
    // be left without any.
    if (!scene || !result) return qevAudioError_InvalidParam;
    // A running update writes to the old one, which the application may destroy after this.
    if (scene->results && scene->results != result) qevAudio_SceneFinishUpdate(scene);
    // The switch comes last, when the old result is no longer in use by an update. The return
    // value of the finish is ignored on purpose of this order: a scene without a context reports
    // NotAttached there and still receives its new result. Setting the same result again skips the
    // finish.
    return setField(scene, &AudioScene::results, result);
}
qevAudioResult qevAudio_SceneGetResult(qevAudioScene scene, qevAudioSceneResult* result) {
    return getField(scene, &AudioScene::results, result);
}

qevAudioResult qevAudio_SceneSetUserData(qevAudioScene scene, void* userData) {
    return setField(scene, &AudioScene::userData, userData);
}
qevAudioResult qevAudio_SceneGetUserData(qevAudioScene scene, void** userData) {
    return getField(scene, &AudioScene::userData, userData);
}

qevAudioResult qevAudio_SceneUpdate(qevAudioScene scene, float seconds) {
    return update(scene, &AudioContext::update, seconds);
}
// The application ends what this starts with qevAudio_SceneFinishUpdate, which
// qevAudio_SceneSetResult also calls before it swaps results.
qevAudioResult qevAudio_SceneUpdateAsync(qevAudioScene scene, float seconds) {
    return update(scene, &AudioContext::updateAsync, seconds);
}

qevAudioResult qevAudio_SceneFinishUpdate(qevAudioScene scene) {
    if (!scene) return qevAudioError_InvalidParam;
    if (!scene->context) return qevAudioError_NotAttached;
    // The context reports nothing back here, so success means only that the scene had a context to
    // ask.
    scene->context->finishUpdate(scene);
    return qevAudioSuccess;
}

// There is no error code, so false can mean a miss as well as a null argument or a scene without a
// context. The test on the left keeps the right side from following a null pointer.
bool qevAudio_SceneTraceRayFirstHit(qevAudioScene scene, qevAudioRay* ray) {
    return canTrace(scene, ray) && scene->context->traceRayFirstHit(scene, engineRay(*ray));
}
bool qevAudio_SceneTraceRayAnyHit(qevAudioScene scene, qevAudioRay* ray) {
    return canTrace(scene, ray) && scene->context->traceRayAnyHit(scene, engineRay(*ray));
}

// Arguments that canTrace turns down give null, since the return type has no room for an error
// code.
qevAudioMaterial qevAudio_SceneGetRayMaterial(qevAudioScene scene, const qevAudioRay* ray) {
    if (!canTrace(scene, ray)) return nullptr;
    return scene->context->getRayMaterial(scene, engineRay(*ray));
}
qevAudioMaterial qevAudio_SceneGetRayInternalMaterial(qevAudioScene scene, const qevAudioRay* ray) {
    if (!canTrace(scene, ray)) return nullptr;
    return scene->context->getRayInternalMaterial(scene, engineRay(*ray));
}
