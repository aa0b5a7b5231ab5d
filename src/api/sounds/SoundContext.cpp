/*
 * Creates, initialises and destroys contexts, and switches their features. A context is made in
 * two steps: `create` sets up the default room and the traced scene, and
 * `qevAudio_InitializeContext` adds the `Playback` with its numbered sounds. Until then `playback`
 * is null, and calls that need it return that the context isn't initialised. Initialising again
 * replaces the sounds, with everything that can run out of memory built before the old ones are
 * dropped. Changes to a context that is in use are made under its mutex.
 */
#include "api/Version.h"
#include "api/sounds/SceneRays.h"
#include "api/sounds/SoundCall.h"
#include "platform/SampleMemory.h"

#include <utility>

namespace {

/// What contexts have before the application describes its room: walls as of a furnished one, and a
/// carpet.
QevHQ::Room furnishedRoom() {
    constexpr QevHQ::Room::Bands plaster{0.72124004f, 0.92769015f, 0.9343023f, 0.9101054f};
    constexpr QevHQ::Room::Bands carpet{0.91053474f, 0.5304332f, 0.29405582f, 0.27010542f};
    QevHQ::Room room;
    room.reflectance.fill(0.9f);
    // The carpet is the fourth of the six surfaces. It reflects about 0.91 in the first band but
    // 0.27 in the last, while plaster stays between 0.72 and 0.93.
    room.bandReflectance = {plaster, plaster, plaster, carpet, plaster, plaster};
    return room;
}

// Keeps `enabled[feature]` inside its array, whose last index is
// `qevAudioEnable_GenericReverberation`.
bool isFeature(int32_t feature) {
    return feature >= qevAudioEnable_Reserved1 && feature <= qevAudioEnable_GenericReverberation;
}

/// All of an initialisation that can run out of memory. If it does, the context plays on as it was.
std::unique_ptr<Playback> makePlayback(
    qevAudioContext_& context, const qevAudioSpatializerContextConfiguration& configuration) {
    QevHQ::HRTFContext& shared = context.shared;
    // The new rate and length must stand before anything is built from `shared`. The old ones are
    // kept for the catch block: if memory runs out on the way from 48000 to 24000 Hz, the context
    // goes on at 48000.
    const int oldRate = std::exchange(shared.sampleRate, int(configuration.SampleRate));
    const int oldLength = std::exchange(shared.blockLength, int(configuration.BufferLength));
    try {
        auto playback = std::make_unique<Playback>(shared, int(configuration.MaxNumSources));
        context.traced.reserveSources(configuration.MaxNumSources);
        QevHQ::DirectivitySystem directivity;
        directivity.initialize(shared.sampleRate);
        shared.dataSets.init(shared.sampleRate);
        // Moved in only after the last step that may throw, so a failure leaves the old
        // directivity in place.
        shared.directivity = std::move(directivity);
        return playback;
    } catch (...) {
        shared.sampleRate = oldRate;
        shared.blockLength = oldLength;
        throw;
    }
}

qevAudioResult initialise(qevAudioContext_& context,
                          const qevAudioSpatializerContextConfiguration& configuration) {
    // Throws before anything that plays has been touched. From here on the old sounds are given
    // up.
    auto playback = makePlayback(context, configuration);
    QevHQ::HRTFContext& shared = context.shared;
    context.traced.restart(shared.sampleRate, shared.blockLength);
    context.playback.reset();

    for (const auto& sound : playback->sounds) {
        // Voices keep their ranges in metres, the traced scene takes application units. With a
        // `unitScale` of 0.01, a range of 10 metres is passed on as 1000.
        const auto& range = sound->voice.settings.attenuation;
        if (auto failure =
                context.traced.addSource(sound->traced, range.rangeMin / context.unitScale,
                                         range.rangeMax / context.unitScale)) {
            // The sources added so far belong to sounds that end with the local `playback`, so the
            // scene is restarted without them. The context is left uninitialised and can be
            // initialised again.
            context.traced.restart(shared.sampleRate, shared.blockLength);
            return failure;
        }
    }
    context.playback = std::move(playback);
    return qevAudioSuccess;
}

/// Writes `out` only when the context stands.
qevAudioResult create(qevAudioContext_** out) {
    auto context = std::make_unique<qevAudioContext_>();
    context->shared.room = furnishedRoom();
    // Has to come before the analyser is set up, which takes the scene made here as its user data.
    // On failure the unique pointer frees the half-made context.
    if (auto failure = context->traced.create()) return failure;
    context->shared.roomAnalyzer.room = context->shared.room;
    context->shared.roomAnalyzer.callback = castRayIntoScene;
    context->shared.roomAnalyzer.userData = context->traced.scene;
    *out = context.release();
    return qevAudioSuccess;
}

} // namespace

qevAudioResult qevAudio_CreateContext(qevAudioContext_** out,
                                      const qevAudioSpatializerContextConfiguration* configuration,
                                      int32_t clientType) {
    return qevAudio_CreateContextInternal(out, configuration, clientType);
}

qevAudioResult qevAudio_CreateContextInternal(
    qevAudioContext_** out, const qevAudioSpatializerContextConfiguration* configuration, int32_t) {
    if (!out) return REFUSE("Invalid parameter");
    if (auto failure = build(__func__, "An error occured during context creation",
                             [&] { return create(out); }))
        return failure;
    // Without a configuration the context is complete but uninitialised, and
    // `qevAudio_InitializeContext` has to follow before sounds can be used.
    if (!configuration) return qevAudioSuccess;

    // If this fails, the context stays in `*out`. The caller owns it and may try to initialise it
    // again, but has to destroy it in the end.
    const qevAudioResult result = qevAudio_InitializeContext(*out, configuration);
    if (result) qevAudioInternal_Log(__func__, "An error occured during initialization");
    return result;
}

