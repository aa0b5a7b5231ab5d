#pragma once

#include "scene/pairs/PropagationPair.h"
#include "scene/pairs/PropagationPathContribution.h"

namespace qeva {

/// Hands one path to a pair of B bands, as a tracer would.
template <size_t B>
void contribute(PropagationPair& pair, math::SIMDArray<float, B> energy, math::Vector4 direction,
                float delaySeconds, uint32_t pathKey = 0) {
    OpaqueBuffer<> buffer;
    buffer.add(PropagationPathContribution<B>{energy, direction, delaySeconds, 0, pathKey});
    PropagationPair* const pairs[] = {&pair};
    outputPathContributions(buffer, pairs);
}

} // namespace qeva
