#pragma once

#include <cstdint>

#include "dsp/WeakAudioBuffer.h"

namespace qeva {

/// What the renderer keeps of a source: its latest block of sound, in mono. The render lock guards
/// all of it.
class SourceRenderState {
public:
    /// How far one pair has read the source.
    struct Cursor {
        uint32_t writeCount; ///< names the block
        size_t position;     ///< frames
        bool isUsedUp;
    };
    struct Frames {
        const float* samples;
        size_t count;
        float before; ///< the last one written before them; 0 at first and after a reset
    };

    explicit SourceRenderState(uint32_t generation);

    /// Keeps the mean of the channels. A block with a sample that isn't finite counts as silence:
    /// it would ring on for ever. Allocates only for a block longer than `tuning::maxBlockFrames`
    /// and than any before. Returns false for silence.
    bool write(const WeakAudioBuffer& input);
    /// As if an empty block had been written.
    void dropBlock();

    /// Stands where the present block has been read to, so that no sound is played twice. With no
    /// pair to keep in step with, it takes the next block from its start.
    Cursor newCursor() const {
        return {writeCount_, framesRead_, framesRead_ >= block_.frames() || pairCount == 0};
    }
    /// Up to so many frames; none once the block is used up. A cursor that a write overtakes goes
    /// on at its position in the new block.
    Frames read(Cursor& cursor, size_t maxFrames);

    /// The source's `id`.
    uint32_t generation;
    /// The render pairs that it feeds.
    size_t pairCount = 0;

private:
    AudioBuffer block_;
    float lastBlockEnd_ = 0.0f; ///< the sample that the present block follows
    uint32_t writeCount_ = 0;
    size_t framesRead_ = 0; ///< by the cursor that has come farthest
};

} // namespace qeva
