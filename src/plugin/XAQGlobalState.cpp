#include "plugin/XAQGlobalState.h"

#include "api/sounds/SoundContext.h"

XAQGlobalState& s_xaq_globals = *new XAQGlobalState;

XAQGlobalState::XAQGlobalState() { soundSettings.reserve(VoicePool::kMost); }

qevAudioResult XAQGlobalState::initialise(
    const qevAudioSpatializerContextConfiguration& configuration, Range range,
    unsigned clientType) {
    // A host changes its rate or block length unannounced. What scripts have set outlasts that.
    std::unique_lock<qeva::RecursiveMutex> soundLock; // they may set something right now
    if (context) {
        soundLock = std::unique_lock(context->mutex);
        readSoundSettings();
        if (auto failure = qevAudio_InitializeContext(context, &configuration)) return failure;
    } else if (auto failure =
                   qevAudio_CreateContext(&context, &configuration, int32_t(clientType))) {
        deleteContext(); // it may be there, only not initialised
        return failure;
    }
    ambisonics.destroyStreams();
    falloff.reset();

    const bool isNew = !isInitialised();
    sampleRate = int(configuration.SampleRate);
    bufferLength = int(configuration.BufferLength);
    voices.restart(int(configuration.MaxNumSources), bufferLength);
    float unitScale = 1.0f;
    qevAudio_GetUnitScale(context, &unitScale);
    for (int i = 0; i < voices.count(); ++i) {
        const bool isHeld = voices.begin()[i].state != XAQSpatializerInstance::Free;
        if (isHeld && size_t(i) < soundSettings.size()) {
            soundSettings[i].applyTo(context, i);
        } else {
            qevAudio_SetAudioSourceRange(context, i, range.min / unitScale, range.max / unitScale);
        }
    }
    ambisonics.createStreams(context, sampleRate, bufferLength);
    tailLeft.resize(bufferLength);
    tailRight.resize(bufferLength);
    // Scripts hold on to these two, so they have room for the longest block from the start.
    constexpr int longestBlock = 48000;
    field.reserve(4 * longestBlock);
    stereo.reserve(2 * longestBlock);
    field.resize(4 * bufferLength);
    stereo.resize(2 * bufferLength);
    if (isNew) applyRoom(); // in another one, scripts may have changed it since
    reportCounts();
    return qevAudioSuccess;
}

/// Voices that have no sound at the moment keep the settings of their last one.
void XAQGlobalState::readSoundSettings() {
    if (!context->playback) return;
    const auto& sounds = context->playback->sounds;
    const size_t count = std::min(sounds.size(), soundSettings.capacity());
    if (soundSettings.size() < count) soundSettings.resize(count);
    for (size_t i = 0; i < count; ++i) soundSettings[i] = SoundSettings(*sounds[i]);
}

bool XAQGlobalState::isInUse() const {
    return voices.used() > 0 || ambisonics.used() > 0 || reflectionSystemEnabled ||
           (context && context->holdsApplicationsWorld());
}

void XAQGlobalState::deleteContext() {
    voices.endTails();
    ambisonics.destroyStreams();
    if (context) qevAudio_DestroyContext(context);
    context = nullptr;
    sampleRate = 0;
    falloff.reset();
    soundSettings.clear();
}

void XAQGlobalState::applyRoom() {
    if (!isInitialised() || !room) return;
    const qevAudioBoxRoomParameters box{sizeof box,         room->reflectLeft, room->reflectRight,
                                        room->reflectUp,    room->reflectDown, room->reflectBehind,
                                        room->reflectFront, room->size[0],     room->size[1],
                                        room->size[2]};
    qevAudio_SetSimpleBoxRoomParameters(context, &box);
    qevAudio_Enable(context, qevAudioEnable_EarlyReflections, room->earlyReflections);
    qevAudio_Enable(context, qevAudioEnable_LateReverberation, room->reverb);
}

void XAQGlobalState::reportCounts() {
    qevAudioProfilerSetNumSpatializedSounds(context, voices.used());
    qevAudioProfilerSetNumAmbisonicSounds(context, ambisonics.used());
}
