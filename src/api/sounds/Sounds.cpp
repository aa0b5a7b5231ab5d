/*
 * Sets and reads the properties of single sounds, and a few that hold for all sounds of a context.
 * Most functions open with a `SoundCall`, which checks the arguments and the index and then holds
 * the context's mutex until they return. Values are stored in the `Sound` or in its voice's
 * settings, which the voice renders with. Position, range and radius also go to the traced source,
 * so that both ways of rendering agree. The voice's side works in metres and the traced side in
 * application units, so a change to one of these has to reach both.
 */
#include "api/sounds/SoundCall.h"

#include <cmath>
#include <utility>

using Vector = QEV::Vector3<float>;

namespace {

// A NaN or an infinity fails this. Callers ask it before they store a vector.
bool isFinite(Vector v) { return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z); }

/// Takes application units.
void place(qevAudioContext_& context, Sound& sound, Vector position) {
    // Stores the new position in metres and returns the old one, so the distance moved is in
    // metres, too. With a `unitScale` of 0.01, a move of 500 units counts as 5 metres.
    const Vector before = std::exchange(sound.position, position * context.unitScale);
    const bool jumps = (sound.position - before).length() > QevHQ::kJumpDistance;
    // Gets the position as the application gave it, not in metres. `jumps` tells the traced scene
    // that the sound was moved too far at once for a smooth motion.
    context.traced.place(sound.traced, position.x, position.y, position.z, jumps);
}

} // namespace

// Places

