/*
 * Passes resets and the smoothing weight on to a pair's records, where clearing direct sound
 * leaves reflected sound alone and the reverse.
 */
#include "scene/pairs/PropagationPair.h"

namespace qeva {

void PropagationPair::resetDirectIR() {
    directIR.reset();
    for (PairSource& member : sources) member.directEnergy = 0.0f;
}

void PropagationPair::setSmoothingWeight(float weight) {
    partitionedIR.setWeight(weight);
    binnedIR.weight = weight;
}

void PropagationPair::resetIndirectIR() {
    partitionedIR.reset();
    binnedIR.reset();
    earlyIR.reset();
}

} // namespace qeva
