#include <bit>
#include <cfloat>
#include <cmath>
#include <mutex>
#include <optional>
#include <span>

#include "render/PairPaths.h"
#include "render/Renderer.h"
#include "render/SourceGain.h"
#include "scene/Crossover.h"
#include "scene/InternalHRTF.h"
#include "scene/PropagationScene.h"

namespace qeva {

namespace {

/// Seconds of updates after which a stale pair that nobody reads is deleted.
constexpr float maxUnreadTime = 1.0f;

/// A gain that isn't finite would ring on for ever.
float finiteOrZero(float gain) { return std::isfinite(gain) ? gain : 0.0f; }

/// From the listener's surface to the source's, in scene units.
float distanceBetween(const PropagationSource& source, const PropagationListener& listener) {
    const math::Vector4 start = source.nearestPoint(listener.worldCenter());
    return distance(start, listener.nearestPoint(start));
}

} // namespace

/// One listener's share of the synchronous half.
class Renderer::ListenerUpdate {
public:
    ListenerUpdate(Renderer& renderer, const PropagationScene& scene, const SyncUpdate& update,
                   const PropagationListener& record, ListenerRenderState& listener)
        : renderer_(renderer),
          scene_(scene),
          update_(update),
          record_(record),
          pairs_(scene.pairs.data() + record.firstPair, record.pairCount),
          clusters_(scene.clusters.data() + record.firstPair, record.pairCount),
          listener_(listener),
          scratch_(listener.sync) {}

    void run() {
        std::lock_guard ownScratch(scratch_.lock);
        {
            std::lock_guard lock(renderer_.renderLock_);
            removeOldPairs();
            findRenderPairs();
        }
        scratch_.removed.clear();
        if (listener_.sampleRate == 0.0f) return;

        makeMissingPairs();
        computeSourceGains();
        turnHead();
        makeBusDelay();
        size_t renderPairCount;
        {
            // All in one hold: a read in between would find the rest stale.
            std::lock_guard lock(renderer_.renderLock_);
            handOverListener();
            findSourceStates();
            const Member* members = scratch_.members.data();
            for (size_t p = 0; p < pairs_.size(); members += clusters_[p++].memberCount)
                handOverPair(p, {members, clusters_[p].memberCount});
            renderPairCount = listener_.renderPairs.size();
        }
        // Pairs end long after their sources, at a time when nothing else allocates.
        scratch_.removed.resize(std::bit_ceil(renderPairCount));
        if (hasEars()) setEarResponses();
    }

private:
    using Member = ListenerRenderState::SyncScratch::Member;
    using Mode = RenderPair::Mode;

    bool hasEars() const { return record_.hrtf != nullptr; }

    void removeOldPairs();
    void findRenderPairs();
    void makeMissingPairs();
    void setPreDelay(size_t index, RenderPair& renderPair, const RenderPair::Approach& approach);
    void computeSourceGains();
    void turnHead();
    void makeBusDelay();
    void handOverListener();
    void findSourceStates();
    void handOverPair(size_t index, std::span<const Member> members);
    std::optional<float> feed(RenderPair& renderPair, const Member& member, bool pairHasJumped);
    void setEarResponses();

