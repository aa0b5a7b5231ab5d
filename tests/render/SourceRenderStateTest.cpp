/*
 * Writes blocks of samples to a source and reads them back through cursors. The source mixes a
 * block down to one channel and keeps it until the next write or dropBlock, while each cursor
 * remembers how far it has read. Several readers can so share a block, each at its own pace, and
 * one that comes too late loses what was replaced.
 */
#include "render/SourceRenderState.h"

#include <gmock/gmock.h>

#include <vector>

using namespace qeva;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

void write(SourceRenderState& source, std::vector<float> samples, size_t channels = 1) {
    source.write(
        {.interleaved = samples.data(), .channels = channels, .frames = samples.size() / channels});
}

std::vector<float> read(SourceRenderState& source, SourceRenderState::Cursor& cursor,
                        size_t frames) {
    // The samples are copied out at once, as the source gives a pointer to them and the next write
    // may replace them.
    const auto [samples, count, before] = source.read(cursor, frames);
    return {samples, samples + count};
}

TEST(SourceRenderState, KeepsTheMeanOfTheChannels) {
    SourceRenderState source(1);
    auto cursor = source.newCursor();
    // Frame by frame: (1 + 3) ÷ 2 = 2 and (2 − 2) ÷ 2 = 0. Asked for 8 frames, the source gives
    // the two it has.
    write(source, {1, 3, 2, -2}, 2);
    EXPECT_THAT(read(source, cursor, 8), ElementsAre(2, 0));

    float left[] = {1, 2}, right[] = {3, 6}, *planar[] = {left, right};
    source.write({.planar = planar, .channels = 2, .frames = 2});
    EXPECT_THAT(read(source, cursor, 8), ElementsAre(2, 4));

    AudioBuffer larger;
    larger.silence(4, 8);
    larger.channel(1)[0] = larger.channel(2)[0] = 5;
    // Both inputs are set, and the buffer wins: the planar samples would give (1 + 3) ÷ 2 = 2.
    source.write({.buffer = &larger, .planar = planar, .channels = 2, .frames = 1});
    EXPECT_THAT(read(source, cursor, 8), ElementsAre(2.5f));

    // A single bad sample, here in the last frame, silences the whole block.
    for (const float bad : {NAN, INFINITY}) {
        write(source, {1, 1, 1, 1, 1, bad}, 2);
        EXPECT_THAT(read(source, cursor, 8), ElementsAre(0, 0, 0));
    }
}

TEST(SourceRenderState, GivesEachBlockToEachCursorOnce) {
    SourceRenderState source(1);
    auto first = source.newCursor();
    for (int i = 0; i < 3; ++i) EXPECT_THAT(read(source, first, 2), IsEmpty());

    write(source, {1, 2, 3, 4, 5});
    EXPECT_THAT(read(source, first, 2), ElementsAre(1, 2));
    auto second = source.newCursor();
    EXPECT_THAT(read(source, second, 2), ElementsAre(3, 4)) << "it starts where the block is";
    EXPECT_THAT(read(source, first, 8), ElementsAre(3, 4, 5));
    EXPECT_THAT(read(source, first, 8), IsEmpty());
    auto third = source.newCursor();
    EXPECT_THAT(read(source, third, 8), IsEmpty()) << "it waits for the next block";

    write(source, {0, 0, 0, 0, 0, 0});
    write(source, {6, 7, 8, 9, 10, 11});
    EXPECT_THAT(read(source, third, 1), ElementsAre(6));
    // It had stopped at index 4 of the first block and missed the next one entirely. Index 4 of
    // the newest block is 10.
    EXPECT_THAT(read(source, second, 1), ElementsAre(10)) << "overtaken, it keeps its position";

    write(source, {12, 13});
    EXPECT_THAT(read(source, second, 8), IsEmpty()) << "the block ends before its position";
    write(source, {14});
    // Having found nothing at its position, the cursor starts the following block from the
    // beginning.
    EXPECT_THAT(read(source, second, 8), ElementsAre(14));

    write(source, {15});
    source.dropBlock();
    EXPECT_THAT(read(source, first, 8), IsEmpty());
}

TEST(SourceRenderState, TellsTheLastSampleBeforeThoseThatItReads) {
    SourceRenderState source(1);
    write(source, {1, 2, 3});
    auto cursor = source.newCursor();
    // Before the first block there was silence, hence 0. Within a block it is the sample read
    // last, and at the start of the next block the end of the one before, here 3.
    EXPECT_EQ(source.read(cursor, 2).before, 0);
    EXPECT_EQ(source.read(cursor, 1).before, 2);
    write(source, {4, 5});
    cursor = source.newCursor();
    EXPECT_EQ(source.read(cursor, 2).before, 3);
    // A dropped block breaks the sequence, so the next one follows silence again.
    source.dropBlock();
    write(source, {10});
    EXPECT_EQ(source.read(cursor, 1).before, 0);
}

TEST(SourceRenderState, StartsANewCursorInMidBlockOnlyToKeepStepWithAnother) {
    for (const size_t otherPairs : {0, 1}) {
        SourceRenderState source(1);
        auto before = source.newCursor();
        write(source, {1, 2, 3});
        read(source, before, 2);
        // Two of three frames have been read by now. With another pair on the source, the new
        // cursor joins at index 2 of the next block, which is 6; alone, it starts at 4.
        source.pairCount = otherPairs;
        auto cursor = source.newCursor();
        write(source, {4, 5, 6});
        EXPECT_THAT(read(source, cursor, 1), ElementsAre(otherPairs ? 6 : 4));
    }
}

} // namespace
