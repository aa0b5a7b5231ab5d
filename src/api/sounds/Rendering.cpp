#include "QEVAudio/QEVAudio_Dsp.h"
#include "api/sounds/SoundCall.h"

#include <algorithm>
#include <cmath>

// Each sound is rendered once in a frame. The first one that the room hears lets the room and the
// traced scene catch up with the time.

namespace {

/// Of every sound on its way to the late reverberation: −15 dB.
constexpr float kRoomGain = 0.1778f;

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

    void updateRoom();
    void prepareVoice();
    int blendLength() const;
    void updateOcclusion();
    void updateRoomLevel();
    void sendToRoom(const float* input);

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
        return qevAudio_SourceSetFlag(sound_.traced, qevAudioSourceFlag_Enabled, false);
    }

    if (playback_.frame.rendered[index_]) {
        // Nobody took the room's answer to the last frame. Its time has passed all the same.
        playback_.reflections.drop(frames);
        playback_.frame.startNext();
    }
    if (!playback_.frame.heardByRoom && isHeardByRoom() &&
        (enabled(qevAudioEnable_EarlyReflections) || enabled(qevAudioEnable_LateReverberation)))
        updateRoom();

    prepareVoice();
    const float* dry = input ? input : playback_.silence.data();
    sound_.voice.process(dry, left, right, &playback_.reflections, frames, playback_.isDue(index_));
    status |= qevAudioStatus_Rendered;

    if (input) {
        updateRoomLevel();
        sound_.tailSamples = sound_.voice.irLength();
        if (isHeardByRoom()) sendToRoom(input);
    } else {
        outcome_.add(qevAudio_SourceSetFlag(sound_.traced, qevAudioSourceFlag_Enabled, false));
        sound_.tailSamples -= frames;
        if (sound_.tailSamples <= 0) status |= qevAudioStatus_Silent;
    }
    playback_.frame.rendered[index_] = true;
    return outcome_.first();
}

void SoundRendering::updateRoom() {
    const float seconds = context_.secondsSinceRoomUpdate();
    if (context_.traced.geometryCount > 0) {
        const auto failure = context_.traced.update(seconds, tracing_);
        if (failure)
            qevAudioInternal_Log("qevAudioSpatializeMonoSourceInternal",
                                 "An error occured while updating propagation system");
        outcome_.add(failure);
    }
    context_.updateRoom(seconds);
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
    updateOcclusion();
}

int SoundRendering::blendLength() const {
    if (sound_.has(qevAudioSoundFlag_ShortBlend)) return 64;
    return sound_.has(qevAudioSoundFlag_LongBlend) ? 1024 : 256;
}

/// Compares what arrives of the sound with what would arrive in the open.
void SoundRendering::updateOcclusion() {
    QevHQ::HRTFEffect& voice = sound_.voice;
    const float distance = voice.distance();
    if (!tracing_ || distance <= 0.0f) {
        voice.setOcclusionGain(1.0f);
        return;
    }
    outcome_.add(qevAudio_SourceSetFlag(sound_.traced, qevAudioSourceFlag_Enabled, true));
    const float sent = kRoomGain * sound_.roomLevel;
    float arrived;
    if (sent <= 0.0f || context_.traced.directGain(sound_.traced, &arrived)) return;
    const float open = sent / std::sqrt(distance * distance + 1.0f);
    if (std::isfinite(arrived / open))
        voice.setOcclusionGain(std::clamp(arrived / open, 0.0f, 1.0f));
}

/// The send undoes the host's distance attenuation. When a source jumps away, the host takes a
/// block to ramp its gain down, so the send rises a block later.
void SoundRendering::updateRoomLevel() {
    const float gain = sound_.voice.reverbSendGain();
    const bool firstBlock = sound_.tailSamples <= 0;
    sound_.roomLevel = firstBlock ? gain : std::min(gain, sound_.sendGain);
    sound_.sendGain = gain;
}

void SoundRendering::sendToRoom(const float* input) {
    const int frames = context_.shared.blockLength;
    if (tracing_) {
        const float decibels = 20.0f * std::log10(sound_.roomLevel) + 65.0f;
        qevAudio_SourceSetPropertyf(sound_.traced, qevAudioSourceProperty_SoundPower, decibels);
        outcome_.add(qevAudio_SourceWriteInterleaved(sound_.traced, 1, frames, input));
    } else {
        QevHQ::Dsp::mixMono(input, playback_.frame.reverbSend.data(), frames,
                            kRoomGain * sound_.roomLevel);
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
