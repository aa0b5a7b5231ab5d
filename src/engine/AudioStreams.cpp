/*
 * Moves blocks of samples between the application's buffers and the renderer. Each buffer names
 * its source or listener as owner; the owner's `renderState` index then leads to the state that
 * the renderer keeps for it. Sources are written, and listeners read, in batches, while a source
 * with its own output does both in one call. Where an output has a valid owner but no render
 * state, it is filled with silence.
 */
#include <span>

#include "engine/GeometricAudioContext.h"
#include "platform/DenormalGuard.h"
#include "platform/Time.h"

// The audio thread's calls. Each holds the render lock from start to end.

namespace qeva {

namespace {

/// The source or listener of a buffer; null if it is another context's or there are no samples.
template <typename Transducer>
const Transducer* ownerOf(const WeakAudioBuffer& buffer, const AudioContext* context) {
    const auto* owner = static_cast<const AudioTransducer*>(buffer.owner);
    // The owner's context is compared before the cast below, which itself checks nothing: the
    // caller must ask for the type that the buffer really belongs to.
    if (!owner || owner->context != context || !buffer.hasSamples()) return nullptr;
    return static_cast<const Transducer*>(owner);
}

} // namespace

bool GeometricAudioContext::readWriteSourceAudio(const WeakAudioBuffer& input,
                                                 WeakAudioBuffer& output) {
    const auto* source = ownerOf<GeometricAudioSource>(input, this);
    const auto* listener = ownerOf<GeometricAudioListener>(output, this);
    if (!source || !listener || !(source->flags & qevAudioSourceFlag_OwnOutput)) return false;

    const DenormalGuard guard;
    std::lock_guard lock(renderLock_);
    SourceRenderState* sourceState = renderer_.findSource(source->renderState);
    ListenerRenderState* listenerState = renderer_.findListener(listener->renderState);
    // A source or listener may have no render state, and a sample rate of 0 means that nothing can
    // be rendered. The output is still filled then and the call counts as done, so that no old
    // samples are played.
    if (sourceState && listenerState && settings_.sampleRate > 0.0f) {
        sourceState->write(input); // first: the output may be the same memory
        renderer_.readSourceAudio(*sourceState, *listenerState, output);
    } else {
        output.silence();
    }
    return true;
}

bool GeometricAudioContext::writeSourceAudio(const WeakAudioBuffer* buffers, size_t count) {
    if (!buffers || count == 0) return false;

    const DenormalGuard guard;
    std::lock_guard lock(renderLock_);
    for (const WeakAudioBuffer& buffer : std::span(buffers, count)) {
        const auto* source = ownerOf<GeometricAudioSource>(buffer, this);
        // One unusable buffer doesn't spoil the batch: the others are still written, and the
        // result is true all the same.
        if (!source) continue;
        SourceRenderState* state = renderer_.findSource(source->renderState);
        if (state && state->write(buffer)) ++source->soundCount;
    }
    return true;
}

bool GeometricAudioContext::readListenerAudio(WeakAudioBuffer* buffers, size_t count) {
    if (!buffers || count == 0) return false;

    Time start = Time::getCurrent(); // the wait for the lock is part of the load
    const DenormalGuard guard;
    std::lock_guard lock(renderLock_);
    const float sampleRate = settings_.sampleRate;
    for (WeakAudioBuffer& buffer : std::span(buffers, count)) {
        const auto* listener = ownerOf<GeometricAudioListener>(buffer, this);
        if (!listener) continue;
        ListenerRenderState* state = renderer_.findListener(listener->renderState);
        if (!state) {
            buffer.silence();
        } else if (sampleRate > 0.0f && buffer.frames > 0) {
            renderer_.readListenerAudio(*state, buffer);
            const Time end = Time::getCurrent();
            // The share of the block's playing time that rendering took: 2 ms for 480 frames at
            // 48000 Hz, which last 10 ms, give 0.2. Above 1 the audio can't keep up. The check for
            // frames above keeps this from dividing by 0.
            state->renderLoad = float((end - start).seconds()) * sampleRate / float(buffer.frames);
            // The next listener is timed from here, so that the wait for the lock is charged just
            // once.
            start = end;
        }
    }
    return true;
}

void GeometricAudioContext::forgetSound() { renderer_.forgetSound(); }

} // namespace qeva
