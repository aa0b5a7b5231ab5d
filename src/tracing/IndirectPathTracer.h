#pragma once

#include "scene/IndirectThreadData.h"
#include "tracing/PathTracingRequest.h"

namespace qeva {

/// Monte Carlo path tracing of reflected and transmitted sound. Each operation traces the paths of
/// one request with the state of the calling worker; the scene is only read.
struct IndirectPathTracer {
    /// Paths from a listener, joined to the sources of its pairs at every surface. They become
    /// contributions in the worker's buffers, whose last ones the caller adds to the pairs, and
    /// their segments count in its `raysCast`.
    static void traceBackwardPaths(const PathTracingRequest& request, IndirectThreadData& worker);

    /// Paths from the sources of a pair, into its cache. That has been reset to hold them.
    static void cacheTransducerPathsMIS(const PathTracingRequest& request,
                                        IndirectThreadData& worker);

    /// Backward paths that are also joined to the pairs' caches, which must be complete.
    static void traceBidirectionalPaths(const PathTracingRequest& request,
                                        IndirectThreadData& worker);
};

} // namespace qeva
