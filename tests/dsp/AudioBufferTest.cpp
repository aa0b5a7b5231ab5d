/*
 * Checks when AudioBuffer allocates and which samples WeakAudioBuffer silences, with interleaved,
 * planar or AudioBuffer memory behind it.
 */
#include "dsp/AudioBuffer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "dsp/WeakAudioBuffer.h"
#include "platform/CountingAllocator.h"

namespace {

using qeva::AudioBuffer;
using qeva::WeakAudioBuffer;
using testing::ElementsAre;

TEST(AudioBuffer, AllocatesOnlyForItsLargestBlock) {
    CountingAllocator counting;
    AudioBuffer buffer;
    buffer.resize(2, 1024);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(buffer.channel(0)) % 256, 0u);
    buffer.resize(1, 256);
    // 8 × 256 samples are just the 2 × 1024 of the first block, so they fit. Channels are packed
    // by the current number of frames, which puts channel 7 at sample 1792.
    buffer.resize(8, 256);
    EXPECT_EQ(buffer.channel(7), buffer.channel(0) + 7 * 256);
    EXPECT_EQ(counting.allocations, 1u);
    buffer.resize(9, 256);
    EXPECT_EQ(counting.allocations, 2u);
    EXPECT_EQ(buffer.capacity(), 9u * 256);
}

TEST(WeakAudioBuffer, SilencesItsOwnPartOfTheCallersMemory) {
    AudioBuffer buffer;
    buffer.resize(3, 2);
    std::fill_n(buffer.channel(0), 6, 1.0f);
    WeakAudioBuffer{.buffer = &buffer, .channels = 2, .frames = 1}.silence();
    // Channels are 2 samples apart, so one frame of two channels is samples 0 and 2. channel(3)
    // serves as the end of the range.
    EXPECT_THAT(std::vector(buffer.channel(0), buffer.channel(3)), ElementsAre(0, 1, 0, 1, 1, 1));

    std::vector<float> samples(5, 1.0f);
    WeakAudioBuffer{.interleaved = samples.data(), .channels = 2, .frames = 2}.silence();
    EXPECT_THAT(samples, ElementsAre(0, 0, 0, 0, 1));

    samples.assign(5, 1.0f);
    // The channels are samples 3 to 4 and 0 to 1, which leaves sample 2 as it was.
    float* planar[] = {&samples[3], &samples[0]};
    WeakAudioBuffer{.planar = planar, .channels = 2, .frames = 2}.silence();
    EXPECT_THAT(samples, ElementsAre(0, 0, 1, 0, 0));

    float both[] = {1.0f};
    WeakAudioBuffer{.interleaved = both, .planar = planar, .channels = 1, .frames = 1}.silence();
    EXPECT_EQ(both[0], 0) << "what the caller hears when it gives both";
}

} // namespace
