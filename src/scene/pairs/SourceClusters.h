#pragma once

#include "scene/pairs/FourBoxes.h"
#include "scene/pairs/PairUpdate.h"

namespace qeva {

/// Source clustering. Owns a scene's pairs, and decides which sources share one: those that are in
/// one room and, when the listener is near that room, in nearly one direction from it, and none
/// many times as far away as another. They are heard as one, so they must also sound alike: as
/// loud, and by the same kinds of paths. Those that join must move alike.
///
/// Members and scene entries name each other. Member i of a pair is named, with that i, by its
/// entry's `pairs` at its `sourcePairIndex`, and those lists hold nothing else.
class SourceClusters {
public:
    /// Traces the direct sound that a listener gets from a source: its energy over all bands.
    using DirectEnergy = float (*)(const PropagationScene&, const PropagationListener&,
                                   const PropagationSource&);

    explicit SourceClusters(DirectEnergy directEnergy) : directEnergy_(directEnergy) {}

    /// Afterwards each current source has one pair with each current listener, unless the sample
    /// rate is 0. The room boxes must be up to date.
    void update(const PairUpdate& update);

    PairPool& pairs() { return pairs_; }
    const PairPool& pairs() const { return pairs_; }
    /// Holds the partitions and histograms of all pairs.
    const AlignedPoolAllocator& irPool() const { return irPool_; }

private:
    /// Four of the pairs that one listener's sources may join. Each source is tested against all.
    struct FourCandidates {
        /// A pair without members is withdrawn.
        void set(size_t lane, PropagationPair& pair, const SceneListenerData& listener);

        FourBoxes bounds;
        FourBoxes roomBoxes;
        /// Below 0 in a lane without a pair.
        math::Vector4 memberCounts = -1.0f;
        PropagationPair* pairs[4] = {};
        /// A bit for each pair whose room doesn't touch the listener's: directions don't matter.
        int elsewhere = 0;
    };

    void maintain(const PairUpdate& update, PropagationPair& pair);
    void measureAfterJump(const PairUpdate& update, PropagationPair& pair,
                          const SceneListenerData& listener);
    void place(const PairUpdate& update, SceneSourceData& source,
               const SceneListenerData& listener);
    float energyForClustering(const PairUpdate& update, const SceneSourceData& source,
                              const SceneListenerData& listener) const;
    PropagationPair& createPair(const PairUpdate& update, const SceneSourceData& source,
                                const SceneListenerData& listener);
    void destroyPair(PropagationPair& pair);

    PropagationPair* findSourceCluster(const PairUpdate& update, const SceneSourceData& source,
                                       const SceneListenerData& listener, float directEnergy,
                                       const PropagationPair* present) const;
    void addCandidate(PropagationPair& pair, const SceneListenerData& listener);
    void refreshCandidate(PropagationPair& pair, const SceneListenerData& listener);

    const DirectEnergy directEnergy_;
    AlignedPoolAllocator irPool_;
    PairPool pairs_;

    ArrayList<FourCandidates, uint32_t, AlignedAllocator<16>> candidates_;
    uint32_t candidateCount_ = 0;
};

} // namespace qeva
