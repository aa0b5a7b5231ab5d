#include "render/RenderPair.h"

#include <algorithm>
#include <cmath>

#include "dsp/BandValues.h"
#include "render/PairReverberation.h"

namespace qeva {

namespace {

/// Whether samples are so large, or not even finite, that the filters and the network could
/// overflow. Their feedback would keep that for ever.
bool couldOverflow(const float* samples, size_t count) {
    int bad = 0; // no early exit, so that four are tested at once
    for (size_t n = 0; n < count; ++n) bad |= !(std::abs(samples[n]) <= 1e30f);
    return bad;
}

/// Below −240 dB: some mixers never fall to 0. The listener's level may still add 100 dB and more.
bool isSilent(const float* samples, size_t count) {
    int sounding = 0;
    for (size_t n = 0; n < count; ++n) sounding |= std::abs(samples[n]) > 1e-12f;
    return !sounding;
}

} // namespace

RenderPair::RenderPair(const RenderFormat& format, float sampleRate, size_t outputChannelCount)
    : sampleRate(sampleRate),
      ring(format.bands, sampleRate, tuning::maxPathDelay, tuning::maxBlockFrames),
      pathRenderer({.bandCount = format.bands.size(),
                    .directHarmonics = format.directHarmonics(),
                    .reflectionHarmonics = format.reverbHarmonics(),
                    .limits = {sampleRate, tuning::maxPathDelay, tuning::maxDelayRate},
                    .rampTime = tuning::pathGainRampTime}) {
    sources.resize(8);
    signal.resize(std::max<size_t>(outputChannelCount, 1), tuning::maxBlockFrames);
    preDelay.initialize({.channelCount = 1,
                         .blockFrames = tuning::maxBlockFrames,
                         .limits = {sampleRate, tuning::maxPreDelay, tuning::maxDelayRate}});
    PairReverberation::untraced(format).tune(*this, 1.0f);
}

RenderPairSource* RenderPair::findSource(const SourceRenderState& source) {
    RenderPairSource* entry = std::ranges::find(sources, &source, &RenderPairSource::source);
    return entry != sources.end() ? entry : nullptr;
}

RenderPairSource* RenderPair::addSource(SourceRenderState& source, float gain, bool fadesIn) {
    // After a jump, all wait for the new response at a share of their gains.
    float share = 1.0f;
    for (const RenderPairSource& other : sources)
        if (other.gainLimit < other.wantedGain)
            share = std::min(share, other.gainLimit / other.wantedGain);
    const float startGain = fadesIn ? 0.0f : gain * share;
    const RenderPairSource entry{.source = &source,
                                 .cursor = source.newCursor(),
                                 .gain = GainRamp(startGain),
                                 .gainLimit = share < 1.0f ? gain * share : FLT_MAX,
                                 .startsAtOnce = startGain != 0.0f};
    ++source.pairCount;
    if (perSource) ownSource = &source;
    return sources.addNew(entry);
}

void RenderPair::steerSource(RenderPairSource& entry, float gain, uint32_t listenerStamp) {
    entry.stamp = listenerStamp;
    entry.wantedGain = gain;
    entry.gain.steerTo(std::min(gain, entry.gainLimit), tuning::sourceGainRiseTime,
                       tuning::sourceGainFallTime, sampleRate);
}

void RenderPair::steerAfterJump(RenderPairSource& entry, float gain, bool isNearer,
                                uint32_t listenerStamp) {
    isPlaceTraced = false;
    // One that was out of range has nothing to keep.
    if (!isNearer && isConvolved() && entry.gain.target() > 0.0f)
        entry.gainLimit = entry.gain.target();
    steerSource(entry, gain, listenerStamp);
    // A shot keeps its attack when its source has just come into range.
    if (isNearer) entry.gain.rampTo(entry.gain.target(), tuning::sourceGainCutTime, sampleRate);
}

void RenderPair::dropSource(const SourceRenderState& source) {
    for (uint32_t i = sources.size(); i-- > 0;)
        if (sources[i].source == &source) removeEntry(i);
    if (ownSource == &source) ownSource = nullptr;
}

void RenderPair::dropAllSources() {
    while (!sources.isEmpty()) removeEntry(0);
}

void RenderPair::removeEntry(uint32_t index) {
    --sources[index].source->pairCount;
    sources.removeAt(index);
}

void RenderPair::setPreDelay(float delay, float rate, const Approach& approach) {
    const auto [least, typical, timeStep, isRespawn] = approach;
    delay = delay > 0.0f ? std::min(delay, tuning::maxPreDelay) : 0.0f;

    // Sources that are slow, or say nothing of their speed, glide to the target however they move.
    const bool isFast = std::abs(rate) > tuning::maxDelayRate;
    const bool hasJumped = timeStep > 0.0f && !speed_.observe(isFast ? -typical : 0.0f, timeStep);

    // Updates of 0 s may be a pause, in which the velocity is 0 at once.
    const float limited = speed_.limit(rate);
    if (timeStep > 0.0f || std::abs(limited) < std::abs(rate)) rate = limited;
    // A rate of 1 would stop the sound. Beyond the longest delay there is nothing to follow.
    const bool canFollow = delay < tuning::maxPreDelay && rate < 1.0f;
    preDelay.setTarget(delay, canFollow ? rate : 0.0f, -typical);

    // Without a velocity, only a long way tells a jump from a drive. A source that is slower than
    // sound may have been followed all the way.
    const float late = preDelay.currentDelay() - delay;
    const float minJump = hasJumped ? 0.01f : tuning::minPreDelayJump;
    const bool outranSound = least > timeStep && late > 0.0f;
    const bool falls = least > minJump && (outranSound || late > minJump);
    // Where updates are rare, a jump may pass for a ride, but the delay falls all the same.
    if (falls || (isRespawn && least > 0.0f)) cutGains();
    if (falls) preDelay.jumpToTarget();
}

/// When the sources get quieter together, so does their sound that is still on its way. It has the
/// gain of the last place, and would burst out by the path of a nearer one. So would those that
/// have just left for another pair, and fade out here.
void RenderPair::cutGains() {
    float before = 0.0f, after = 0.0f;
    for (const RenderPairSource& entry : sources) {
        if (entry.stamp != stamp) continue;
        before += entry.gain.current();
        after += entry.gain.target();
    }
    if (after >= before) return;
    const float share = after / before;
    preDelay.fadeSoundOnItsWay(share, tuning::sourceGainCutTime);
    for (RenderPairSource& entry : sources) { // their ramps go on where that sound ends
        const float gain =
            entry.stamp == stamp ? entry.gain.target() : entry.gain.current() * share;
        entry.gain.rampTo(gain, tuning::sourceGainCutTime, sampleRate);
        entry.gain.advance(size_t(preDelay.currentDelay() * sampleRate));
    }
}

void RenderPair::fadeToMode(Mode newMode, float seconds) {
    targetMode = newMode;
    parametricGain.rampTo(newMode == Mode::binned, seconds, sampleRate);
    convolutionGain.rampTo(newMode == Mode::partitioned, seconds, sampleRate);
}

bool RenderPair::changeMode(Mode newMode) {
    if (targetMode == newMode) return false;
    const bool wasIdle = (newMode == Mode::binned ? parametricGain : convolutionGain).isSilent();
    fadeToMode(newMode, tuning::modeFadeTime);
    return wasIdle;
}

void RenderPair::takeUpResponse() {
    if (!isPlaceTraced) return;
    for (RenderPairSource& entry : sources) {
        if (entry.gainLimit == FLT_MAX) continue;
        entry.gainLimit = FLT_MAX;
        entry.gain.rampTo(entry.wantedGain, tuning::sourceGainReturnTime, sampleRate);
    }
    if (start == Start::over || convolutionInstance == Convolution::none || hasRungOut) return;
    const float seconds = start == Start::heard ? tuning::firstResponseFadeTime : 0.0f;
    start = Start::over;
    fadeToMode(Mode::partitioned, seconds);
}

void RenderPair::resetParametric() {
    ring.reset();
    reverb.reset();
    holdsSound_ = false;
}

void RenderPair::ringOut(size_t frames) {
    tailTime -= float(frames) / sampleRate;
    if (tailTime + preDelay.currentDelay() > 0.0f || std::exchange(hasRungOut, true)) return;
    parametricGain.rampTo(0.0f, tuning::pairGainFallTime, sampleRate);
    convolutionGain.rampTo(0.0f, tuning::pairGainFallTime, sampleRate);
}

void RenderPair::mixInputs(uint32_t listenerStamp, size_t frames) {
    signal.silence(1, frames);
    for (uint32_t i = 0; i < sources.size();) {
        RenderPairSource& entry = sources[i];
        const bool isStale = entry.stamp != listenerStamp;
        if (isStale && entry.gain.target() != 0.0f)
            entry.gain.rampTo(0.0f, tuning::sourceGainFallTime, sampleRate);

        const auto [samples, count, before] = entry.source->read(entry.cursor, frames);
        if (count > 0 && std::exchange(entry.startsAtOnce, false)) {
            // The edge of a loop that was running before its source came would click. So the loop
            // starts from 0, and drifts to where it belongs. A shot keeps its attack, and another
            // sound its silence.
            const float first = samples[0];
            const float common = std::clamp(before, std::min(0.0f, first), std::max(0.0f, first));
            const float edge = common * entry.gain.current();
            const auto drift = std::min(count, size_t(tuning::loopDriftTime * sampleRate));
            for (size_t n = 0; n < drift; ++n)
                signal.channel(0)[n] -= edge * (1.0f - float(n) / float(drift));
        }
        entry.gain.mix(samples, signal.channel(0), count);
        entry.gain.advance(frames);

        if (isStale && entry.gain.isSilent())
            removeEntry(i);
        else
            ++i;
    }
    if (couldOverflow(signal.channel(0), frames)) signal.silence(1, frames);
}

bool RenderPair::isIdle() {
    if (!isSilent(signal.channel(0), signal.frames())) {
        silentTails_ = silentTime_ = 0.0f;
        holdsSound_ = true;
        return false;
    }
    silentTime_ += float(signal.frames()) / sampleRate;
    if (silentTails_ >= 2.0f) return true; // the network has fallen by 120 dB
    const float* rt60 = &reverb.parameters().smoothedRT60[0];
    const float ringing = holdsSound_ ? *std::max_element(rt60, rt60 + ring.bandCount()) : 0.0f;
    silentTails_ += float(signal.frames()) / sampleRate / (tuning::maxPathDelay + ringing);
    return false;
}

void RenderPair::renderParametric(AudioBuffer& field, PathRenderer::Scratch& scratch) {
    if (isIdle()) {
        pathRenderer.skip(signal.frames());
        reverb.parameters().gains.skip(signal.frames());
        return;
    }
    ring.write(signal.channel(0), signal.frames());
    if (silentTime_ > 2.0f * tuning::maxPathDelay) // only the network still rings
        pathRenderer.skip(signal.frames());
    else
        pathRenderer.render(ring, field, scratch);
    withBandCount(ring.bandCount(), [&]<size_t B>() {
        ring.forEachRun<B>([&](const math::SIMDArray<float, B>* run, size_t first, size_t count) {
            reverb.process<B>(run, field, first, count);
        });
    });
}

} // namespace qeva
