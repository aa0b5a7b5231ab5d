/*
 * Renders single voices, the tails of voices that were given up, and the room that they share, one
 * block at a time under the lock of s_xaq_globals. A voice is written over its output and then
 * scaled, while tails and room are added, so an output needs its voice or silence before they
 * come. The block length is the context's own, not an argument, and a voice whose holder has less
 * room is refused. EffectBlock holds the lock while it calls these functions, which take it again,
 * so it has to be recursive.
 */
#include <algorithm>

#include "QEVAudio/signal/Dsp.h"
#include "plugin/EffectBlock.h"
#include "plugin/XAQGlobalState.h"
#include "plugin/XaqUtil.h"

using Voice = XAQSpatializerInstance;

namespace {

void clear(float* samples, int count) {
    // Null is passed over, so the failure paths needn't look at their pointers first.
    if (samples) std::fill_n(samples, count, 0.0f);
}

/// Moves the gain evenly over a block. It would reach its target in the next frame.
void ramp(float* samples, int channels, float gain, float target) {
    // Effects pass 1 and 1, so their blocks leave here untouched.
    if (gain == 1.0f && target == 1.0f) return;
    const int frames = s_xaq_globals.bufferLength;
    const float step = (target - gain) / float(frames);
    // From 0 to 1 over 4 frames the factors are 0, 0.25, 0.5 and 0.75. The channels of a frame
    // share one factor.
    for (int i = 0; i < frames; ++i, gain += step)
        for (int channel = 0; channel < channels; ++channel) *samples++ *= gain;
}

/// For how many a voice's holder has room. Blocks may have grown since it took the voice.
int framesOf(const Voice* voice) {
    // With blocks of 1024 and a voice taken at 512 this gives 512, which keeps clearing inside the
    // holder's buffer. No voice counts as a whole block.
    const int frames = s_xaq_globals.bufferLength;
    return voice ? std::min(voice->frames, frames) : frames;
}

/// Renders a block with one of the context's functions. `status` stays 0 when nothing was rendered;
/// a result may tell of a failure although there is sound.
template <typename Function, typename... Arguments>
qevAudioResult renderVoice(Voice* voice, Function function, uint32_t& status,
                           Arguments... arguments) {
    // Has to come before the call, which renders a whole block whatever the holder's room. A null
    // voice passes this test and is left to callHeldSound.
    if (framesOf(voice) < s_xaq_globals.bufferLength) return qevAudioError_InvalidParam;
    const auto result = callHeldSound(voice, function, &status, arguments...);
    if (!status) return result;
    // A draining voice must keep its state, or it could be drained a second time.
    if (voice->state != Voice::Draining) voice->state = Voice::Processed;
    // A block without a status leaves the previous position where it was.
    std::copy_n(voice->position, 3, voice->previousPosition);
    return result;
}

/// Adds a block of a voice's tail. False when it has ended.
bool addTail(Voice& voice, float* left, float* right) {
    XAQGlobalState& layer = s_xaq_globals;
    float *tailLeft = layer.tailLeft.data(), *tailRight = layer.tailRight.data();
    uint32_t status = 0;
    // Without input, only what still rings comes out. It goes to shared scratch buffers first,
    // because it must be scaled by tailGain and added to the output, not written over it.
    renderVoice(&voice, qevAudio_SpatializeMonoSourceLR, status, tailLeft, tailRight, nullptr);
    if (!(status & qevAudioStatus_Rendered)) return false;
    if (left) QevHQ::Dsp::mixMono(tailLeft, left, layer.bufferLength, voice.tailGain);
    if (right) QevHQ::Dsp::mixMono(tailRight, right, layer.bufferLength, voice.tailGain);
    return true;
}

/// Mixes in the shared reverb with one of the context's functions.
template <typename Function, typename... Outputs>
qevAudioResult mixInRoom(bool* produced, Function function, Outputs... outputs) {
    const std::lock_guard lock(s_xaq_globals.lock);
    uint32_t status = 0;
    const qevAudioResult result = s_xaq_globals.isInitialised()
                                      ? function(s_xaq_globals.context, &status, outputs...)
                                      : qevAudioError_NotInitialized;
    // One success sets this and later failures don't clear it. DYX_DestroyFreeFieldStream does.
    s_xaq_globals.roomIsPlayed |= !result;
    // Success alone doesn't count as sound: the Rendered bit must be there too.
    if (produced) *produced = !result && (status & qevAudioStatus_Rendered);
    return result;
}

} // namespace

// Voices

qevAudioResult XAQ_Spatialize(Voice* voice, unsigned* status, const float* input, float* left,
                              float* right, float targetGain, float startGain) {
    const std::lock_guard lock(s_xaq_globals.lock);
    uint32_t bits = 0;
    const auto result =
        renderVoice(voice, qevAudio_SpatializeMonoSourceLR, bits, left, right, input);
    // Both ears fall silent, and the caller's status keeps its old value, unlike in the
    // interleaved function.
    if (!bits) {
        clear(left, framesOf(voice));
        clear(right, framesOf(voice));
        return result;
    }
    if (status) *status = bits;
    ramp(left, 1, startGain, targetGain);
    ramp(right, 1, startGain, targetGain);
    return result;
}

