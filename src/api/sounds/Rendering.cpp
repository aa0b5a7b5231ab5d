#include "QEVAudio/signal/Dsp.h"
#include "api/sounds/SoundCall.h"

#include <algorithm>

// A block of a numbered sound: its occlusion, its binaural direct sound and its reverb send. Each
// sound is rendered once in a frame. The first lets the traced scene catch up with the time, and
// the first that the box hears does that for the box.

namespace {

/// The first failure of several calls that are all made.
class Outcome {
public:
    void add(qevAudioResult result) {
        if (!first_) first_ = result;
    }
    qevAudioResult first() const { return first_; }

private:
    qevAudioResult first_ = qevAudioSuccess;
};

/// Of a gain, over a block.
struct Glide {
    float from, to;
};

class SoundRendering {
public:
    SoundRendering(qevAudioContext_& context, int index)
        : context_(context),
          playback_(*context.playback),
          sound_(*playback_.sounds[index]),
          index_(index) {}

    /// Without input it renders the tail.
    qevAudioResult render(const float* input, float* left, float* right, uint32_t& status);

private:
    bool enabled(int feature) const { return context_.enabled[feature]; }
    bool isHeardByRoom() const { return !sound_.has(qevAudioSoundFlag_NoReflections); }

    bool restartAfterPause(const float* input);
    void updateRoom(bool starts);
    void report(qevAudioResult update);
    void prepareVoice();
    int blendLength() const;
    void updateOcclusion(bool starts);
    Glide updateRoomLevel(bool starts);
    void sendToRoom(const float* input, Glide level);

