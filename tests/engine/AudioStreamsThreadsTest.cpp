#include <gmock/gmock.h>

#include <atomic>
#include <barrier>
#include <mutex>
#include <thread>

#include "engine/HeardScene.h"

using namespace qeva;
using namespace signals;

namespace {

/// Keeps a background half waiting in its first ray.
struct Gate {
    static void trace(const void* gate, qevAudioRay*) { static_cast<const Gate*>(gate)->pass(); }
    void pass() const {
        if (std::this_thread::get_id() != caller) isClosed.wait(true);
    }
    void setClosed(bool closed) {
        isClosed = closed;
        isClosed.notify_all();
    }

    const std::thread::id caller = std::this_thread::get_id();
    std::atomic<bool> isClosed = false;
};

TEST(Hearing, GoesOnWhileSourcesComeAndGoAndTheBackgroundHalfIsHeld) {
    Gate gate;
    const qevAudioSceneConfiguration rays{
        Gate::trace, Gate::trace, [](const qevAudioRay*) { return qevAudioMaterial(); }, &gate};
    qevAudioContextConfiguration configuration = HeardScene::parametric(0);
    configuration.flags |= qevAudioContextFlag_PartitionedIR;
    configuration.directSHOrder = configuration.reverbSHOrder = 0;
    configuration.sampleRate = 2000; // what counts here are the steps, not the samples
    TestScene s(configuration, &rays);
    s.setProperty(qevAudioContextProperty_QualityScale, 0.01f);
    auto* listener = s.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);

    // The application's own lock: it must not write a source that it has destroyed.
    std::mutex sourcesLock;
    std::vector<GeometricAudioSource*> sources;
    // In each step one thread renders 0.05 s of sound while the other updates.
    constexpr size_t steps = 1000;
    std::barrier nextStep(2);
    double heard = 0;
    std::thread audio([&] {
        const Samples sound = noise(100);
        for (size_t step = 0; step < steps; ++step) {
            {
                const std::lock_guard lock(sourcesLock);
                for (auto* source : sources)
                    qevAudio_SourceWriteInterleaved(source, 1, sound.size(), sound.data());
            }
            Samples output(2 * sound.size());
            qevAudio_ListenerReadInterleaved(listener, 2, sound.size(), output.data());
            heard += energy(output);
            nextStep.arrive_and_wait();
        }
    });

    auto& renderer = static_cast<GeometricAudioContext*>(s.context)->renderer();
    const ListenerRenderState& state = *renderer.findListener(listener->renderState);
    uint32_t mostPairs = 0;
    for (size_t step = 0; step < steps; ++step) {
        if (step == 100 || step == 140) gate.setClosed(step == 100); // for 2 s
        if (step % 10 == 0 && !gate.isClosed) s.context->finishUpdate(s.scene);

        auto* added = s.addSource({float(step % 9) - 4, 1, float(step % 5)});
        GeometricAudioSource* removed = nullptr;
        {
            const std::lock_guard lock(sourcesLock);
            sources.push_back(added);
            if (sources.size() > 8) {
                removed = sources.front();
                sources.erase(sources.begin());
            }
        }
        if (removed) {
            qevAudio_SceneRemoveSource(s.scene, removed);
            qevAudio_DestroySource(removed);
        }
        if (step % 7 == 0) s.context->resetSource(sources.front());
        s.context->updateAsync(0.05f, s.scene);
        nextStep.arrive_and_wait();
        if (step > 300) mostPairs = std::max(mostPairs, state.renderPairs.size());
    }
    audio.join();

    EXPECT_TRUE(heard > 0 && std::isfinite(heard));
    EXPECT_LT(mostPairs, 100u) << "eight sound, and the others ring out for at most 1.2 s";
    qevAudio_SceneRemoveListener(s.scene, listener);
    qevAudio_DestroyListener(listener);
}

} // namespace