qevAudioResult XAQ_SpatializeInterleaved(Voice* voice, unsigned* status, const float* input,
                                         float* stereo, float targetGain, float startGain) {
    const std::lock_guard lock(s_xaq_globals.lock);
    uint32_t bits = 0;
    const auto result =
        renderVoice(voice, qevAudio_SpatializeMonoSourceInterleaved, bits, stereo, input);
    // Written on both paths: a block without bits is reported as silent.
    if (status) *status = bits ? bits : uint32_t(qevAudioStatus_Silent);
    if (!bits) {
        // Two samples a frame, so 256 frames clear 512.
        clear(stereo, 2 * framesOf(voice));
        return result;
    }
    ramp(stereo, 2, startGain, targetGain);
    return result;
}

// The samples must span a whole block of the context, from which ramp takes its length.
void XAQ_RampGainMono(float* samples, float startGain, float endGain) {
    const std::lock_guard lock(s_xaq_globals.lock);
    ramp(samples, 1, startGain, endGain);
}

// Tails

qevAudioResult XAQ_AddSpatializerInstanceToDrainTail(Voice* voice) {
    XAQGlobalState& layer = s_xaq_globals;
    const std::lock_guard lock(layer.lock);
    // Without a context, a sound or early reflections there is no tail to wait for, so the voice
    // is freed at once.
    if (!layer.isInitialised() || !layer.voices.hasSound(voice) || voice->state == Voice::Free ||
        !XAQ_GetGlobalEarlyReflectionEnabled())
        return XAQ_FreeSpatializerInstance(voice);
    if (voice->state != Voice::Draining) layer.voices.drain(*voice);
    // Tells the caller that the voice isn't free yet. XAQ_DrainTail frees it when its tail ends.
    return qevAudioError_Unknown;
}

qevAudioResult XAQ_DrainTail(float* left, float* right) {
    const std::lock_guard lock(s_xaq_globals.lock);
    // A reference, so that the size below follows each release.
    const auto& draining = s_xaq_globals.voices.draining();
    for (size_t i = 0; i < draining.size();) {
        if (addTail(*draining[i], left, right)) {
            ++i;
        } else {
            XAQ_FreeSpatializerInstance(draining[i]); // the next one takes its place
        }
    }
    // Success means that tails are left for the next block.
    return draining.empty() ? qevAudioError_Unknown : qevAudioSuccess;
}

// The room

qevAudioResult XAQ_MixInSharedReverb(float* left, float* right, bool* produced) {
    return mixInRoom(produced, qevAudio_MixInSharedReverbLR, left, right);
}

qevAudioResult XAQ_MixInSharedReverbInterleaved(float* stereo, bool* produced) {
    return mixInRoom(produced, qevAudio_MixInSharedReverbInterleaved, stereo);
}

qevAudioResult XAQ_SetSharedReverbWetLeveldB(float decibels) {
    const std::lock_guard lock(s_xaq_globals.lock);
    if (!s_xaq_globals.isInitialised()) return qevAudioError_NotInitialized;
    // The caller speaks in decibels, the context takes a linear factor.
    return callContext(qevAudio_SetSharedReverbWetLevel, XaqUtil::dbToLinear(decibels));
}

qevAudioResult XAQ_EnablePerSourceReverb(int) { return qevAudioSuccess; }
qevAudioResult XAQ_SetSharedReverbAttenuationRange(float, float) { return qevAudioSuccess; }

// Effects

EffectBlock::EffectBlock(int frames) : lock_(s_xaq_globals.lock), frames_(frames) {}

qevAudioResult EffectBlock::spatialize(Voice* voice, const float* input, float* left,
                                       float* right) const {
    // The host's buffers have frames_ frames, so that is the length to clear, not the context's.
    if (frames_ != s_xaq_globals.bufferLength) {
        clear(left, frames_);
        clear(right, frames_);
        return qevAudioError_InvalidParam;
    }
    // Must precede rendering: renderVoice would refuse a voice that still had a shorter length.
    voice->frames = frames_;
    return XAQ_Spatialize(voice, nullptr, input, left, right, 1.0f, 1.0f);
}

qevAudioResult EffectBlock::decode(XAQAmbisonicInstance* slot, const float* input,
                                   float* stereo) const {
    // Comes first, so that a refusal below leaves silence.
    clear(stereo, 2 * frames_);
    if (frames_ != s_xaq_globals.bufferLength) return qevAudioError_InvalidParam;
    slot->frames = frames_;
    return XAQ_SpatializeAmbisonicInterleaved(slot, input, stereo);
}

qevAudioResult EffectBlock::addRoom(float* left, float* right) const {
    // On a mismatch the buffers keep the sound that they already hold.
    if (frames_ != s_xaq_globals.bufferLength) return qevAudioError_InvalidParam;
    // Its result only tells whether tails are left, so it is dropped.
    XAQ_DrainTail(left, right);
    return XAQ_MixInSharedReverb(left, right, nullptr);
}
