/*
 * Writes and reads sound on one thread while the main thread updates the scene, lets the responses
 * grow, moves the listener and changes its HRTF. The audio thread counts blocks that are not
 * finite or too quiet. An atomic block count keeps the two in step, so that sound is rendered
 * while updates are under way.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "engine/HeardScene.h"
#include "ir/PairResponse.h"

using namespace qeva;
using namespace signals;

TEST(HearingByConvolution, GoesOnWhileResponsesAreBuiltAndTheHRTFChanges) {
    HeardScene s;
    s.setFlag(qevAudioContextFlag_PartitionedIR, true);
    // Keeps the five sources in pairs of their own, which are counted at the end.
    s.setFlag(qevAudioContextFlag_SourceClustering, false);
    s.setProperty(qevAudioContextProperty_ThreadCount, 4);
    s.setProperty(qevAudioContextProperty_QualityScale, 0.02f);
    s.addMesh(meshes::box({-4, -2, -4}, {4, 2, 4}), meshes::material(s.context, 0.6f, 0.5f));
    auto* listener = s.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
    std::vector<GeometricAudioSource*> sources;
    // The radii alternate between 0 and 0.3, so that interpolated responses and responses in
    // harmonics are both built.
    for (int i = 0; i < 5; ++i)
        sources.push_back(s.addSource({float(i) - 2, 0, -2}, i % 2 ? 0.3f : 0.0f));

    qevAudioHRTF longHRTF;
    qevAudio_CreateHRTF(s.context, &longHRTF);
    *longHRTF = impulseSet(2048, {20, 30});
    s.setFlag(qevAudioContextFlag_IndirectPaths, false);
    s.update();

    std::atomic<size_t> blocks = 0;
    std::atomic<bool> isDone = false;
    // Needs no atomic, because the main thread reads it after the join.
    size_t badBlocks = 0;
    std::thread audio([&] {
        constexpr size_t frames = 480;
        for (unsigned seed = 1; !isDone;) {
            for (auto* source : sources)
                qevAudio_SourceWriteInterleaved(source, 1, frames, noise(frames, seed++).data());
            Samples output(2 * frames);
            qevAudio_ListenerReadInterleaved(listener, 2, frames, output.data());
            // The first two wait for the travel time and the convolution.
            const double heard = energy(output);
            badBlocks += !std::isfinite(heard) || (blocks >= 2 && heard < 1);
            ++blocks;
            blocks.notify_all();
            std::this_thread::yield();
        }
    });

    for (int step = 0; step < 24; ++step) {
        // The responses grow from the direct sound to the whole room while they play.
        if (step == 4) s.setFlag(qevAudioContextFlag_IndirectPaths, true);
        if (step == 12) qevAudio_ListenerSetHRTF(listener, longHRTF);
        listener->transform.translation = {0, 0, 0.02f * float(step)};
        qevAudio_SceneUpdateAsync(s.scene, 0.05f);
        qevAudio_SceneUpdateAsync(s.scene, 0.0f); // mostly a light refresh
        // Reads the count and sleeps until it has changed, so a block is completed between the
        // start of the updates and the end of the step.
        blocks.wait(blocks);
        s.context->finishUpdate(s.scene);
    }
    isDone = true;
    audio.join();

    EXPECT_EQ(badBlocks, 0u);
    size_t convolved = 0;
    for (const auto& pair : s.renderState(listener).renderPairs) convolved += pair->isConvolved();
    EXPECT_EQ(convolved, 5u);
    // The listener has to let go of the HRTF before it is destroyed.
    qevAudio_ListenerSetHRTF(listener, nullptr);
    qevAudio_DestroyHRTF(longHRTF);
}
