#pragma once

#include "scene/pairs/PairPriority.h"
#include "scene/pairs/SourceClusters.h"

namespace qeva {

/// A scene's source-listener pairs, from one update to the next.
class ScenePairs {
public:
    ScenePairs(PairPriority::Promotion onPromotion, SourceClusters::DirectEnergy directEnergy)
        : clusters_(directEnergy), onPromotion_(onPromotion) {}

    /// Brings the pairs in line with the scene's sources and listeners, and lists them in the
    /// scene. Once its lists have grown it allocates only for new pairs and promotions.
    ///
    /// A light refresh destroys no pair, and changes no mode. Only a full update looks at the
    /// background's copy, for its quality and its first object.
    void update(const PairUpdate& update, const PropagationScene& background,
                math::RandomFloats& random);

    /// With those that wait for their removal.
    const PairPool& all() const { return clusters_.pairs(); }
    const AlignedPoolAllocator& irPool() const { return clusters_.irPool(); }

private:
    void findJumps(const PairUpdate& update, const PropagationScene& background);

    SourceClusters clusters_;
    PairPriority priority_;
    PairPriority::Promotion onPromotion_;
    uint32_t fullUpdateCount_ = 0;
    float secondsSinceFull_ = 0.0f;
};

} // namespace qeva