qevAudioResult qevAudio_InitializeContext(
    qevAudioContext_* context, const qevAudioSpatializerContextConfiguration* configuration) {
    constexpr uint32_t lowestRate = 16000, highestRate = 48000, longestBlock = 65536;
    if (!context || !configuration) return REFUSE("Invalid parameter");
    // The names are bound by position, so they must follow the order of the structure's members.
    const auto [size, soundCount, rate, blockLength] = *configuration;
    if (size != sizeof *configuration) return REFUSE("Bad configuration version");
    // The count is converted to an int for `Playback`, hence the upper limit.
    if (soundCount < 1 || soundCount > INT32_MAX) return REFUSE("MaxNumSources must be > 0");
    if (rate < lowestRate || rate > highestRate)
        return REFUSE("Invalid sample rate: %d! (Expected range %d - %d)", rate, lowestRate,
                      highestRate);
    if (blockLength < 1 || blockLength > longestBlock)
        return REFUSE("Invalid buffer length: %d! (Expected range %d - %d)", blockLength, 1,
                      longestBlock);
    // A block may last one second at most, which can be stricter than the limit above: at 16000
    // Hz, 20000 samples last 1.25 seconds and are refused, while 16000 pass.
    if (blockLength > rate)
        return REFUSE("Invalid buffer length: %2.f seconds! (Must be less than %2.f seconds)",
                      float(blockLength) / float(rate), 1.0f);

    const std::lock_guard lock(context->mutex);
    return build(__func__, "An error occured during initialization",
                 [&] { return initialise(*context, *configuration); });
}

bool qevAudioContext_::holdsApplicationsWorld() {
    const std::lock_guard lock(mutex);
    // `create` installs `castRayIntoScene`, so any other callback has been set since.
    return traced.hasGeometry() || traced.hasMaterials() ||
           shared.roomAnalyzer.callback != castRayIntoScene;
}

void qevAudioContext_::forgetSharedReverb() {
    const std::lock_guard lock(mutex);
    // There may be no playback yet, but the traced scene exists from creation on and is told in
    // either case.
    if (playback) playback->forgetSharedReverb();
    traced.forgetSound();
}

void qevAudio_DestroyContext(qevAudioContext_* context) {
    if (!context) {
        qevAudioInternal_Log(__func__, "Invalid parameter");
        return;
    }
    {
        const std::lock_guard lock(context->mutex); // a call that still runs ends first
        context->playback.reset();
    }
    // The lock's block has ended by now. The mutex is a member of the context and must not be held
    // when it is destroyed.
    delete context;
}

qevAudioResult qevAudio_Enable(qevAudioContext_* context, int32_t feature, int32_t enable) {
    if (!context || !isFeature(feature)) return REFUSE("Invalid parameter");
    if (feature == 5) return qevAudioError_InvalidParam;
    const std::lock_guard lock(context->mutex);
    if (!context->playback) return qevAudioError_NotInitialized;

    // What sounded when a feature went off isn't heard when it is back.
    const bool on = enable != 0;
    // Setting a feature to the state it already has leaves the sound alone, so hosts may repeat
    // the call without cutting a tail.
    if (on != context->enabled[feature]) {
        Playback& playback = *context->playback;
        if (feature == qevAudioEnable_EarlyReflections && on) playback.reflections.clear();
        // Reads the features as they were before this call, since `enabled` changes only further
        // down.
        if (!context->hasSharedReverb()) playback.forgetSharedReverb(); // no mix-in has played it
        if (feature == qevAudioEnable_LateReverberation ||
            feature == qevAudioEnable_GenericReverberation) {
            // Drops what was sent to the room in this frame. With the tail at zero, the reverbs
            // are reset before they are next used.
            playback.frame.startNext();
            playback.reverbTail = 0;
        }
    }
    context->enabled[feature] = on;
    // Needs the new value in `enabled`, so it can't move up.
    context->updateTracedPurpose();
    return qevAudioSuccess;
}

qevAudioResult qevAudio_IsEnabled(qevAudioContext_* context, int32_t feature, int32_t* enabled) {
    const ContextCall call(context, enabled && isFeature(feature));
    if (!call.refusal()) *enabled = context->enabled[feature];
    return call.refusal();
}

// Each of the three pointers may be null when that number isn't wanted.
const char* qevAudio_GetVersion(int32_t* major, int32_t* minor, int32_t* patch) {
    if (major) *major = kVersionMajor;
    if (minor) *minor = kVersionMinor;
    if (patch) *patch = kVersionPatch;
    return kVersionText;
}

// Returns null for a count below one. The samples are given back with `qevAudio_FreeSamples`,
// which accepts that null.
float* qevAudio_AllocSamples(int32_t count) { return count < 1 ? nullptr : qx_AllocSamples(count); }
void qevAudio_FreeSamples(float* samples) {
    if (samples) qx_FreeSamples(samples);
}

// The pointer leads into the context itself, so it is valid only until the context is destroyed.
// It can be had before initialisation, and the mutex isn't held for whoever uses it.
qevAudioResult qevAudio_GetInternalContext(qevAudioContext_* context, void** shared) {
    if (!context || !shared) return REFUSE("Invalid parameter");
    *shared = &context->shared;
    return qevAudioSuccess;
}
