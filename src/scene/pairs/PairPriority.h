#pragma once

#include "scene/pairs/ConvolutionBudget.h"
#include "scene/pairs/PairUpdate.h"

namespace qeva {

/// How much a pair matters to its listener, from 0 to 8.5: above all by sharing the listener's
/// room, then by being near, then by looking large. The terms go in steps, so that ranks don't
/// flicker.
float priorityScore(const PropagationPair& pair, const SceneListenerData& listener,
                    float metresPerUnit);

/// Gives the pairs that matter most convolution, and more early reflections than the others.
class PairPriority {
public:
    /// Fills the partitions of a pair that is about to be heard by convolution.
    using Promotion = void (*)(PropagationPair&);

    /// Sets each pair's allowance and mode. For full updates only; `quality` is that of the
    /// background half.
    void update(const PairUpdate& update, PairPool& pairs, float quality, Promotion onPromotion);

private:
    struct SortPair {
        PropagationPair* pair;
        uint32_t poolIndex;
        float score;
        /// False when its members ask for parametric reverberation: it then comes last.
        bool wantsConvolution;
        bool canBeConvolved;
    };

    void rank(const PairUpdate& update, PairPool& pairs);

    ArrayList<SortPair, uint32_t> ranking_;
    ConvolutionBudget budget_;
    uint32_t reflections_ = 0; ///< shared out by rank
};

} // namespace qeva
