#pragma once

#include <algorithm>
#include <bit>

#include "dsp/convolution/Instance.h"

namespace qeva {

/// Instances whose impulse responses are cut into the same levels of partitions.
struct Convolution::Context {
    explicit Context(const ContextRequest& request)
        : sampleRate(request.sampleRate),
          firstSize(std::max<size_t>(
              64, std::bit_floor(size_t(sampleRate * request.firstPartitionDuration * 0.5f)))),
          largestSize(std::max(
              firstSize, std::bit_floor(size_t(sampleRate * request.largestPartitionDuration)))) {}

    /// A level for a response of this length. Frames grow fourfold from one level to the next:
    /// fewer levels take fewer transforms.
    ContextFDL getLevel(size_t index, size_t irLength) const {
        const size_t size = std::min(firstSize << 2 * index, largestSize);
        if (size < largestSize) return {size, firstSize, std::min(4 * size, largestSize), 2 * size};
        // Transforms twice as long as need be let partitions be three times as long. That saves a
        // third of the products, and pays where these are many.
        const bool isLong = irLength > 40 * size;
        return {size, firstSize, 0, (isLong ? 4 : 2) * size};
    }

    const float sampleRate;
    const size_t firstSize;
    const size_t largestSize;
    PersistentPool<Instance, 4, size_t> instances;
};

} // namespace qeva
