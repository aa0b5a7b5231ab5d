#pragma once

#include "platform/PersistentPool.h"
#include "scene/PropagationScene.h"
#include "scene/SceneEntries.h"
#include "scene/pairs/PropagationPair.h"

namespace qeva {

using PairPool = PersistentPool<PropagationPair, 3, uint32_t, AlignedAllocator<16>>;

/// What the steps that keep a scene's pairs go by in one update.
struct PairUpdate {
    const PropagationSource& recordOf(const PairSource& member) const {
        return scene.sources[member.data->recordIndex];
    }

    /// Whether nothing that was traced for the pair holds any more. A source that jumps in among
    /// others takes over their reverberation.
    bool hasJumped(const PropagationPair& pair) const {
        return listeners.find(pair.listenerId)->hasJumped ||
               std::ranges::all_of(pair.sources,
                                   [](const PairSource& member) { return member.data->hasJumped; });
    }

    /// The caller's copy, just converted, with its tree up to date.
    PropagationScene& scene;
    const SceneEntries<SceneSourceData>& sources;
    const SceneEntries<SceneListenerData>& listeners;
    /// Seconds since the last update, or for a full update since the last full one.
    float dt;
    /// False for a light refresh: the background half may be at work on the pairs.
    bool full;
};

} // namespace qeva
