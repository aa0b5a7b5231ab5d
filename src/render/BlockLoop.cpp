#include <algorithm>

#include "render/OutputMixing.h"
#include "render/Renderer.h"

// A block of traced sound, from the sources to the caller's buffer:
//
//   sources → pair → pre-delay ─┬→ bands → paths and network → bus → HRTF or loudspeakers ─┬→ gain
//                               └→ convolution with the pair's impulse response ───────────┘
//
// The bus is the ambisonic mix of all pairs that are heard parametrically. `renderAudio` has the
// stages in their order.

namespace qeva {

namespace {

/// Those of one source, or without one the listener's own.
void choosePairs(ListenerRenderState& listener, const SourceRenderState* source) {
    listener.readPairs.clear();
    for (const Shared<RenderPair>& pair : listener.renderPairs) {
        if (pair->isFinished() || (source ? pair->ownSource != source : pair->perSource)) continue;
        pair->wasRead = true;
        if (pair->start == RenderPair::Start::unheard) pair->start = RenderPair::Start::heard;
        listener.readPairs.addNew(pair.get());
    }
}

/// Fills each pair's signal with its sources' sound, delayed by the travel time.
void feedPairs(ListenerRenderState& listener, size_t frames) {
    for (RenderPair* pair : listener.readPairs) {
        if (listener.isStale(*pair)) pair->ringOut(frames);
        pair->mixInputs(listener.stamp, frames);
        pair->preDelay.process(pair->signal, pair->signal, frames);
    }
}

/// Sounds that come and go in a hall leave dozens of pairs ringing out, each as dear as one that
/// plays. Most of them are masked by the younger ones long before their end.
void endMaskedTails(ListenerRenderState& listener) {
    float total = 0.0f;
    for (const RenderPair* pair : listener.readPairs) total += pair->tailMeter.energy();
    for (RenderPair* pair : listener.readPairs) {
        const TailMeter& meter = pair->tailMeter;
        if (meter.hasSettled() && meter.energy() <= tuning::maskedTailShare * total)
            pair->endTail();
    }
}

/// Seconds without a read after which a source's own output has paused.
constexpr float leastPause = 0.25f;

/// Such an output goes on at the listener's present level. By a ramp from the last one, it could be
/// far too loud at first.
void resumeOwnOutput(ListenerRenderState& listener, size_t frames) {
    for (RenderPair* pair : listener.readPairs) {
        if (pair->pauseTime > leastPause) pair->listenerGain.jumpTo(listener.gain.target());
        pair->pauseTime = -float(frames) / listener.sampleRate;
    }
}

/// In a source's own output, which is a stream by itself: one ramp for all streams would click.
void applyListenerGain(ListenerRenderState& listener, size_t frames) {
    for (RenderPair* pair : listener.readPairs) {
        GainRamp& gain = pair->listenerGain;
        gain.steerTo(listener.gain.target(), tuning::pairGainRiseTime, tuning::pairGainFallTime,
                     listener.sampleRate);
        for (size_t c = 0; c < pair->signal.channels(); ++c)
            gain.apply(pair->signal.channel(c), frames);
        gain.advance(frames);
    }
}

void mixConvolvedPairs(ListenerRenderState& listener) {
    for (const RenderPair* pair : listener.readPairs)
        if (pair->isConvolved()) mixChannels(pair->signal, pair->convolutionGain, listener.output);
}

void advanceGains(ListenerRenderState& listener, size_t frames) {
    for (RenderPair* pair : listener.readPairs) {
        pair->convolutionGain.advance(frames);
        pair->parametricGain.advance(frames);
    }
}

} // namespace

void Renderer::readListenerAudio(ListenerRenderState& listener, WeakAudioBuffer& output) {
    renderAudio(listener, nullptr, output);
}

void Renderer::readSourceAudio(const SourceRenderState& source, ListenerRenderState& listener,
                               WeakAudioBuffer& output) {
    output.silence();
    renderAudio(listener, &source, output);
}

/// Adds the pairs of one source, or without one the listener's own, to the output. The bus is part
/// of the listener's stream: a source's read leaves it alone.
void Renderer::renderAudio(ListenerRenderState& listener, const SourceRenderState* source,
                           WeakAudioBuffer& output) {
    if (listener.sampleRate == 0.0f || output.frames == 0) return;
    const bool withBus = !source;
    choosePairs(listener, source);
    if (source) resumeOwnOutput(listener, output.frames);

    for (size_t offset = 0; offset < output.frames; offset += tuning::maxBlockFrames) {
        const size_t frames = std::min(output.frames - offset, tuning::maxBlockFrames);

        feedPairs(listener, frames);
        if (withBus) renderParametric(listener, frames);
        renderConvolution(listener, withBus, frames);

        if (source) applyListenerGain(listener, frames);
        listener.output.silence(std::min(output.channels, listener.layout.channelCount()), frames);
        mixConvolvedPairs(listener);
        if (withBus) mixBus(listener);
        deliver(listener.output, source ? GainRamp(1.0f) : listener.gain, output, offset);
        advanceGains(listener, frames);
        if (!source) listener.gain.advance(frames);
    }
}

/// Fills the bus with the pairs' paths and reverberation.
void Renderer::renderParametric(ListenerRenderState& listener, size_t frames) {
    listener.shBus.silence(format_.busHarmonics(), frames);
    const auto isTail = [&](const RenderPair* pair) {
        return listener.isStale(*pair) && !pair->hasRungOut && !pair->isConvolved();
    };
    const bool hasManyTails =
        size_t(std::ranges::count_if(listener.readPairs, isTail)) > tuning::maxUnmeteredTails;

    for (RenderPair* pair : listener.readPairs) {
        const bool isMetered = hasManyTails && isTail(pair) && !pair->parametricGain.isSilent();
        if (pair->parametricGain.isRamping() || isMetered) {
            fadingField_.silence(format_.busHarmonics(), frames);
            pair->renderParametric(fadingField_, pathScratch_);
            mixChannels(fadingField_, pair->parametricGain, listener.shBus);
        } else if (!pair->parametricGain.isSilent()) { // at rest it is 0 or 1
            pair->renderParametric(listener.shBus, pathScratch_);
        }
        if (isMetered)
            pair->tailMeter.measure(fadingField_.channel(0), frames, pair->sampleRate);
        else
            pair->tailMeter = {};
    }
    if (hasManyTails) endMaskedTails(listener);
}

/// Convolves the bus with the HRTF and the pairs with their impulse responses, each in place. A bus
/// without an HRTF waits for those pairs.
void Renderer::renderConvolution(ListenerRenderState& listener, bool withBus, size_t frames) {
    if (withBus && listener.busDelay)
        listener.busDelay->process(listener.shBus, listener.shBus, frames);

    auto& batch = listener.instanceBuffers;
    batch.clear();
    if (withBus && listener.convolutionInstance != Convolution::none)
        batch.addNew(Convolution::InstanceBuffer{listener.convolutionInstance, &listener.shBus,
                                                 &listener.shBus});

    for (RenderPair* pair : listener.readPairs) {
        if (!pair->isConvolved()) continue;
        const Convolution::InstanceBuffer element{pair->convolutionInstance, &pair->signal,
                                                  &pair->signal};
        if (pair->convolutionContext != Convolution::none)
            convolution_.convolve(pair->convolutionContext, &element, 1, frames);
        else
            batch.addNew(element);
    }
    convolution_.convolve(listener.convolutionContext, batch.data(), batch.size(), frames);
}

} // namespace qeva
