#pragma once

#include <cfloat>
#include <cstdint>

namespace qeva {

class PropagationScene;
class Signal;
class SourcePathCache;

/// A share of the paths that one update traces from a listener, or from the sources of a pair.
struct PathTracingRequest {
    const PropagationScene* scene = nullptr;
    /// The listener's place in the scene's `listeners`, or the pair's in its `pairs`.
    uint32_t slot = 0;

    uint32_t firstPath = 0;
    uint32_t pathCount = 0;
    uint32_t maxBounces = 0; ///< the most segments that a path has
    float maxTime = 0;       ///< seconds
    /// After that, one path in eight goes on, and counts for all of them.
    float thinningTime = FLT_MAX;
    /// For the first segment, if it is longer. After that a path ends at its first surface.
    float maxEchoTime = 0;
    /// 1 ÷ the number of paths in all the shares; for a pair, times its cluster's weight.
    float energyScale = 1;
    /// How far rays keep from the surfaces and transducers at their ends; in scene units.
    float rayOffset = 0;

    /// For a pair: where its paths go.
    SourcePathCache* cache = nullptr;
    /// For a listener: wakes the thread that adds contributions to the pairs. Null when that is the
    /// tracing thread itself.
    Signal* signal = nullptr;
};

} // namespace qeva