qevAudioResult qevAudio_SetAudioSourcePos(qevAudioContext_* context, int32_t index, float x,
                                          float y, float z) {
    // The checks run in a fixed order: a null context or a bad number first, then a context that
    // isn't initialised, then an index out of range. The sound may be used only after all of them
    // pass.
    const SoundCall sound(context, index, isFinite({x, y, z}));
    if (sound.refusal()) return sound.refusal();
    place(*context, *sound, {x, y, z});
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetAudioSourceVectors(qevAudioContext_* context, int32_t index,
                                              float positionX, float positionY, float positionZ,
                                              float forwardX, float forwardY, float forwardZ,
                                              float upX, float upY, float upZ) {
    const Vector position{positionX, positionY, positionZ};
    const Vector forward{forwardX, forwardY, forwardZ}, up{upX, upY, upZ};
    // All nine numbers are checked before one is stored, so a refused call leaves the sound
    // entirely as it was.
    const SoundCall sound(context, index, isFinite(position) && isFinite(forward) && isFinite(up));
    if (sound.refusal()) return sound.refusal();
    place(*context, *sound, position);
    // Directions are kept as given, neither scaled by the unit nor normalised. Unlike the
    // position, they aren't passed to the traced source here.
    sound->forward = forward;
    sound->up = up;
    return qevAudioSuccess;
}

// Undoes the scaling of `place`: a sound at 2.5 metres with a `unitScale` of 0.01 is reported at
// 250. All three pointers are required.
qevAudioResult qevAudio_GetAudioSourcePos(qevAudioContext_* context, int32_t index, float* x,
                                          float* y, float* z) {
    const SoundCall sound(context, index, x && y && z);
    if (sound.refusal()) return sound.refusal();
    *x = sound->position.x / context->unitScale;
    *y = sound->position.y / context->unitScale;
    *z = sound->position.z / context->unitScale;
    return qevAudioSuccess;
}

// Flags

qevAudioResult qevAudio_SetAudioSourceFlags(qevAudioContext_* context, int32_t index,
                                            uint32_t flags) {
    // Replaces the whole set of flags, including the bit that
    // `qevAudio_SetSourceDirectivityEnabled` sets.
    const SoundCall sound(context, index);
    if (sound.refusal()) return sound.refusal();
    // The traced source stays as it is. One without reflections would need a pair of its own, which
    // costs as much as one that is heard.
    sound->flags = flags;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetAudioSourceFlags(qevAudioContext_* context, int32_t index,
                                            uint32_t* flags) {
    const SoundCall sound(context, index, flags);
    if (!sound.refusal()) *flags = sound->flags;
    return sound.refusal();
}

qevAudioResult qevAudio_SetSourceDirectivityEnabled(qevAudioContext_* context, int32_t index,
                                                    int32_t enabled) {
    const SoundCall sound(context, index);
    if (sound.refusal()) return sound.refusal();
    // Changes this one bit and keeps the other flags. Any value of `enabled` other than zero
    // switches it on.
    sound->flags &= ~qevAudioSoundFlag_Directivity;
    if (enabled) sound->flags |= qevAudioSoundFlag_Directivity;
    return qevAudioSuccess;
}

// Distance

qevAudioResult qevAudio_SetAudioSourceAttenuationMode(qevAudioContext_* context, int32_t index,
                                                      uint32_t mode, float scale) {
    constexpr float largestScale = 10.0f;
    const SoundCall sound(context, index, std::isfinite(scale) && scale <= largestScale);
    if (sound.refusal()) return sound.refusal();
    sound->attenuationMode = mode;
    // Only this mode turns attenuation by distance on; any other value turns it off. The number
    // itself is kept for the getter.
    sound->voice.settings.attenuated = mode == qevAudioSoundAttenuation_Distance;
    // The scale is the voice's gain, the same setting that `qevAudio_ResetAudioSource` puts back
    // to 1.
    sound->voice.settings.gain = scale;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetAudioSourceAttenuationMode(qevAudioContext_* context, int32_t index,
                                                      uint32_t* mode, float* scale) {
    const SoundCall sound(context, index, mode && scale);
    if (sound.refusal()) return sound.refusal();
    *mode = sound->attenuationMode;
    *scale = sound->voice.settings.gain;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetAudioSourceRange(qevAudioContext_* context, int32_t index,
                                            float rangeMin, float rangeMax) {
    // Only NaN is refused here, because it would slip through both comparisons below. An infinite
    // `rangeMax` is accepted.
    const SoundCall sound(context, index, !std::isnan(rangeMin) && !std::isnan(rangeMax));
    if (sound.refusal()) return sound.refusal();
    // Together the two checks ensure 0 <= `rangeMin` <= `rangeMax`, so the maximum needs no check
    // of its own. `refuse` lets go of the mutex, so the sound mustn't be touched after it.
    if (rangeMin > rangeMax)
        return sound.refuse("RangeMin %f is greater than RangeMax %f", rangeMin, rangeMax);
    if (rangeMin < 0.0f) return sound.refuse("RangeMin %f is less than 0.0", rangeMin);
    // The voice gets metres, the traced source below gets the numbers as they came. With a
    // `unitScale` of 0.01, a maximum of 500 is 5 for the voice and 500 for the source.
    // `initialise` converts the other way for new sounds.
    sound->voice.settings.attenuation.rangeMin = rangeMin * context->unitScale;
    sound->voice.settings.attenuation.rangeMax = rangeMax * context->unitScale;
    qevAudio_SourceSetPropertyf(sound->traced.handle, qevAudioSourceProperty_RangeMin, rangeMin);
    qevAudio_SourceSetPropertyf(sound->traced.handle, qevAudioSourceProperty_RangeMax, rangeMax);
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetAudioSourceRange(qevAudioContext_* context, int32_t index,
                                            float* rangeMin, float* rangeMax) {
    const SoundCall sound(context, index, rangeMin && rangeMax);
    if (sound.refusal()) return sound.refusal();
    *rangeMin = sound->voice.settings.attenuation.rangeMin;
    *rangeMax = sound->voice.settings.attenuation.rangeMax;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetAudioSourceRadius(qevAudioContext_* context, int32_t index,
                                             float radius) {
    const SoundCall sound(context, index, !std::isnan(radius));
    if (sound.refusal()) return sound.refusal();
    if (radius < 0.0f) return sound.refuse("Radius %f is less than 0.0", radius);
    sound->voice.settings.attenuation.radius = radius * context->unitScale;
    // The voice has its new radius by now, so a failure reported here concerns the traced source
    // alone.
    return qevAudio_SourceSetPropertyf(sound->traced.handle, qevAudioSourceProperty_Radius, radius);
}

qevAudioResult qevAudio_GetAudioSourceRadius(qevAudioContext_* context, int32_t index,
                                             float* radius) {
    const SoundCall sound(context, index, radius);
    if (!sound.refusal()) *radius = sound->voice.settings.attenuation.radius;
    return sound.refusal();
}

qevAudioResult qevAudio_SetNearFieldDistance(qevAudioContext_* context, int32_t index,
                                             float distance) {
    // Stricter than range and radius: an infinite distance is refused along with NaN. Zero is
    // accepted.
    const SoundCall sound(context, index, std::isfinite(distance));
    if (sound.refusal()) return sound.refusal();
    if (distance < 0.0f) return sound.refuse("dist %f is less than 0.0", distance);
    sound->voice.settings.nearFieldDistance = distance;
    return qevAudioSuccess;
}

// Levels

qevAudioResult qevAudio_SetAudioReverbSendLevel(qevAudioContext_* context, int32_t index,
                                                float level) {
    const SoundCall sound(context, index, std::isfinite(level));
    if (sound.refusal()) return sound.refusal();
    // Zero is accepted and sends nothing extra to the room; there is no upper limit here.
    if (level < 0.0f) return sound.refuse("Level %f is less than 0.0", level);
    sound->voice.settings.reverbSendLevel = level;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetAudioReverbSendLevel(qevAudioContext_* context, int32_t index,
                                                float* level) {
    const SoundCall sound(context, index, level);
    if (!sound.refusal()) *level = sound->voice.settings.reverbSendLevel;
    return sound.refusal();
}

qevAudioResult qevAudio_GetAudioSourceOverallGain(qevAudioContext_* context, int32_t index,
                                                  float* gain) {
    // The gain comes from the voice itself, so it isn't simply the scale that was set with the
    // attenuation mode.
    const SoundCall sound(context, index, gain);
    if (!sound.refusal()) *gain = sound->voice.overallGain();
    return sound.refusal();
}

qevAudioResult qevAudio_ResetAudioSource(qevAudioContext_* context, int32_t index) {
    // Uses `ContextCall` and checks the index itself, so an index out of range is refused without
    // a line in the log.
    const ContextCall call(context);
    if (call.refusal()) return call.refusal();
    const auto& sounds = context->playback->sounds;
    if (index < 0 || size_t(index) >= sounds.size()) return qevAudioError_InvalidParam;
    Sound& sound = *sounds[index];
    // Clears what the voice holds from earlier blocks and puts occlusion and gain back to 1.
    // Position, directions, flags and attenuation mode in the `Sound` aren't touched, so they
    // needn't be set again.
    sound.voice.reset();
    sound.voice.setOcclusionGain(1.0f);
    sound.voice.settings.gain = 1.0f;
    sound.voice.settings.host.reset();
    // With no tail left, the sound doesn't ring on without input after the reset.
    sound.tailSamples = 0;
    return context->traced.reset(sound.traced);
}

// All sounds

qevAudioResult qevAudio_SetSourceUpdatePeriod(qevAudioContext_* context, float seconds) {
    if (!context) return REFUSE("Invalid parameter");
    // The negated range refuses NaN as well. `REFUSE` serves only to log here: its result is
    // dropped, because this function reports `qevAudioError_OutOfRange` instead.
    if (!(seconds >= 0.0f && seconds <= 1.0f)) {
        REFUSE("Period %f is outside the range 0.0 - 1.0", seconds);
        return qevAudioError_OutOfRange;
    }
    const std::lock_guard lock(context->mutex);
    // The period belongs to the `Playback`, so it is kept only on an initialised context, and
    // initialising again starts with a new one.
    if (context->playback) context->playback->updatePeriod = seconds;
    return qevAudioSuccess;
}

qevAudioResult qevAudio_SetHRTFInterpolationMethod(qevAudioContext_* context, int32_t method) {
    // The method is set on the existing sounds one by one. Sounds made by a later initialisation
    // don't take it over.
    const ContextCall call(context);
    if (call.refusal()) return call.refusal();
    for (const auto& sound : context->playback->sounds)
        sound->voice.setInterpolationMethod(QevHQ::InterpolationMethod(method));
    return qevAudioSuccess;
}

qevAudioResult qevAudio_GetHRTFInterpolationMethod(qevAudioContext_* context, int32_t* method) {
    // The setter gives all sounds the same method, so the first can speak for the rest. There is a
    // first one, because initialisation refuses a sound count below one.
    const ContextCall call(context, method);
    if (!call.refusal())
        *method = int32_t(context->playback->sounds[0]->voice.interpolationMethod());
    return call.refusal();
}
