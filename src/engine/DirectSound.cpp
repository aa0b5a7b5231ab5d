/*
 * Walks through each listener's pairs in the scene's synchronous copy and either traces a pair's
 * direct sound or resets it, so that none keeps an outdated one. Records for single sources pass
 * through a sink into the sources themselves, filed by listener id, where `getSourceDirectIR`
 * finds them later. One mutex guards these records while they are stored, read and dropped.
 * `traceSourceDirectIR` renews the record of one source outside the updates, but relies on the
 * copy that the last update left.
 */
#include "engine/GeometricAudioContext.h"
#include "engine/Quality.h"
#include "tracing/DirectPathTracer.h"

// The direct sound is traced in the synchronous half of every update, light refreshes included, so
// that occlusion and direction keep up with the game while the reflections lag.

namespace qeva {

namespace {

/// Stores each record in its source. A scene's sources are alive during its synchronous half.
class SourceRecords final : public OwnDirectIRSink {
public:
    SourceRecords(DirectIR& scratch, Mutex& lock) : OwnDirectIRSink(scratch), lock_(lock) {}

    void store(const PropagationSource& source, const PropagationListener& listener,
               const DirectIR& record) override {
        // `getSourceDirectIR` reads the records under the same lock, possibly on another thread.
        std::lock_guard guard(lock_);
        static_cast<GeometricAudioSource*>(source.object)->directIRs.store(listener.id, record);
    }

private:
    Mutex& lock_;
};

bool hearsDirectSound(const PropagationScene& scene, const PropagationListener& listener) {
    return scene.settings.has(qevAudioContextFlag_DirectPaths |
                              qevAudioContextFlag_DirectTracing) &&
           listener.flags & (qevAudioListenerFlag_DirectPaths | qevAudioListenerFlag_DirectTracing);
}

/// A low quality leaves some rays, or shapes would fall silent.
uint32_t rayCountOf(const PropagationScene& scene, const PropagationListener& listener) {
    // The quality scales only the first of the two counts below. The second leaves it out, and the
    // larger one wins.
    const float wanted = listener.indirectProbability * float(scene.settings.directRayCount);
    return std::max(toCount(wanted * qualityOf(scene), tuning::maxDirectRayCount),
                    toCount(wanted, tuning::minRayCount));
}

} // namespace

void GeometricAudioContext::tracePathsSync(Scene& scene, bool full) {
    traceDirectPaths(scene);
    // Light refreshes skip this, so `asyncDirectIR` stays as the last full update left it while
    // `directIR` moves on.
    if (full)
        for (PropagationPair* pair : scene.syncCopy.pairs) pair->asyncDirectIR = pair->directIR;
}

void GeometricAudioContext::traceDirectPaths(Scene& scene) {
    const PropagationScene& copy = scene.syncCopy;
    SourceRecords ownRecords(scene.ownDirectIR, directIRLock_);

    for (const PropagationListener& listener : copy.listeners) {
        const bool listens = hearsDirectSound(copy, listener);
        const uint32_t rayCount = rayCountOf(copy, listener);
        // An index stands for the same pair in `clusters` and in `pairs`, so both arrays must keep
        // the same order.
        for (const uint32_t i : listener.pairIndices()) {
            const Cluster& cluster = copy.clusters[i];
            PropagationPair& pair = *copy.pairs[i];
            // Either flag of the cluster is enough: one that only wants its sources' records is
            // traced as well.
            if (listens && cluster.flags &
                               (qevAudioSourceFlag_DirectPaths | qevAudioSourceFlag_SourceDirectIR))
                DirectPathTracer::traceDirectPaths(
                    {copy, listener, cluster, pair, rayCount, ownRecords});
            else
                pair.resetDirectIR();
        }
    }
}

float GeometricAudioContext::traceDirectEnergy(const PropagationScene& copy,
                                               const PropagationListener& listener,
                                               const PropagationSource& source) {
    // Without direct sound the energy is 0, and no rays are spent on finding that out.
    if (!(source.flags & qevAudioSourceFlag_DirectPaths) || !hearsDirectSound(copy, listener))
        return 0.0f;
    return DirectPathTracer::traceEnergy(copy, listener, source, rayCountOf(copy, listener));
}

void GeometricAudioContext::traceSourceDirectIR(const AudioScene& scene, AudioSource& source,
                                                const AudioListener& listener) {
    Scene& internal = *static_cast<const GeometricAudioScene&>(scene).internal;
    const PropagationScene& copy = internal.syncCopy;
    const auto id = static_cast<const GeometricAudioListener&>(listener).id;
    // The copy holds records of its own, not the application's listeners, so the id is what links
    // the two. A listener that the last update didn't include isn't found, and the source keeps
    // the record it had.
    const auto heardBy = std::ranges::find(copy.listeners, id, &PropagationListener::id);
    if (heardBy == copy.listeners.end() || !hearsDirectSound(copy, *heardBy)) return;

    PropagationSource record;
    const auto extent =
        converter_.convertAlone(static_cast<GeometricAudioSource&>(source), copy, record);
    if (!extent) return;
    // The source must be lifted before it is traced, or one slightly buried would be traced from
    // within the ground.
    copy.liftOntoGround(record);
    // The scratch record belongs to the scene and also serves `traceDirectPaths`, so the two must
    // not run at once for the same scene.
    SourceRecords ownRecords(internal.ownDirectIR, directIRLock_);
    DirectPathTracer::traceSource(copy, *heardBy, record, rayCountOf(copy, *heardBy), ownRecords);
}

bool GeometricAudioContext::getSourceDirectIR(const AudioSource* anySource,
                                              const AudioListener* anyListener,
                                              qevAudioSourceDirectIR* out) const {
    const auto* source = static_cast<const GeometricAudioSource*>(anySource);
    const auto* listener = static_cast<const GeometricAudioListener*>(anyListener);
    // The pools are asked first, since the flags may be read only from a source that is still in
    // its pool.
    if (!sources_.contains(source) || !listeners_.contains(listener) ||
        !(source->flags & qevAudioSourceFlag_SourceDirectIR))
        return false;
    const size_t bands = settings_.bands.size(), order = settings_.directSHOrder;
    // There is one gain for each band, but a coefficient for each band and channel: 8 bands and 4
    // channels need room for 8 and 32.
    if (!out || !out->gains || !out->coefficients || out->gainCapacity < bands ||
        out->coefficientCapacity < math::shChannelCount(order) * bands)
        return false;

    {
        const DirectIR silence;
        // `find` returns a pointer into the source's own records, so the lock must last until
        // everything has been copied out of them.
        std::lock_guard guard(directIRLock_);
        const DirectIR* found = source->directIRs.find(listener->id);
        // A pair that has no record yet is reported as an empty one, and the call still succeeds.
        const DirectIR& record = found ? *found : silence;
        record.total(bands, order, out->gains, out->coefficients);
        out->delay = record.minDelay + record.delayOffset;
        out->delayRate = record.dopplerRatio + record.dopplerOffset;
        out->distance = record.minDistance;
    }

    const float outputGain = listener->outputGain();
    for (float& gain : std::span(out->gains, bands))
        gain = std::sqrt(gain * source->soundPower) * outputGain;
    return true;
}

void GeometricAudioContext::dropDirectIRs(const GeometricAudioListener& listener) {
    sources_.forEach([&](GeometricAudioSource& source) {
        // Taken anew for each source, so that tracing and reading can get in between.
        std::lock_guard guard(directIRLock_);
        source.directIRs.remove(listener.id);
    });
}

} // namespace qeva
