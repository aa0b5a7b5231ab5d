#pragma once

#include <cstdint>

#include "math/SIMDArray.h"

namespace qeva {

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

} // namespace qeva
