#pragma once

#include <algorithm>
#include <cstdint>

#include "math/SIMDScalar.h"

namespace qeva {

/// One delay of a reverberation network. Each slot is read and then overwritten with a new sample,
/// so the delay is the length of the ring.
struct ReverbDelayLine {
    size_t firstSlot;  ///< in the network's memory; a ring for every four bands follows
    uint32_t length;   ///< samples
    uint32_t position; ///< the slot of the next sample

    void advance(size_t frames) {
        position += uint32_t(frames);
        while (position >= length) position -= length;
    }

    /// The line in one group of four bands, on its way through a block.
    struct Cursor {
        math::Vector4 *begin, *end, *slot;

        size_t framesToEnd() const { return size_t(end - slot); }
        void advance(size_t frames) {
            slot += frames;
            if (slot == end) slot = begin;
        }
    };
    Cursor cursor(math::Vector4* memory, size_t group) const {
        math::Vector4* begin = memory + firstSlot + group * length;
        return {begin, begin + length, begin + position};
    }
};

/// Cuts a block where one of the lines comes to the end of its ring, so that no sample has to look
/// out for it. Calls run(first, count) for the frames in between. Always inline: what `run` works
/// on stays in registers.
template <size_t Lines, typename Run>
[[gnu::always_inline]] inline void forEachRun(ReverbDelayLine::Cursor (&lines)[Lines],
                                              size_t frames, Run run) {
    for (size_t first = 0; first < frames;) {
        size_t count = frames - first;
        for (const auto& line : lines) count = std::min(count, line.framesToEnd());
        run(first, count);
        for (auto& line : lines) line.advance(count);
        first += count;
    }
}

} // namespace qeva
