/*
 * Turns the pairs of each listener into flat arrays that refer to one another by index. A pair and
 * its cluster are appended together and so share an index, and a cluster names its sources as runs
 * in `clusterMembers`. In a full update, a pair's weight and response length advance before its
 * cluster is built, because the cluster's times derive from the new length.
 */
#include "scene/pairs/PairListing.h"

#include "scene/IRControl.h"
#include "scene/Tuning.h"

namespace qeva {

namespace {

/// Metres per second against the listener, below which a source is at rest: a head is never quite
/// still.
constexpr float restSpeed = 0.3f;

/// What travels together is at rest: the hum of a cabin must not waver.
bool isAtRest(const PairUpdate& update, const PropagationPair& pair) {
    // The result of the lookup is dereferenced unchecked, so the pair's listener must still have
    // an entry.
    const math::Vector4 velocity = update.listeners.find(pair.listenerId)->observedVelocity;
    return std::ranges::all_of(pair.sources, [&](const PairSource& member) {
        const float speed =
            length(member.data->observedVelocity - velocity) * update.scene.unitScale;
        return speed < restSpeed;
    });
}

void beginFullUpdate(const PairUpdate& update, PropagationPair& pair) {
    const UpdateSettings& settings = update.scene.settings;
    if (update.hasJumped(pair)) {
        // A hall that it jumps within rings on. New pairs are dear to trace, so they begin short.
        const float lastLength = pair.updateCount > 0 ? pair.irLength : 0.0f;
        // The reset has to come before the weight is computed: `smoothingWeight` gets the count of
        // the full updates already done, which is 0 for a pair that is new or has just jumped.
        pair.updateCount = 0;
        pair.irLength = pair.targetIRLength = std::max(lastLength, tuning::jumpIRLength);
    }
    pair.setSmoothingWeight(smoothingWeight(settings, update.dt, pair.updateCount));
    ++pair.updateCount;
    float& motionShare = pair.earlyIR.motionShare;
    // One moving member makes the share 1 at once; at rest it decays by the weight set just above.
    // With a weight of 0.25 it goes from 1 to 0.75, then to 0.5625.
    motionShare = isAtRest(update, pair) ? motionShare * (1.0f - pair.binnedIR.weight) : 1.0f;
    pair.irLength = nextIRLength(settings, update.dt, pair.irLength, pair.targetIRLength);
    pair.results.clear();
}

/// As the last full update heard it.
bool hasNoReflections(const PropagationPair& pair) {
    return pair.targetIRLength <= pair.baseDelay();
}

void addCluster(const PairUpdate& update, const PropagationPair& pair, float pathTime,
                float echoTime) {
    PropagationScene& scene = update.scene;
    Cluster cluster{.hasJumped = update.hasJumped(pair),
                    .firstMember = scene.clusterMembers.size(),
                    .memberCount = pair.sources.size()};
    // Flags are joined, so one member suffices to set one for the cluster. The power stays a sum,
    // while the probability becomes a mean further down.
    for (const PairSource& member : pair.sources) {
        scene.clusterMembers.addNew(member.data->recordIndex);
        const PropagationSource& source = update.recordOf(member);
        cluster.flags |= source.flags;
        cluster.indirectProbability += source.indirectProbability;
        cluster.soundPower += source.soundPower;
        cluster.maxIRLength = std::max(cluster.maxIRLength, source.maxIRLength);
    }
    // A second run lists the members that aren't quiet. In an empty array, members 7, 8 and 9 with
    // 8 quiet give 7 8 9 7 9: the first run is 3 from place 0, the second 2 from place 3.
    cluster.firstReflected = scene.clusterMembers.size();
    for (const PairSource& member : pair.sources)
        if (!member.data->isQuiet()) scene.clusterMembers.addNew(member.data->recordIndex);
    cluster.reflectedCount = scene.clusterMembers.size() - cluster.firstReflected;
    // When all are quiet, the second run becomes the first one again, so it is empty only for a
    // pair without members.
    if (cluster.reflectedCount == 0) {
        cluster.firstReflected = cluster.firstMember;
        cluster.reflectedCount = cluster.memberCount;
    }
    // This must precede the next line, which cuts `maxIRLength` down to the path time. With 5 s
    // from the members, 1 s for paths and 4 s for echoes, the echo time is 4 s; in the other order
    // it would be 1 s.
    cluster.maxEchoTime = std::min(cluster.maxIRLength, std::max(pathTime, echoTime));
    cluster.maxIRLength = std::min(cluster.maxIRLength, pathTime);

    cluster.indirectProbability /= float(std::max(cluster.memberCount, 1u));
    // A histogram needs few paths, but for the update that makes its pair.
    if (pair.mode == PropagationPair::Mode::binned && !pair.isFirstUpdate)
        cluster.indirectProbability *= tuning::binnedPathFactor;
    // The fewer the paths, the more each counts: a probability of 0.5 doubles the scale. At 0 the
    // scale stays, as there is nothing to divide by.
    if (cluster.indirectProbability > 0.0f) cluster.weightScale /= cluster.indirectProbability;
    scene.clusters.addNew(cluster);
}

} // namespace

void listPairs(const PairUpdate& update, PairPool& pairs, bool searches) {
    PropagationScene& scene = update.scene;
    scene.pairs.clear();
    scene.clusters.clear();
    scene.clusterMembers.clear();

    for (const SceneListenerData* entry : update.listeners.current()) {
        PropagationListener& listener = scene.listeners[entry->recordIndex];
        listener.firstPair = scene.pairs.size();
        // Taken before the listener's own `maxIRLength` is cut to its longest pair below.
        const float echoTime =
            searches ? std::min(listener.maxIRLength, tuning::maxIRLength) : 0.0f;
        float longest = 0.0f;
        for (PropagationPair& pair : pairs) {
            if (pair.listenerId != listener.id || pair.isPendingRemoval) continue;
            if (update.full) beginFullUpdate(update, pair);
            scene.pairs.addNew(&pair);
            const float pathTime =
                searches && hasNoReflections(pair)
                    ? std::max(pair.irLength, std::min(echoTime, tuning::searchIRLength))
                    : pair.irLength;
            addCluster(update, pair, pathTime, echoTime);
            // Only now, since `addCluster` reads the flag to spare a new pair the cut in paths.
            pair.isFirstUpdate = false;
            longest = std::max(longest, pathTime);
        }
        listener.pairCount = scene.pairs.size() - listener.firstPair;
        // A listener without pairs ends at 0 here, and its echo time is then `echoTime` alone.
        listener.maxIRLength = std::min(listener.maxIRLength, longest);
        listener.maxEchoTime = std::max(listener.maxIRLength, echoTime);
    }
}

} // namespace qeva
