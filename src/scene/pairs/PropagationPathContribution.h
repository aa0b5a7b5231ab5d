#pragma once

#include <cstdint>

#include "math/SIMDArray.h"
#include "platform/OpaqueBuffer.h"

namespace qeva {

struct PropagationPair;

/// One traced path on its way to its pair.
template <size_t B>
struct PropagationPathContribution {
    math::SIMDArray<float, B> energy;
    /// A unit vector in the scene's frame, from the listener along the path.
    math::Vector4 direction;
    float delay = 0.0f; ///< seconds, from the source to the listener
    /// The pair's place in the scene's `pairs`.
    uint32_t pairIndex = 0;
    /// Tells an early reflection by its surfaces; 0 for diffuse sound.
    uint32_t pathKey = 0;
};

/// Adds each `PropagationPathContribution` of a buffer to the pair at its `pairIndex`, unless its
/// delay isn't finite. The pairs have one format, whose band count is that of the contributions.
void outputPathContributions(const OpaqueBuffer<>& contributions, PropagationPair* const* pairs);

} // namespace qeva
