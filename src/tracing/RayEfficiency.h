#pragma once

#include "scene/IndirectThreadData.h"
#include "tracing/PathTracingRequest.h"

/// A listener's ray efficiency is the share of their possible segments that its paths really have:
/// near 1 in a closed room, small in the open. Its number of paths is divided by that, so that an
/// update costs about the same anywhere.
namespace qeva::rayEfficiency {

/// A listener who has come in from the open would trace far too many long paths. So one with a low
/// efficiency first sends out a few probes.
constexpr uint32_t probeCount = 20;
inline bool needsProbing(float efficiency) { return !(efficiency > 0.1f); }

/// Counts the segments of a listener's paths in the worker's `raysCast`. They carry no energy, and
/// every surface reflects them.
void traceProbes(const PathTracingRequest& request, IndirectThreadData& worker);

/// What this update goes by. So few paths are believed only when they differ by much.
inline float afterProbing(float efficiency, float probed) {
    return probed > 2.0f * efficiency ? probed : efficiency;
}

/// What the next update starts from.
inline float afterTracing(float efficiency, float measured) {
    return efficiency + 0.25f * (measured - efficiency);
}

} // namespace qeva::rayEfficiency
