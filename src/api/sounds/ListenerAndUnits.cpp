/*
 * Sets and reads the listener's pose, the head radius and the unit scale, and keeps the renderer
 * and the propagation engine in step. The renderer's listener holds positions multiplied by the
 * unit scale, with z negated. The engine gets the application's own coordinates and learns the
 * scale separately. Poses with a quaternion are turned into vectors and take the same path as
 * qevAudio_SetListenerVectors, and the getter undoes both scale and flip.
 */
#include "api/sounds/SoundCall.h"

#include <cmath>

using Vector = QEV::Vector3<float>;

qevAudioResult qevAudio_SetListenerVectors(qevAudioContext_* context, float positionX,
                                           float positionY, float positionZ, float forwardX,
                                           float forwardY, float forwardZ, float upX, float upY,
                                           float upZ) {
    const Vector position{positionX, positionY, positionZ};
    // Only the position is tested here. The directions are judged after normalising.
    const ContextCall call(context, std::isfinite(position.length()));
    if (call.refusal()) return call.refusal();

    const Vector forward = flipped({forwardX, forwardY, forwardZ}).normalised();
    const Vector up = flipped({upX, upY, upZ}).normalised();
    // Normalising brings any usable direction to a length of about 1, whatever its length was.
    // What still falls short, NaN included, gives no direction and is refused before anything has
    // changed.
    const auto isUnit = [](Vector v) { return dot(v, v) >= 0.9f; };
    if (!isUnit(forward) || !isUnit(up))
        return call.refuse("Invalid listener orientation: forward=(%f, %f, %f) up=(%f, %f, %f)",
                           forward.x, forward.y, forward.z, up.x, up.y, up.z);

    // With a unit scale of 0.01, the position (100, 0, 200) is stored as (1, 0, -2).
    context->shared.listener.setOrientation(flipped(position) * context->unitScale, forward, up);
    // What the engine traces arrives in the world's axes. It turns with the head when it is played.
    const float rows[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, positionX, positionY, positionZ, 0};
    // The position in these rows is neither flipped nor scaled, because the engine was given the
    // unit scale itself.
    return qevAudio_ListenerSetTransform(context->traced.listener, rows);
}

qevAudioResult qevAudio_GetListenerVectors(qevAudioContext_* context, float* positionX,
                                           float* positionY, float* positionZ, float* forwardX,
                                           float* forwardY, float* forwardZ, float* upX, float* upY,
                                           float* upZ) {
    const ContextCall call(context, positionX && positionY && positionZ && forwardX && forwardY &&
                                        forwardZ && upX && upY && upZ);
    if (call.refusal()) return call.refusal();
    const QevHQ::Listener& listener = context->shared.listener;
    // Negates z on the way out, the reverse of the flip in the setter.
    const auto write = [](Vector v, float* x, float* y, float* z) {
        *x = v.x;
        *y = v.y;
        *z = -v.z;
    };
    // Undoes the scale of the setter: with 0.01, a stored 1 reads as 100 again.
    write(listener.position() * (1 / context->unitScale), positionX, positionY, positionZ);
    write(listener.getRotationMatrix().forward, forwardX, forwardY, forwardZ);
    write(listener.getRotationMatrix().up, upX, upY, upZ);
    return qevAudioSuccess;
}

// Poses

namespace {

/// The axes of the world after a quaternion has turned them, with z negated.
struct TurnedAxes {
    // Expects x, y, z, w at unit length. The identity (0, 0, 0, 1) gives right (1, 0, 0), up (0,
    // 1, 0) and front (0, 0, -1). A quaternion of length 2 would make the axes four times as long.
    explicit TurnedAxes(const float (&quaternion)[4]) {
        const auto [x, y, z, w] = quaternion;
        right = {w * w + x * x - y * y - z * z, 2 * (x * y + z * w), -2 * (x * z - y * w)};
        up = {2 * (x * y - z * w), w * w - x * x + y * y - z * z, -2 * (y * z + x * w)};
        front = {2 * (x * z + y * w), 2 * (y * z - x * w), -(w * w - x * x - y * y + z * z)};
    }
    Vector right, up, front;
};

} // namespace

