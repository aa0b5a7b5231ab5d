/*
 * Mixes what the sounds of a frame share, reverberation and an ambisonic field, into the
 * application's stereo block. The four exported mix-in functions go through `mixIn`, which takes
 * the context's mutex and runs one short-lived `SharedReverb` for the block. That either reads the
 * field traced through geometry or makes late reverberation and drains the box's reflections, then
 * adds the application's field and renders the sum to both ears. Tails in `Playback` carry over
 * from block to block and decide when the output is silent. Each mixed block ends the frame, so
 * the sounds of a frame have to be rendered before it.
 */
#include "QEVAudio/signal/Dsp.h"
#include "api/sounds/SoundCall.h"

#include <algorithm>
#include <cmath>
#include <utility>

// The shared reverb of the sounds of a frame: late reverberation and an ambisonic field, in which
// early reflections, traced sound and the application's own field arrive.

namespace {

/// A block of the application's, to which the shared reverb is added.
struct Output {
    float* left;
    float* right; ///< Null when both ears take turns in `left`.

    // Adds to what the block already holds and never overwrites it. An interleaved block has room
    // for 2 * `frames` samples.
    void add(const float* forLeft, const float* forRight, int frames) const {
        if (right) {
            QevHQ::Dsp::accumulateSignals(forLeft, left, frames);
            QevHQ::Dsp::accumulateSignals(forRight, right, frames);
        } else {
            QevHQ::Dsp::mixInterleave2xf32(forLeft, forRight, left, frames);
        }
    }
};

class SharedReverb {
public:
    SharedReverb(qevAudioContext_& context, const float* ambisonic)
        : context_(context), playback_(*context.playback), ambisonic_(ambisonic) {}

    /// Returns the bits of the status.
    uint32_t mixInto(Output output);

private:
    bool enabled(int feature) const { return context_.enabled[feature]; }
    // Whether this block has anything to work on besides the ringing of the ear filters, which
    // `fieldTail` counts separately. Tracing counts as input even when no sound was sent.
    bool hasInput() const {
        return playback_.frame.heardByRoom || ambisonic_ || playback_.reflections.pending() > 0 ||
               playback_.reverbTail > 0 || tracing_;
    }

    void readTracedField();
    void addLateReverberation(Output output);
    void playField(Output output);
    bool countDownTail();

