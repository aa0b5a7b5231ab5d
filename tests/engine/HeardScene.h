#pragma once

#include "engine/TestScene.h"
#include "render/Signals.h"

/// A scene at 48 kHz whose pairs are all parametric, heard through the exported functions.
struct HeardScene : TestScene {
    static constexpr size_t blockFrames = 480;

    explicit HeardScene(uint32_t flagsToClear = 0) : TestScene(parametric(flagsToClear)) {}

    static qevAudioContextConfiguration parametric(uint32_t flagsToClear) {
        qevAudioContextConfiguration configuration = repeatable();
        configuration.sampleRate = uint64_t(signals::rate);
        configuration.flags &= ~(qevAudioContextFlag_PartitionedIR | flagsToClear);
        return configuration;
    }

    /// Writes the sound to the source, if there is one, and reads the listener, block by block.
    /// Returns the listener's channels.
    static std::vector<signals::Samples> play(qevAudioSource source, qevAudioListener listener,
                                              const signals::Samples& sound,
                                              size_t block = blockFrames) {
        std::vector<signals::Samples> heard(listener->layout.channelCount(),
                                            signals::Samples(sound.size()));
        std::vector<float*> channels(heard.size());
        for (size_t first = 0; first < sound.size(); first += block) {
            const size_t frames = std::min(block, sound.size() - first);
            for (size_t c = 0; c < heard.size(); ++c) channels[c] = &heard[c][first];
            qevAudioBuffer output{heard.size(), frames, nullptr, channels.data()};
            if (source) qevAudio_SourceWriteInterleaved(source, 1, frames, &sound[first]);
            EXPECT_EQ(qevAudio_ListenerRead(listener, &output), qevAudioSuccess);
        }
        return heard;
    }

    /// That of the last full update, as if it had run until now. It has traced the places from
    /// before `refreshLightly`.
    void endBackgroundHalf() {
        renderer().updateAsync(asyncCopy());
        renderer().endAsyncUpdate();
    }

    qeva::Renderer& renderer() {
        return static_cast<qeva::GeometricAudioContext*>(context)->renderer();
    }
    qeva::ListenerRenderState& renderState(const qeva::GeometricAudioListener* listener) {
        return *renderer().findListener(listener->renderState);
    }
};
