/*
 * Mixes each block of a source down to mono and lets several pairs read it at their own pace. A
 * write replaces the block and raises a counter; a cursor whose count differs learns from this
 * that its block is gone. The last sample of the old block is kept, so that a reader at the start
 * of the new one still knows what came before.
 */
#include "render/SourceRenderState.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "scene/Tuning.h"

namespace qeva {

namespace {

// NaN fails every comparison, so the negated test catches it as well as infinities.
bool areFinite(const float* samples, size_t count) {
    int bad = 0; // no early exit, so that four are tested at once
    for (size_t n = 0; n < count; ++n)
        bad |= !(std::abs(samples[n]) <= std::numeric_limits<float>::max());
    return !bad;
}

} // namespace

SourceRenderState::SourceRenderState(uint32_t generation) : generation(generation) {
    // Growing and then shrinking reserves the memory, so that blocks up to this length need no
    // allocation later.
    block_.resize(1, tuning::maxBlockFrames);
    block_.resize(1, 0);
}

bool SourceRenderState::write(const WeakAudioBuffer& input) {
    // Must come before the buffer is overwritten, since it saves the last sample.
    dropBlock();
    const size_t frames = input.frames;
    block_.silence(1, frames);
    float* mono = block_.channel(0);

    const bool isInterleaved = !input.buffer && !input.planar;
    for (size_t c = 0; c < input.channels; ++c) {
        const float* channel = isInterleaved  ? input.interleaved + c
                               : input.buffer ? input.buffer->channel(c)
                                              : input.planar[c];
        const size_t stride = isInterleaved ? input.channels : 1;
        for (size_t n = 0; n < frames; ++n) mono[n] += channel[n * stride];
    }
    if (input.channels > 1) {
        const float share = 1.0f / float(input.channels);
        for (size_t n = 0; n < frames; ++n) mono[n] *= share;
    }
    // Tested after the mix, so a sum of finite channels that overflows is caught too.
    if (!areFinite(mono, frames)) std::fill_n(mono, frames, 0.0f);
    return std::any_of(mono, mono + frames, [](float sample) { return sample != 0.0f; });
}

void SourceRenderState::dropBlock() {
    lastBlockEnd_ = block_.frames() > 0 ? block_.channel(0)[block_.frames() - 1] : 0.0f;
    block_.resize(1, 0);
    framesRead_ = 0;
    ++writeCount_;
}

SourceRenderState::Frames SourceRenderState::read(Cursor& cursor, size_t maxFrames) {
    // A cursor that stopped at frame 256 with frames left goes on at 256 in the new block; one
    // that had finished starts at 0.
    if (cursor.writeCount != writeCount_)
        cursor = {writeCount_, cursor.isUsedUp ? 0 : cursor.position, false};

    // The new block may be shorter than the old position, which then yields no frames.
    const size_t begin = std::min(cursor.position, block_.frames());
    const size_t end = std::min(begin + maxFrames, block_.frames());
    cursor.position = end;
    cursor.isUsedUp = end == block_.frames();
    framesRead_ = std::max(framesRead_, end);
    const float* samples = block_.channel(0) + begin;
    return {samples, end - begin, begin > 0 ? samples[-1] : lastBlockEnd_};
}

} // namespace qeva