    // Members are initialised in the order of their declaration. Those below read `context_`, and
    // `network_` reads `late_`, so they can't be moved above them.
    qevAudioContext_& context_;
    Playback& playback_;
    const float* const ambisonic_;
    const int frames_ = context_.shared.blockLength;
    const bool tracing_ = context_.isTracing();
    const bool late_ = enabled(qevAudioEnable_LateReverberation);
    const bool network_ = late_ && enabled(qevAudioEnable_GenericReverberation);
};

uint32_t SharedReverb::mixInto(Output output) {
    // Asked before anything else, because the steps below change the tail and the pending
    // reflections it depends on.
    const bool active = hasInput();
    if (!active && playback_.fieldTail <= 0) {
        const ProfiledScope idle(context_.profiler); // the load is reported in silence, too
        context_.startNextFrame();
        return qevAudioStatus_Silent;
    }
    const CountedCall counted(context_, qevAudioPerformanceCounter_SharedReverb);
    // A block that only lets the ear filters ring out counts as silent, although it still adds
    // their last samples to the output.
    uint32_t status = active ? qevAudioStatus_Rendered : qevAudioStatus_Silent;

    // The sources below share this one field, so it must not carry over the last block.
    std::fill_n(playback_.field.channel(0), 4 * frames_, 0.0f);
    bool fieldArrives = true;
    if (tracing_) {
        // The box's pending reflections and reverberation aren't heard when the box is back.
        playback_.reverbTail = 0;
        playback_.reflections.drop(frames_);
        readTracedField();
    } else {
        if (late_) addLateReverberation(output);
        // Must be asked before `drain` takes this block's reflections out. Without `network_`,
        // late reverberation goes straight to the ears and leaves the field empty.
        fieldArrives = ambisonic_ || playback_.reflections.pending() > 0 || (network_ && active);
        playback_.reflections.drain(playback_.field.channel(0), frames_);
        if (!countDownTail()) status |= qevAudioStatus_Silent;
    }
    if (ambisonic_)
        QevHQ::Dsp::accumulateSignals(ambisonic_, playback_.field.channel(0), 4 * frames_);
    // The ear filters ring on after the field ends. If their tail were 200 samples and blocks had
    // 128, it would go from 200 to 72 and then to -56: two more blocks are played, and the third
    // is skipped.
    if (fieldArrives || playback_.fieldTail > 0) playField(output);
    playback_.fieldTail =
        fieldArrives ? QevHQ::kShHrtfLengthDefault : playback_.fieldTail - frames_;
    // Comes last, since the steps above still read the frame's reverb send and whether the room
    // heard anything.
    context_.startNextFrame();
    return status;
}

/// The propagation engine counts its axes differently, and scales its harmonics to equal power.
void SharedReverb::readTracedField() {
    constexpr const char* reporter = "MixInSharedReverbAndAmbiInternal";
    if (context_.traced.updateForRoom()) logFailedUpdate(reporter);

    const auto channel = [&](int c) { return playback_.field.channel(c); };
    // The engine writes directly into the field in the field's own order: its channels 1, 2 and 3
    // land in 2, 3 and 1, with no copy in between.
    float* const channels[] = {channel(0), channel(2), channel(3), channel(1)};
    qevAudioBuffer buffer{4, uint64_t(frames_), nullptr, const_cast<float**>(channels)};
    if (qevAudio_ListenerRead(context_.traced.listener, &buffer))
        qevAudioInternal_Log(reporter, "An error occured while processing propagation reverb");

    const float level = context_.shared.sharedReverbWetLevel;
    // Ramps from the level of the last traced block, so that a change doesn't click. From 0.5 to 1
    // over 256 frames, `step` is about 0.00195. With no earlier level there is nothing to ramp
    // from, and the block starts at the new one.
    const float before = std::exchange(context_.traced.wetLevel, level).value_or(level);
    const float step = (level - before) / float(frames_);
    constexpr float firstOrder = 0.57735026f; // 1 / sqrt(3)
    // Indexed by the field's channels, that is, after the reordering above.
    const float gains[] = {1.0f, firstOrder, -firstOrder, -firstOrder};
    for (int c = 0; c < 4; ++c)
        QevHQ::Dsp::rampMono(channel(c), channel(c), frames_, before * gains[c], step * gains[c]);
}

void SharedReverb::addLateReverberation(Output output) {
    QevHQ::HRTFContext& shared = context_.shared;
    const float* const sent = playback_.frame.reverbSend.data();
    // A tail of zero means that the reverbs hold nothing worth hearing. They are reset only when
    // new sound arrives, which also covers a tail that tracing or `qevAudio_Enable` has set to
    // zero.
    if (playback_.reverbTail <= 0) {
        if (!playback_.frame.heardByRoom) return;
        // Blocks were skipped since it was last heard. What rang then is over.
        playback_.reverb.reset();
        playback_.network.reset();
    }

    // The network writes into the field and is heard through the ear filters later. The other
    // reverb makes two ear signals itself and skips the field.
    if (network_) {
        const auto room = shared.activeRoom().calculateReverbParameters(shared.listener.position());
        playback_.network.process(sent, room, shared.sharedReverbWetLevel, playback_.field);
    } else if (output.right) {
        playback_.reverb.process(sent, output.left, output.right, frames_);
    } else {
        // An interleaved block can't be given to the reverb, so it plays into scratch buffers
        // first. These still hold an earlier block and have to be cleared.
        float *left = playback_.left.data(), *right = playback_.right.data();
        std::fill_n(left, frames_, 0.0f);
        std::fill_n(right, frames_, 0.0f);
        playback_.reverb.process(sent, left, right, frames_);
        output.add(left, right, frames_);
    }
}

void SharedReverb::playField(Output output) {
    float *left = playback_.left.data(), *right = playback_.right.data();
    playback_.fieldToEars.processNoninterleaved(playback_.field.channel(0), 4, left, right,
                                                frames_);
    output.add(left, right, frames_);
}

/// False when the room has fallen silent.
bool SharedReverb::countDownTail() {
    int& tail = playback_.reverbTail;
    const int length = network_ ? playback_.network.tailSamples() : playback_.reverb.tailSamples();
    if (playback_.frame.heardByRoom) {
        // While sound arrives, the tail stays at its full length and the age at zero. Both start
        // to run with the first block that the room doesn't hear.
        playback_.reverbAge = 0;
        if (late_) tail = length;
        return true;
    }
    if (tail > 0) {
        // Say the tail is 1000 samples and blocks have 256. The first quiet block leaves 744. If
        // the room's own tail then grows to 2000, the next leaves max(488, 2000 - 512) = 1488.
        playback_.reverbAge += frames_;
        // What was sent into a small room rings on in a larger one that takes its place.
        tail = std::max({tail - frames_, length - playback_.reverbAge, 0});
    }
    return tail > 0 || playback_.reflections.pending() > 0;
}

// `valid` says whether the output pointers are there. `function` is passed on because the default
// in `ContextCall` would log the name of this helper instead of the exported function.
qevAudioResult mixIn(qevAudioContext_* context, const float* ambisonic, uint32_t* status,
                     bool valid, Output output, const char* function) {
    const ContextCall call(context, valid, function);
    if (call.refusal()) return call.refusal();
    context->playback->pauses.endTurn(); // hosts may mix in a dry context, too
    if (!context->hasSharedReverb()) return qevAudioError_ReverbDisabled;

    // The mutex is held through the whole block, so settings can't change halfway. `status` may be
    // null and is written only on success.
    const uint32_t bits = SharedReverb(*context, ambisonic).mixInto(output);
    if (status) *status = bits;
    return qevAudioSuccess;
}

} // namespace

