/*
 * Checks that sound is rendered without a break while sources, listeners and settings change and
 * scenes are updated. Where two threads run, one renders and the other changes the state. In the
 * long tests a barrier keeps them in step, so that sound time and update time advance together.
 * The gate holds the background half of an update inside a ray callback, and must be opened before
 * anything waits for that half.
 */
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
        // The thread that made the gate runs straight through, since nobody else would open it.
        // Any other thread sleeps here until the value is no longer true, and passes at once when
        // the gate is open.
        if (std::this_thread::get_id() != caller) isClosed.wait(true);
    }
    void setClosed(bool closed) {
        isClosed = closed;
        // Storing the value alone could leave a waiting thread asleep; it takes a notification to
        // wake it.
        isClosed.notify_all();
    }

    // Fixed at construction, so the gate has to be made on the thread that starts the updates.
    const std::thread::id caller = std::this_thread::get_id();
    std::atomic<bool> isClosed = false;
    /// For a scene in which they hit nothing.
    const qevAudioSceneConfiguration rays{
        trace, trace, [](const qevAudioRay*) { return qevAudioMaterial(); }, this};
};

// Compares the level of a source heard while the background half is held with its level once all
// has settled. In the first round the source is there before the update begins. In the second it
// arrives while an earlier update is already held, so the running background half began without
// it.
TEST(Hearing, ANewSourceIsHeardWhileTheBackgroundHalfIsHeld) {
    // Level difference in decibels over 480 samples: 0 means equal energy, and 1 means about 1.26
    // times as much.
    const auto decibels = [](const Samples& heard, const Samples& settled, size_t first) {
        return 10 * std::log10(energy(std::span(heard).subspan(first, 480)) /
                               energy(std::span(settled).subspan(first, 480)));
    };
    for (const bool joinsInALightRefresh : {false, true}) {
        SCOPED_TRACE(joinsInALightRefresh);
        Gate gate;
        TestScene s(HeardScene::parametric(0), &gate.rays);
        s.setFlag(qevAudioContextFlag_PartitionedIR, true);
        auto* listener = s.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
        s.addSource({0, 0, 5});

        gate.setClosed(true);
        if (joinsInALightRefresh) qevAudio_SceneUpdateAsync(s.scene, 0.05f);
        auto* source = s.addSource({0, 0, -2});
        qevAudio_SceneUpdateAsync(s.scene, 0.05f);
        const auto hear = [&](const Samples& sound) {
            return HeardScene::play(source, listener, sound)[0];
        };
        const Samples earlyNoise = hear(noise(4800));
        EXPECT_TRUE(s.internal().isUpdating);
        // Has to come before the finish below: the background half could not end otherwise, and
        // the wait for it would last for ever.
        gate.setClosed(false);
        qevAudio_SceneFinishUpdate(s.scene);
        // The held update began without the source, so a further one has to take it in.
        if (joinsInALightRefresh) s.update();

        // The two direct sounds would cancel in a long cross-fade.
        const Samples earlySine = hear(sine(14400, 4000));
        // Silence lets earlier sound and transitions die away, so that what follows can serve as
        // the reference.
        hear(Samples(48000));
        const Samples settledSine = hear(sine(14400, 4000)), settledNoise = hear(noise(4800));
        for (size_t first = 960; first < 4800; first += 480)
            EXPECT_NEAR(decibels(earlyNoise, settledNoise, first), 0, 1) << first;
        for (size_t first = 4800; first < 14400; first += 480)
            EXPECT_NEAR(decibels(earlySine, settledSine, first), 0, 0.5) << first;
    }
}

TEST(Hearing, ASourceIsReadWhileTheGameChangesItsFlags) {
    HeardScene s(qevAudioContextFlag_IndirectPaths);
    auto* source = s.addSource({0, 0, -2});
    auto* listener = s.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
    qevAudio_SourceSetFlag(source, qevAudioSourceFlag_OwnOutput, true);
    s.update();

    // Declared after the scene, so it is joined before the scene goes.
    const std::jthread game([&] {
        for (int i = 0; i < 100; ++i)
            qevAudio_SourceSetFlag(source, qevAudioSourceFlag_Enabled, i % 2);
    });
    const Samples sound = noise(64);
    Samples output(2 * sound.size());
    for (int i = 0; i < 100; ++i)
        EXPECT_EQ(qevAudio_SourceReadWriteInterleaved(source, listener, 1, 2, sound.size(),
                                                      sound.data(), output.data()),
                  qevAudioSuccess);
}

