/*
 * Keeps the reflecting room up to date and exposes the settings of the RoomAnalyzer that finds it.
 * The three update calls build on each other: the blocking one measures the elapsed time, the next
 * brings the traced scene up to date, and the last runs updateRoom. The lock is taken anew for
 * each stage and released in between, so settings may change between stages. Callback, hits and
 * settings all work on the one analyzer in the context's shared state.
 */
#include "api/sounds/SoundCall.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

using QevHQ::RoomAnalyzer;

// The room that rays find in the application's world.

void qevAudioContext_::updateRoom(float seconds) {
    // Other reflection models skip the search for a room, yet still get the clutter below.
    if (reflectionModel == qevAudioReflectionModel_DynamicBox) {
        RoomAnalyzer& analyzer = shared.roomAnalyzer;
        // Copied at each update, so a change of units or clutter reaches the analyzer with the
        // next one.
        analyzer.unitScale = unitScale;
        analyzer.clutter = clutter;
        analyzer.updateRoom(shared.listener.position(), seconds);
        shared.hasDynamicRoom = true;
    }
    // Compared first, so that the room is marked dirty only when its clutter really changed.
    if (shared.room.clutter != clutter) {
        shared.room.clutter = clutter;
        shared.room.dirty = true;
    }
}

qevAudioResult qevAudio_UpdateRoomModelInternalNonRealtime(qevAudioContext_* context,
                                                           float seconds) {
    if (!context) return qevAudioError_InvalidParam;
    // The comparison refuses negative times and NaN, while zero is allowed.
    const ContextCall call(context, seconds >= 0.0f);
    if (!call.refusal()) context->updateRoom(seconds);
    return call.refusal();
}

qevAudioResult qevAudio_UpdateRoomModelBlockingNonRealTime(qevAudioContext_* context,
                                                           float seconds) {
    if (!context) return qevAudioError_InvalidParam;
    TracedScene& traced = context->traced;
    // Sound goes on while this waits for the engine.
    qevAudio_SceneFinishUpdate(traced.scene);
    {
        // The braces end this call before the second wait, so that the wait doesn't keep the
        // context from playing.
        const ContextCall call(context, seconds >= 0.0f);
        if (call.refusal()) return call.refusal();
        // A failed update is logged and no more: the room is still worked out from the scene as it
        // stands.
        if (traced.update(seconds)) logFailedUpdate(__func__);
    }
    // Waits for the update just started, so that the room is searched for in the new scene.
    qevAudio_SceneFinishUpdate(traced.scene);
    return qevAudio_UpdateRoomModelInternalNonRealtime(context, seconds);
}

qevAudioResult qevAudio_UpdateRoomModelBlocking(qevAudioContext_* context) {
    if (!context) return REFUSE("Invalid parameter");
    float seconds;
    {
        // Held only to read the clock, because the call below takes the lock itself.
        const std::lock_guard lock(context->mutex);
        seconds = context->roomClock.lap();
    }
    return qevAudio_UpdateRoomModelBlockingNonRealTime(context, seconds);
}

// Rays

qevAudioResult qevAudio_AssignRaycastCallback(qevAudioContext_* context,
                                              qevAudioRaycastCallback callback, void* userData) {
    if (!context) return qevAudioError_InvalidParam;
    const std::lock_guard lock(context->mutex);
    context->shared.roomAnalyzer.callback = callback;
    // Changed under the same lock as the callback, so that the new function is never called with
    // the old data.
    context->shared.roomAnalyzer.userData = userData;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetRaycastHits(qevAudioContext_* context, qevAudioVector3f_* points,
                                       qevAudioVector3f_* normals, int32_t count) {
    if (!context || !points || !normals) return qevAudioError_InvalidParam;
    const ContextCall call(context);
    if (call.refusal()) return call.refusal();
    const auto& rays = context->shared.roomAnalyzer.rays();
    // Negates z to return from the library's axes to the application's.
    const auto toApplication = [](QEV::Vector3<float> v) {
        return qevAudioVector3f_{v.x, v.y, -v.z};
    };
    // Fills all count entries. With 3 rays and a count of 5, entries 3 and 4 become zero vectors.
    // A count of zero or less writes nothing.
    for (int32_t i = 0; i < count; ++i) {
        const bool cast = size_t(i) < rays.size();
        points[i] = cast ? toApplication(rays[i].point) : qevAudioVector3f_{};
        normals[i] = cast ? toApplication(rays[i].normal) : qevAudioVector3f_{};
    }
    return qevAudioSuccess;
}

// Settings

namespace {

/// Says so when a value has to move.
template <typename T>
T clampLoudly(const char* name, T value, T low, T high, const char* function) {
    // NaN fails both comparisons and would pass through unchanged, so callers with floats refuse
    // it beforehand.
    if (value < low || value > high) {
        // T picks the format, since %d and %f take different arguments. An integer type wider than
        // int would not fit %d.
        constexpr const char* format = std::is_integral_v<T>
                                           ? "%s %d is outside the range %d - %d, clamping value"
                                           : "%s %f is outside the range %f - %f, clamping value";
        qevAudioInternal_Log(function, format, name, value, low, high);
    }
    return std::clamp(value, low, high);
}

} // namespace

qevAudioResult qevAudio_SetDynamicRoomRaysPerSecond(qevAudioContext_* context, int32_t rays) {
    if (!context) return qevAudioError_InvalidParam;
    const ContextCall call(context);
    if (call.refusal()) return call.refusal();
    // Clamped as an integer and then converted: 10000 is logged and becomes 8192.
    context->shared.roomAnalyzer.raysPerSecond =
        float(clampLoudly("RaysPerSecond", rays, 0, 8192, __func__));
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetDynamicRoomInterpSpeed(qevAudioContext_* context, float speed) {
    if (!context) return qevAudioError_InvalidParam;
    const ContextCall call(context, !std::isnan(speed));
    if (call.refusal()) return call.refusal();
    context->shared.roomAnalyzer.interpolationSpeed =
        clampLoudly("InterpSpeed", speed, 0.0f, 1.0f, __func__);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetDynamicRoomMaxWallDistance(qevAudioContext_* context, float distance) {
    if (!context) return qevAudioError_InvalidParam;
    // Only NaN is refused. Infinity passes and is clamped to 250.
    const ContextCall call(context, !std::isnan(distance));
    if (call.refusal()) return call.refusal();
    context->shared.roomAnalyzer.maxWallDistance =
        clampLoudly("MaxWallDistance", distance, 0.0f, 250.0f, __func__);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetDynamicRoomRaysRayCacheSize(qevAudioContext_* context, int32_t size) {
    if (!context) return qevAudioError_InvalidParam;
    const ContextCall call(context);
    if (call.refusal()) return call.refusal();
    // Goes through a setter, unlike the plain fields above. A size of 0 is raised to 64.
    context->shared.roomAnalyzer.setPointCacheSize(
        clampLoudly("RayCacheSize", size, 64, 8192, __func__));
    return qevAudioSuccess;
}