    Renderer& renderer_;
    const PropagationScene& scene_;
    const SyncUpdate& update_;
    const PropagationListener& record_;
    const std::span<PropagationPair* const> pairs_;
    const std::span<const Cluster> clusters_;
    ListenerRenderState& listener_;
    ListenerRenderState::SyncScratch& scratch_;
};

void Renderer::updateSync(const PropagationScene& scene, const SyncUpdate& update) {
    for (const PropagationListener& record : scene.listeners) {
        if (const auto listener = shareListener(record.renderState, record.id))
            ListenerUpdate(*this, scene, update, record, *listener).run();
    }
}

/// Only a full update removes pairs, since no background half of its scene runs beside it. That of
/// a scene which the listener has just left still may.
void Renderer::ListenerUpdate::removeOldPairs() {
    const bool mayRemove = update_.isFull && !listener_.isInBackgroundUpdate;
    const float sampleRate = record_.isHeard ? scene_.sampleRate : 0.0f;
    if (listener_.sampleRate != sampleRate && (mayRemove || listener_.sampleRate == 0.0f)) {
        listener_.clear(renderer_.convolution_, scratch_.removed);
        listener_.sampleRate = sampleRate;
    }

    const Time now = Time::getCurrent(), last = std::exchange(listener_.lastUpdate, now);
    // A game that is paused gives its updates no time, and yet may set a new level.
    const float elapsed =
        update_.timeStep > 0.0f ? update_.timeStep : float((now - last).seconds());

    for (auto slot = listener_.renderPairs.begin(); slot != listener_.renderPairs.end(); ++slot) {
        RenderPair& pair = **slot;
        const bool wasRead = std::exchange(pair.wasRead, false);
        pair.hasEverBeenRead |= wasRead;
        if (!wasRead) pair.pauseTime += elapsed;
        // A game that is paused gives its updates no time. What it has heard rings on afterwards.
        const float step = update_.isFull && !pair.hasEverBeenRead
                               ? scene_.settings.stepOrInterval(update_.timeStep)
                               : update_.timeStep;
        pair.unreadTime = !wasRead && listener_.isStale(pair) ? pair.unreadTime + step : 0.0f;
        if (mayRemove && (pair.isFinished() || pair.unreadTime >= maxUnreadTime))
            scratch_.removed.addNew(
                listener_.removeRenderPair(slot.index(), renderer_.convolution_));
    }
    listener_.readyPairs.discard(scratch_.removed);
}

void Renderer::ListenerUpdate::findRenderPairs() {
    scratch_.found.clear();
    scratch_.made.clear();
    for (size_t p = 0; p < pairs_.size(); ++p) {
        RenderPair* found = *scratch_.found.addNew(listener_.findRenderPair(*pairs_[p]));
        Shared<RenderPair>& made = *scratch_.made.addNew();
        if (!found && clusters_[p].memberCount > 0)
            made = listener_.readyPairs.take(listener_.sampleRate);
    }
}

void Renderer::ListenerUpdate::makeMissingPairs() {
    for (size_t p = 0; p < pairs_.size(); ++p) {
        if (scratch_.found[p] || clusters_[p].memberCount == 0) continue;
        Shared<RenderPair>& made = scratch_.made[p];
        if (!made)
            made = makeShared<RenderPair>(renderer_.format_, listener_.sampleRate,
                                          listener_.layout.channelCount());
        made->perSource = pairs_[p]->isForcedPartitioned;
        setPreDelay(p, *made, {});
        made->preDelay.reset(); // a glide up from 0 would keep it out of tune for seconds
    }
}

/// Without the travel time the direct sound comes at once, and reflections keep their distance.
void Renderer::ListenerUpdate::setPreDelay(size_t index, RenderPair& renderPair,
                                           const RenderPair::Approach& approach) {
    const DirectIR& direct = pairs_[index]->directIR;
    if (clusters_[index].flags & qevAudioSourceFlag_PropagationDelay)
        renderPair.setPreDelay(direct.minDelay, direct.dopplerRatio, approach);
    else
        renderPair.setPreDelay(0.0f, 0.0f, approach);
}

void Renderer::ListenerUpdate::computeSourceGains() {
    scratch_.members.clear();
    for (size_t p = 0; p < pairs_.size(); ++p) {
        // A pair's is that of its nearest member, and 0 if no direct sound is traced.
        const float traced = clusters_[p].memberCount == 1 ? pairs_[p]->directIR.minDistance : 0.0f;
        for (const uint32_t place : scene_.members(clusters_[p])) {
            const PropagationSource& source = scene_.sources[place];
            const float metres =
                traced > 0.0f ? traced : distanceBetween(source, record_) * scene_.unitScale;
            const float gain = sourceGain(source, metres, scene_.unitScale);
            scratch_.members.addNew(Member{source.renderState, source.id, metres,
                                           finiteOrZero(gain * update_.gainScale), nullptr});
        }
    }
}

/// The bus stays in the scene's axes. What turns is the HRTF, or the loudspeakers.
void Renderer::ListenerUpdate::turnHead() {
    const math::AffineTransform::Basis axes = record_.transform.basis.normalized();
    if (hasEars())
        record_.hrtf->broadbandSH.rotate(axes, scratch_.busHRTF);
    else if (listener_.isDecoded())
        listener_.layoutSH.rotate(axes, listener_.layoutSH.order, scratch_.rotatedLayoutSH);
}

/// An ambisonic listener keeps it for good, so that a pair which leaves convolution stays in step.
void Renderer::ListenerUpdate::makeBusDelay() {
    if (listener_.isDecoded() || listener_.busDelay ||
        !scene_.settings.has(qevAudioContextFlag_PartitionedIR))
        return;
    const float rate = listener_.sampleRate;
    const float delay = float(Convolution::latency(convolutionAt(rate))) / rate;
    scratch_.busDelay = makeShared<DelayFilter>();
    scratch_.busDelay->initialize({.channelCount = std::min(renderer_.format_.busHarmonics(),
                                                            listener_.layout.channelCount()),
                                   .blockFrames = tuning::maxBlockFrames,
                                   .limits = {rate, delay, tuning::maxDelayRate}});
    scratch_.busDelay->setTarget(delay, 0.0f);
    // What is playing already glides there.
    if (listener_.convolutionContext == Convolution::none) scratch_.busDelay->reset();
}

void Renderer::ListenerUpdate::handOverListener() {
    const float rate = listener_.sampleRate, gain = finiteOrZero(record_.outputGain);
    if (listener_.stamp++ == 0) listener_.gain.jumpTo(gain);
    listener_.gain.steerTo(gain, tuning::pairGainRiseTime, tuning::pairGainFallTime, rate);

    Convolution& convolution = renderer_.convolution_;
    size_t &context = listener_.convolutionContext, &instance = listener_.convolutionInstance;
    if (context == Convolution::none) context = convolution.newContext(convolutionAt(rate));
    if (scratch_.busDelay) listener_.busDelay = std::move(scratch_.busDelay);

    if (hasEars()) {
        const size_t harmonics = renderer_.format_.busHarmonics();
        if (instance == Convolution::none)
            instance = convolution.newInstance(
                context, {harmonics, earCount, harmonics * earCount, harmonics * earCount});
        convolution.prepareIR(context, instance, {.sourceEnd = scratch_.busHRTF.length()});
    } else {
        convolution.deleteInstance(context, std::exchange(instance, Convolution::none));
        if (listener_.isDecoded())
            listener_.decoder.setMatrix(scratch_.rotatedLayoutSH, tuning::layoutRampTime, rate);
    }
}

/// A source that has been reset or destroyed since the conversion gets none.
void Renderer::ListenerUpdate::findSourceStates() {
    std::lock_guard lock(renderer_.poolLock_);
    for (Member& member : scratch_.members) {
        if (!renderer_.sources_.contains(member.renderState)) continue;
        SourceRenderState* state = renderer_.sources_[member.renderState].state.get();
        if (state->generation == member.id) member.state = state;
    }
}

void Renderer::ListenerUpdate::handOverPair(size_t index, std::span<const Member> members) {
    if (members.empty())
        return; // a light refresh has emptied it, and the next update finds it dead
    PropagationPair& pair = *pairs_[index];
    const bool isNew = !scratch_.found[index];
    RenderPair& renderPair = isNew ? *scratch_.made[index] : *scratch_.found[index];
    if (renderPair.hasRungOut) return; // just now; the next update makes a new one
    if (isNew) listener_.addRenderPair(pair, std::move(scratch_.made[index]));
    renderPair.stamp = listener_.stamp;

    // The background half makes all changes of mode. A source's own output has no bus for paths.
    if (isNew) renderPair.fadeToMode(renderPair.perSource ? Mode::partitioned : Mode::binned, 0.0f);

    // They share one delay, so it only jumps with all of them. Those that join have no say.
    float least = FLT_MAX, most = -FLT_MAX, sum = 0.0f, stayed = 0.0f;
    for (const Member& member : members) {
        if (!member.state) continue;
        if (const auto approach = feed(renderPair, member, clusters_[index].hasJumped)) {
            least = std::min(least, *approach);
            most = std::max(most, *approach);
            sum += *approach;
            ++stayed;
        }
    }
    if (update_.isFull) renderPair.isPlaceTraced = true;
    const float inverseSpeed = withBandCount(
        scene_.bandCount(), [&]<size_t B>() { return scene_.medium<B>().inverseSpeed; });
    float typical = stayed > 0.0f ? sum / stayed : 0.0f;
    // Vehicles part at less than 100 m/s: some have jumped.
    if (most - least > 100.0f * update_.timeStep) typical = std::clamp(0.0f, least, most);
    setPreDelay(index, renderPair,
                {.least = least * inverseSpeed,
                 .typical = typical * inverseSpeed,
                 .timeStep = least <= most ? update_.timeStep : 0.0f,
                 .isRespawn = clusters_[index].hasJumped});

    // A pair that leaves convolution needs its direct path before the cross-fade begins.
    if (!renderPair.perSource &&
        (pair.mode == Mode::binned || renderPair.targetMode == Mode::binned))
        updateDirectPath(renderer_.format_, pair.directIR, isNew, renderPair.pathRenderer);
}

/// A new sound keeps its attack. One that comes from another pair of this listener fades in, as it
/// fades out there. Returns by how many metres the source has come nearer, unless it has just
/// joined.
std::optional<float> Renderer::ListenerUpdate::feed(RenderPair& renderPair, const Member& member,
                                                    bool pairHasJumped) {
    SourceRenderState& source = *member.state;
    RenderPairSource* entry = renderPair.findSource(source);
    const bool joins = !entry;
    if (joins) entry = renderPair.addSource(source, member.gain, listener_.hears(source));
    const float approach = std::exchange(entry->distance, member.distance) - member.distance;
    if (pairHasJumped)
        renderPair.steerAfterJump(*entry, member.gain, approach > 0.0f, listener_.stamp);
    else
        renderPair.steerSource(*entry, member.gain, listener_.stamp);
    return joins ? std::nullopt : std::optional(approach);
}

/// The impulse responses from each harmonic to the two ears, which are the HRTF's first channels.
void Renderer::ListenerUpdate::setEarResponses() {
    const SHHRTF& hrtf = scratch_.busHRTF;
    AudioBuffer& responses = scratch_.busIR;
    responses.resize(math::shChannelCount(hrtf.order()) * earCount, hrtf.length());
    for (size_t c = 0; c < responses.channels(); ++c) {
        const float* harmonic = hrtf.coefficients() + c / earCount * hrtf.planeSize();
        scene_.crossover.shortFFT().inverse(harmonic + c % earCount * hrtf.length(),
                                            responses.channel(c));
    }
    renderer_.convolution_.setIR(listener_.convolutionContext, listener_.convolutionInstance,
                                 responses, {.sourceEnd = hrtf.length()});
}

} // namespace qeva
