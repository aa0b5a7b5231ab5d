#include "scene/pairs/PropagationPair.h"

namespace qeva {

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
