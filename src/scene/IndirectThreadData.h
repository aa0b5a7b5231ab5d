#pragma once

#include <cstdint>

#include "math/Random.h"
#include "platform/ArrayList.h"
#include "platform/Atomic.h"
#include "platform/OpaqueBuffer.h"

namespace qeva {

/// What one worker keeps for tracing reflected sound. It begins and ends on a cache line, so that
/// workers never write to the same one.
///
/// Contributions leave through a double buffer: the worker fills one while the thread that runs the
/// update adds the other to the pairs. The worker swaps them only while nothing is pending, and
/// the other thread touches its buffer only while something is.
struct alignas(64) IndirectThreadData {
    /// Holds `PropagationPathContribution`s of the context's band count.
    using Buffer = OpaqueBuffer<>;

    Buffer& written() { return buffers[bufferIndex]; }
    Buffer& handedOver() { return buffers[1 - bufferIndex]; }

    math::RandomFloats random;

    Buffer buffers[2];
    uint32_t bufferIndex = 0;
    Atomic<bool> pending = false;

    /// For each listener, the path segments that this worker has traced from it.
    ArrayList<uint64_t> raysCast;

    /// The running job's sources, packed for its inner loop.
    OpaqueBuffer<> targets;
    /// The cached vertices that the vertex at hand is to be joined to.
    OpaqueBuffer<> drawnVertices;
};

} // namespace qeva