    qevAudioContext_& context_;
    Playback& playback_;
    Sound& sound_;
    const int index_;
    const bool tracing_ = context_.isTracing();
    Outcome outcome_;
};

qevAudioResult SoundRendering::render(const float* input, float* left, float* right,
                                      uint32_t& status) {
    const int frames = context_.shared.blockLength;
    if (!input && sound_.tailSamples <= 0) {
        std::fill_n(left, frames, 0.0f);
        std::fill_n(right, frames, 0.0f);
        status |= qevAudioStatus_Silent;
        return qevAudioSuccess;
    }

    if (input && playback_.frame.rendered[index_]) {
        // Nobody took the shared reverb of the last frame. Its time has passed all the same.
        playback_.reflections.drop(frames);
        context_.startNextFrame();
    }
    const bool restarts = restartAfterPause(input);
    const bool comesAgain = input && context_.traced.takeInput(sound_.traced);
    // Its last sound is over, even if nobody rendered the tail.
    if (comesAgain) sound_.tailSamples = 0;
    const bool starts = comesAgain || (input && restarts);
    updateRoom(starts);

    prepareVoice();
    if (input) updateOcclusion(starts);
    const float* dry = input ? input : playback_.silence.data();
    sound_.voice.process(dry, left, right, &playback_.reflections, frames, playback_.isDue(index_));
    status |= qevAudioStatus_Rendered;

    if (input) {
        const Glide roomLevel = updateRoomLevel(starts);
        sound_.tailSamples = sound_.voice.irLength();
        playback_.frame.rendered[index_] = true;
        if (isHeardByRoom()) sendToRoom(input, roomLevel);
    } else {
        sound_.tailSamples -= frames;
        if (sound_.tailSamples <= 0) status |= qevAudioStatus_Silent;
    }
    return outcome_.first();
}

/// What comes after silence, or after some time in which the sound wasn't rendered, has nothing to
/// do with where the sound was before. Returns whether there was such a pause.
bool SoundRendering::restartAfterPause(const float* input) {
    if (playback_.pauses.startBlock(sound_.renderedUntil)) {
        sound_.tailSamples = 0; // nor with how loud it was in the room
        // A host that renders unevenly seems to pause, but goes on with the same sound.
        sound_.voice.restartWith(input ? input : playback_.silence.data());
        return true;
    }
    if (!input || !sound_.voice.isOnset(input, context_.shared.blockLength)) return false;
    sound_.voice.restart();
    return true;
}

void SoundRendering::updateRoom(bool starts) {
    TracedScene& traced = context_.traced;
    if (tracing_) report(traced.updateForSound(sound_.traced, starts));

    if (playback_.frame.heardByRoom || !isHeardByRoom() ||
        !(enabled(qevAudioEnable_EarlyReflections) || enabled(qevAudioEnable_LateReverberation)))
        return;
    // While the room is traced, the time is the scene's, and the box only takes up its clutter.
    const float seconds = tracing_ ? 0.0f : context_.roomClock.lap();
    if (!tracing_ && traced.hasGeometry()) report(traced.update(seconds));
    context_.updateRoom(seconds);
}

void SoundRendering::report(qevAudioResult update) {
    if (update) logFailedUpdate("qevAudioSpatializeMonoSourceInternal");
    outcome_.add(update);
}

void SoundRendering::prepareVoice() {
    QevHQ::HRTFContext& shared = context_.shared;
    shared.reflectionLimit = enabled(qevAudioEnable_EarlyReflections)
                                 ? std::min(context_.reflectionBounceCount,
                                            enabled(qevAudioEnable_LateReverberation) ? 6 : 24)
                                 : 0;
    shared.reflectionJitter = enabled(qevAudioEnable_ReflectionJitter);

    QevHQ::HRTFEffect& voice = sound_.voice;
    voice.setTimeOfArrivalEnabled(sound_.has(qevAudioSoundFlag_TimeOfArrival));
    voice.setReflectionsEnabled(enabled(qevAudioEnable_EarlyReflections) && !tracing_ &&
                                isHeardByRoom());
    voice.settings.directivity = sound_.has(qevAudioSoundFlag_Directivity);
    voice.setBlendLength(blendLength());
    voice.setPosition(flipped(sound_.position));
    voice.setRotation(flipped(sound_.forward), flipped(sound_.up));
}

int SoundRendering::blendLength() const {
    if (sound_.has(qevAudioSoundFlag_ShortBlend)) return 64;
    return sound_.has(qevAudioSoundFlag_LongBlend) ? 1024 : 256;
}

/// A sound that starts doesn't glide from the gain of the voice's earlier one.
void SoundRendering::updateOcclusion(bool starts) {
    QevHQ::HRTFEffect& voice = sound_.voice;
    // Rays end on the surface of a volumetric sound. Inside it, nothing is in the way.
    const float metresToSurface = voice.distance() - voice.settings.attenuation.radius;
    const std::optional<float> gain =
        tracing_ && metresToSurface > 0.0f
            ? context_.traced.occlusionGain(sound_.traced, metresToSurface)
            : 1.0f;
    if (gain) voice.setOcclusionGain(*gain, starts);
}

/// The send undoes the host's distance attenuation. When a source jumps away, the host takes a
/// block to ramp its gain down, so the send rises a block later. When one jumps near, the host's
/// gain is up already, and the send falls at once. All other changes are gradual.
///
/// What the engine attenuates has no ramp to wait for. A shot would be over by then.
Glide SoundRendering::updateRoomLevel(bool starts) {
    const QevHQ::HRTFEffect& voice = sound_.voice;
    const float gain = tracing_ ? voice.tracedSendGain() : voice.reverbSendGain();
    const float gainBefore = std::exchange(sound_.sendGain, gain);
    const bool hostRamps = sound_.tailSamples > 0 && !voice.settings.attenuated;
    const float level = hostRamps ? std::min(gain, gainBefore) : gain;
    const float levelBefore = std::exchange(sound_.roomLevel, level);
    return {starts || voice.hasJumpedNear() ? level : levelBefore, level};
}

void SoundRendering::sendToRoom(const float* input, Glide level) {
    const int frames = context_.shared.blockLength;
    const float step = (level.to - level.from) / float(frames);
    if (!tracing_) {
        constexpr float gain = TracedScene::kRoomGain;
        QevHQ::Dsp::mixRampMono(input, playback_.frame.reverbSend.data(), frames, gain * level.from,
                                gain * step);
    } else if (context_.hasSharedReverb()) {
        // In the samples, since the source's power would be heard an update late.
        float* const sent = playback_.tracedSend.data();
        QevHQ::Dsp::rampMono(input, sent, frames, level.from, step);
        outcome_.add(qevAudio_SourceWriteInterleaved(sound_.traced.handle, 1, frames, sent));
    }
    playback_.frame.heardByRoom = true;
}

} // namespace

qevAudioResult qevAudio_SpatializeMonoSourceLR(qevAudioContext_* context, int32_t sound,
                                               uint32_t* status, float* left, float* right,
                                               const float* input) {
    const SoundCall call(context, sound, left && right);
    if (call.refusal()) return call.refusal();
    context->reportToProfiler();
    const CountedCall counted(*context, qevAudioPerformanceCounter_Spatialization);

    // A single bad number would ring on in the room for ever.
    if (input && !QevHQ::Dsp::isFinite(input, context->shared.blockLength))
        input = context->playback->silence.data();
    uint32_t bits = 0;
    const auto result = SoundRendering(*context, sound).render(input, left, right, bits);
    if (status) *status = bits;
    return result;
}

qevAudioResult qevAudio_SpatializeMonoSourceInterleaved(qevAudioContext_* context, int32_t sound,
                                                        uint32_t* status, float* stereo,
                                                        const float* input) {
    const SoundCall call(context, sound, stereo);
    if (call.refusal()) return call.refusal();
    Playback& playback = *context->playback;
    float *left = playback.left.data(), *right = playback.right.data();
    const auto result = qevAudio_SpatializeMonoSourceLR(context, sound, status, left, right, input);
    QevHQ::Dsp::interleave2x32(left, right, stereo, context->shared.blockLength);
    return result;
}
