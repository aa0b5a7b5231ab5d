/*
 * Hands the outcome of scene updates to the application. What it reads comes from readable(), the
 * half that holds the last finished update. To fetch a response, the application turns a source
 * and a listener into a pair index, asks for the format of that pair, and then copies one band at
 * a time. Each of these steps takes the lock for itself, so an update that finishes between two of
 * them may change what an index stands for.
 */
#include <mutex>

#include "api/scenes/Accessors.h"
#include "engine/AudioSceneResultSet.h"

using namespace qeva;

// A reader locks the result itself, or an update could take the memory away that it reads.

namespace {

/// Null unless the last finished update lists the pair.
const IntensityIR* findIntensityIR(const AudioSceneResultSet& result, size_t pair) {
    // The caller must hold the lock of the result for as long as it uses the returned pointer,
    // which leads into the memory of this half.
    const SceneResult& half = result.readable();
    return pair < half.pairCount ? &half.pairs[pair].intensityIR : nullptr;
}

} // namespace

qevAudioResult qevAudio_CreateSceneResult(qevAudioSceneResult* result) {
    if (!result) return qevAudioError_InvalidParam;
    // The object is built in memory from the engine's allocator, so it has to go back through
    // Allocator::destroy and not through delete.
    void* block = Allocator::allocator(sizeof(AudioSceneResultSet));
    // On failure the application's handle keeps its old value.
    if (!block) return qevAudioError_AllocationFailed;
    *result = new (block) AudioSceneResultSet;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_DestroySceneResult(qevAudioSceneResult result) {
    if (!result) return qevAudioError_InvalidParam;
    // No scene is told about this. A scene that still uses the result should be given another one
    // first, and qevAudio_SceneSetResult finishes the running update at that point.
    Allocator::destroy(result);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SceneResultLock(qevAudioSceneResult result) {
    if (!result) return qevAudioError_InvalidParam;
    result->lock();
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SceneResultUnlock(qevAudioSceneResult result) {
    if (!result) return qevAudioError_InvalidParam;
    // The result itself decides whether the unlock was valid, and a refusal is passed on as an
    // unknown error.
    return result->unlock() ? qevAudioSuccess : qevAudioError_Unknown;
}

qevAudioResult qevAudio_SceneResultSetFlag(qevAudioSceneResult result, uint32_t flag, bool enable) {
    if (!result) return qevAudioError_InvalidParam;
    // Starts from the flags of the readable half, alters the named one and hands the full word to
    // setFlags, as qevAudio_SceneResultSetFlags does.
    result->setFlags(api::withFlag(result->readable().flags, flag, enable));
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SceneResultSetFlags(qevAudioSceneResult result, uint32_t flags) {
    if (!result) return qevAudioError_InvalidParam;
    result->setFlags(flags);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SceneResultGetFlags(qevAudioSceneResult result, uint32_t* flags) {
    if (!result || !flags) return qevAudioError_InvalidParam;
    *flags = result->readable().flags;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SceneResultGetPropertyf(qevAudioSceneResult result, uint32_t property,
                                                float* value) {
    if (!result || !value) return qevAudioError_InvalidParam;
    std::lock_guard lock(*result);
    const SceneResult& half = result->readable();
    // The property is the index into this table, so the order of the rows is part of the
    // interface: 0 is the listener count, 6 the synchronous time and 10 the pair count. Rows may
    // not be moved or removed without renumbering the properties. Counts are exact as floats up to
    // 16777216.
    const float byProperty[] = {
        float(half.listenerCount),
        float(half.activeListenerCount),
        float(half.sourceCount),
        float(half.activeSourceCount),
        float(half.objectCount),
        float(half.activeObjectCount),
        half.syncTime,
        half.asyncTime,
        half.renderLoad,
        half.spare,
        float(half.pairCount),
    };
    // The table has eleven rows, so 11 and above are refused, and the guard releases the lock on
    // this path too.
    if (property >= std::size(byProperty)) return qevAudioError_InvalidParam;
    *value = byProperty[property];
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SceneResultGetPairID(qevAudioSceneResult result, qevAudioSource source,
                                             qevAudioListener listener, size_t* pair) {
    if (!result || !source || !listener || !pair) return qevAudioError_InvalidParam;
    std::lock_guard lock(*result);
    const SceneResult& half = result->readable();
    // Searches in list order and stops at the first match. The handles are only compared, not
    // followed.
    for (size_t i = 0; i < half.pairCount; ++i) {
        if (half.pairs[i].source != source || half.pairs[i].listener != listener) continue;
        *pair = i;
        return qevAudioSuccess;
    }
    // A pair that the last finished update does not list ends here, with the output left
    // untouched.
    return qevAudioError_InvalidParam;
}

qevAudioResult qevAudio_SceneResultGetPairIntensityIRFormat(qevAudioSceneResult result, size_t pair,
                                                            float* binsPerSecond, size_t* binCount,
                                                            size_t* bandCount) {
    if (!result) return qevAudioError_InvalidParam;
    std::lock_guard lock(*result);
    const IntensityIR* ir = findIntensityIR(*result, pair);
    if (!ir) return qevAudioError_InvalidParam;
    // Each output may be null, so the application can ask for just the parts it needs.
    if (binsPerSecond) *binsPerSecond = ir->binsPerSecond;
    if (binCount) *binCount = ir->lengthWithPaths();
    if (bandCount) *bandCount = ir->bands.size();
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SceneResultGetPairIntensityIRBand(qevAudioSceneResult result, size_t pair,
                                                          size_t band, float* bins, size_t length) {
    if (!result || !bins) return qevAudioError_InvalidParam;
    std::lock_guard lock(*result);
    const IntensityIR* ir = findIntensityIR(*result, pair);
    // The pointer is tested first because a missing pair has no bands to count.
    if (!ir || band >= ir->bands.size()) return qevAudioError_InvalidParam;
    // The length is not compared with the format here, so it must state truthfully how many floats
    // fit behind bins.
    ir->readBand(band, bins, length);
    return qevAudioSuccess;
}