qevAudioResult qevAudio_SetListenerPoseStatef(qevAudioContext_* context,
                                              const qevAudioPoseStatef* pose) {
    // The pose is read below, so it has to be tested first. This call ends with the if statement,
    // before qevAudio_SetListenerVectors makes its own.
    if (const ContextCall call(context, pose); call.refusal()) return call.refusal();
    const TurnedAxes axes(pose->orientation);
    const auto& [x, y, z] = pose->position;
    return qevAudio_SetListenerVectors(context, x, y, z, axes.front.x, axes.front.y, axes.front.z,
                                       axes.up.x, axes.up.y, axes.up.z);
}

qevAudioResult qevAudio_GetTransformFromPose(const qevAudioPoseStatef* pose, float* xAxis,
                                             float* yAxis, float* zAxis, float* position) {
    if (!pose || !xAxis || !yAxis || !zAxis || !position) return REFUSE("Invalid parameter");
    const TurnedAxes axes(pose->orientation);
    // The axes come out with z negated, while the position is copied as it is.
    for (int i = 0; i < 3; ++i) {
        xAxis[i] = axes.right[i];
        yAxis[i] = axes.up[i];
        zAxis[i] = axes.front[i];
        position[i] = pose->position[i];
    }
    return qevAudioSuccess;
}

// The head

qevAudioResult qevAudio_SetHeadRadius(qevAudioContext_* context, float radius) {
    // Refuses NaN, which would spread into whatever is computed from the radius.
    const ContextCall call(context, !std::isnan(radius));
    if (!call.refusal()) context->shared.headModel.headRadius = radius;
    return call.refusal();
}

qevAudioResult qevAudio_GetHeadRadius(qevAudioContext_* context, float* radius) {
    const ContextCall call(context, radius);
    if (!call.refusal()) *radius = context->shared.headModel.headRadius;
    return call.refusal();
}

// Units

qevAudioResult qevAudio_SetUnitScale(qevAudioContext_* context, float metres) {
    constexpr float smallest = 1e-9f, largest = 1e10f;
    if (!context) return REFUSE("Invalid parameter");
    // Zero is replaced before the range check, which would refuse it.
    if (metres == 0.0f) {
        qevAudioInternal_Log(__func__, "Ignoring invalid unit scale: 0.0, setting to default 1.0");
        metres = 1.0f;
    }
    // The negated form catches NaN too.
    if (!(metres >= smallest && metres <= largest))
        return REFUSE("Invalid unit scale: %f! (Expected range %f - %f)", metres, smallest,
                      largest);

    const std::lock_guard lock(context->mutex);
    // An unchanged scale ends here and spares the engine and all sounds the update.
    if (metres == context->unitScale) return qevAudioSuccess;
    context->unitScale = metres;

    TracedScene& traced = context->traced;
    if (auto failure =
            qevAudio_SceneSetPropertyf(traced.scene, qevAudioSceneProperty_UnitScale, metres)) {
        qevAudioInternal_Log(__func__, "Internal error setting unit scale");
        return failure;
    }
    // In metres, while the engine measures in the application's units: at a scale of 0.01 the
    // radius becomes 10.
    constexpr float listenerRadius = 0.1f;
    if (auto failure = qevAudio_ListenerSetPropertyf(
            traced.listener, qevAudioListenerProperty_Radius, listenerRadius / metres)) {
        qevAudioInternal_Log(__func__, "Internal error applying unit scale to listener");
        return failure;
    }
    // The scale can be set before there is any playback, and then there are no sounds to adjust.
    if (!context->playback) return qevAudioSuccess;
    // The voices keep these distances in metres, so each change starts from the original values
    // and no rounding builds up. A rangeMax of 5 becomes 500 at a scale of 0.01.
    for (const auto& sound : context->playback->sounds) {
        // Bound by position, so the order has to match the fields of attenuation.
        const auto& [radius, rangeMin, rangeMax] = sound->voice.settings.attenuation;
        const auto set = [&](uint32_t property, float value) {
            qevAudio_SourceSetPropertyf(sound->traced.handle, property, value / metres);
        };
        set(qevAudioSourceProperty_Radius, radius);
        set(qevAudioSourceProperty_RangeMin, rangeMin);
        set(qevAudioSourceProperty_RangeMax, rangeMax);
    }
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetUnitScale(qevAudioContext_* context, float* metres) {
    if (!context || !metres) return REFUSE("Invalid parameter");
    const std::lock_guard lock(context->mutex);
    *metres = context->unitScale;
    return qevAudioSuccess;
}
