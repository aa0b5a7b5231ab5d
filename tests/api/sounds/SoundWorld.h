#pragma once

#include <gmock/gmock.h>

#include <vector>

#include "qevAudio.h"

/// A context that plays sounds, as an application has it.
struct SoundWorld {
    static constexpr int rate = 48000;

    explicit SoundWorld(uint32_t blockLength = 1024, uint32_t sounds = 4)
        : blockLength(int(blockLength)), left(blockLength), right(blockLength) {
        const qevAudioSpatializerContextConfiguration configuration{sizeof configuration, sounds,
                                                                    rate, blockLength};
        EXPECT_EQ(qevAudio_CreateContext(&context, &configuration, 0), qevAudioSuccess);
    }
    ~SoundWorld() { qevAudio_DestroyContext(context); }
    SoundWorld(const SoundWorld&) = delete;
    SoundWorld& operator=(const SoundWorld&) = delete;

    void enable(int32_t feature) { qevAudio_Enable(context, feature, 1); }

    /// Renders a block of a sound, or of its tail, into `left` and `right`. Returns the status.
    uint32_t render(int32_t sound, const float* input) {
        uint32_t status = 0;
        EXPECT_EQ(qevAudio_SpatializeMonoSourceLR(context, sound, &status, left.data(),
                                                  right.data(), input),
                  qevAudioSuccess);
        return status;
    }
    /// Adds the shared reverb to them.
    uint32_t mixIn(const float* ambisonic = nullptr) {
        uint32_t status = 0;
        EXPECT_EQ(qevAudio_MixInSharedReverbAndAmbiLR(context, ambisonic, &status, left.data(),
                                                      right.data()),
                  qevAudioSuccess);
        return status;
    }

    qevAudioContext_* context = nullptr;
    const int blockLength;
    std::vector<float> left, right;
};