TEST(Hearing, GoesOnWhileSourcesComeAndGoAndTheBackgroundHalfIsHeld) {
    Gate gate;
    qevAudioContextConfiguration configuration = HeardScene::parametric(0);
    configuration.flags |= qevAudioContextFlag_PartitionedIR;
    configuration.directSHOrder = configuration.reverbSHOrder = 0;
    configuration.sampleRate = 2000; // what counts here are the steps, not the samples
    TestScene s(configuration, &gate.rays);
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
        // 100 samples at a rate of 2000 are the 0.05 s by which each update advances.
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
        // Skipped while the gate is closed, in steps 100 to 130, because only this thread can open
        // it and would wait for ever. At step 140 the line above has already opened it.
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
        // Destroyed outside the lock, but only after it has left the list, so the audio thread no
        // longer finds it there.
        if (removed) {
            qevAudio_SceneRemoveSource(s.scene, removed);
            qevAudio_DestroySource(removed);
        }
        if (step % 7 == 0) s.context->resetSource(sources.front());
        s.context->updateAsync(0.05f, s.scene);
        nextStep.arrive_and_wait();
        // Counted well after the hold: from step 140 to step 300, what piled up has had 8 s to
        // ring out.
        if (step > 300) mostPairs = std::max(mostPairs, state.renderPairs.size());
    }
    // The sum is a plain number written by the audio thread, so it may be read only after the
    // join.
    audio.join();

    EXPECT_TRUE(heard > 0 && std::isfinite(heard));
    // One source is replaced per step, so 1.2 s of ringing are 24 steps, and about 8 + 24 = 32
    // pairs are expected.
    EXPECT_LT(mostPairs, 100u) << "eight sound, and the others ring out for at most 1.2 s";
    qevAudio_SceneRemoveListener(s.scene, listener);
    qevAudio_DestroyListener(listener);
}

/// No background half is waited for, so the listeners change scenes, and scenes and listeners go,
/// while those of their old scenes still build responses.
TEST(Hearing, GoesOnWhileListenersChangeScenesAndTheSampleRateChanges) {
    qevAudioContextConfiguration configuration = TestScene::repeatable(4, 0, 0);
    configuration.sampleRate = 4000;
    TestScene s(configuration);
    s.setProperty(qevAudioContextProperty_QualityScale, 0.01f);
    s.setProperty(qevAudioContextProperty_ListenerMaxPathSegments, 3);
    const qevAudioObject room = s.addMesh(meshes::box({-4, -2, -4}, {4, 2, 4}));
    const qevAudioSource sources[] = {s.addSource({1, 0, 0}), s.addSource({-2, 1, 3}),
                                      s.addSource({0, 0, -3})};
    qevAudio_SourceSetFlag(sources[0], qevAudioSourceFlag_OwnOutput, true);
    const qevAudioListener inBoth = s.addListener({}, 0, qevAudioChannelLayout_Binaural, 2);
    const qevAudioListener moving = s.addListener();

    // The second scene shares the room, the sources and one listener with the first. The moving
    // listener is left out, as it is in one scene at a time.
    const auto newScene = [&] {
        qevAudioScene scene;
        qevAudio_CreateScene(s.context, &scene, nullptr);
        qevAudio_SceneAddObject(scene, room);
        for (const qevAudioSource source : sources) qevAudio_SceneAddSource(scene, source);
        qevAudio_SceneAddListener(scene, inBoth);
        return scene;
    };
    qevAudioScene scenes[] = {s.scene, newScene()};

    constexpr size_t steps = 300;
    std::barrier nextStep(2);
    double heard[3] = {};
    std::thread audio([&] {
        const Samples sound = noise(200);
        for (size_t step = 0; step < steps; ++step) {
            Samples own(2 * sound.size()), ears(2 * sound.size()), field(4 * sound.size());
            qevAudio_SourceReadWriteInterleaved(sources[0], inBoth, 1, 2, sound.size(),
                                                sound.data(), own.data());
            for (const qevAudioSource source : {sources[1], sources[2]})
                qevAudio_SourceWriteInterleaved(source, 1, sound.size(), sound.data());
            qevAudio_ListenerReadInterleaved(inBoth, 2, sound.size(), ears.data());
            qevAudio_ListenerReadInterleaved(moving, 4, sound.size(), field.data());
            heard[0] += energy(own), heard[1] += energy(ears), heard[2] += energy(field);
            nextStep.arrive_and_wait();
        }
    });

    size_t home = 0; // of the moving listener
    for (size_t step = 0; step < steps; ++step) {
        if (step % 7 == 6) {
            qevAudio_SceneRemoveListener(scenes[home], moving);
            // The index flips between the two calls, so the listener leaves its old scene before
            // it enters the other.
            qevAudio_SceneAddListener(scenes[home ^= 1], moving);
        }
        if (step % 41 == 40 && home == 0)
            qevAudio_DestroyScene(std::exchange(scenes[1], newScene()));
        // The rate becomes 2050 at step 50, is given as 0 at 150 and becomes 2250 at 250. The
        // audio thread still sends 200 samples a step, so at 2050 a block lasts about 0.098 s
        // instead of 0.05 s.
        if (step % 100 == 50) qevAudio_SetSampleRate(s.context, step == 150 ? 0 : 2000 + step);
        if (step == 155) qevAudio_SetSampleRate(s.context, 4000);
        s.setFlag(qevAudioContextFlag_PartitionedIR, step % 30 < 20);

        const qevAudioListener passing = step % 5 == 0 ? s.addListener({2, 0, 0}) : nullptr;
        {
            // Joined at the closing brace, so both update calls have returned before a passing
            // listener is removed. Every third step it advances the other scene by 0.15 s, as much
            // as three steps of 0.05 s.
            std::jthread other;
            if (step % 3 == 0)
                other = std::jthread(qevAudio_SceneUpdateAsync, scenes[home ^ 1], 0.15f);
            qevAudio_SceneUpdateAsync(scenes[home], 0.05f);
        }
        if (passing) {
            qevAudio_SceneRemoveListener(s.scene, passing);
            qevAudio_DestroyListener(passing);
        }
        nextStep.arrive_and_wait();
    }
    audio.join();

    for (const double total : heard) EXPECT_TRUE(total > 0 && std::isfinite(total)) << total;
}

} // namespace