qevAudioResult qevAudio_MixInSharedReverbLR(qevAudioContext_* context, uint32_t* status,
                                            float* left, float* right) {
    return mixIn(context, nullptr, status, left && right, {left, right}, __func__);
}

qevAudioResult qevAudio_MixInSharedReverbInterleaved(qevAudioContext_* context, uint32_t* status,
                                                     float* stereo) {
    return mixIn(context, nullptr, status, stereo, {stereo, nullptr}, __func__);
}

// A null field isn't refused: the call then plays the same as `qevAudio_MixInSharedReverbLR`.
// Otherwise it must hold four times the block length in floats.
qevAudioResult qevAudio_MixInSharedReverbAndAmbiLR(qevAudioContext_* context,
                                                   const float* ambisonic, uint32_t* status,
                                                   float* left, float* right) {
    return mixIn(context, ambisonic, status, left && right, {left, right}, __func__);
}

qevAudioResult qevAudio_MixInSharedReverbAndInterleavedAmbi(qevAudioContext_* context,
                                                            const float* ambisonic,
                                                            uint32_t* status, float* stereo) {
    return mixIn(context, ambisonic, status, stereo, {stereo, nullptr}, __func__);
}

qevAudioResult qevAudio_SetSharedReverbWetLevel(qevAudioContext_* context, float level) {
    const ContextCall call(context, std::isfinite(level));
    // Only stored here. The next mix-in hands it to the network or ramps a traced field towards
    // it.
    if (!call.refusal()) context->shared.sharedReverbWetLevel = level;
    return call.refusal();
}

qevAudioResult qevAudio_GetSharedReverbWetLevel(qevAudioContext_* context, float* level) {
    const ContextCall call(context, level);
    if (!call.refusal()) *level = context->shared.sharedReverbWetLevel;
    return call.refusal();
}
