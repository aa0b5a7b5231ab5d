#pragma once

#include "api/AudioProfiler.h"
#include "api/sounds/Playback.h"
#include "api/sounds/TracedScene.h"
#include "platform/RecursiveMutex.h"

#include <array>
#include <mutex>

/// Everything behind the calls on numbered sounds. They hold the mutex while they read or change
/// it.
struct qevAudioContext_ {
    qeva::RecursiveMutex mutex;

    QevHQ::HRTFContext shared; ///< The listener, the room, and the rate and length of blocks.
    RoomClock roomClock;
    TracedScene traced{roomClock};
    std::unique_ptr<Playback> playback; ///< Null until the context is initialised.

    float unitScale = 1.0f; ///< Metres in an application unit.

    /// By qevAudioEnable_*.
    std::array<bool, qevAudioEnable_GenericReverberation + 1> enabled = [] {
        std::array<bool, qevAudioEnable_GenericReverberation + 1> features{};
        features[qevAudioEnable_ReflectionJitter] = true;
        return features;
    }();

    /// Whether any feature is on that the mix-in plays.
    bool hasSharedReverb() const {
        return enabled[qevAudioEnable_EarlyReflections] ||
               enabled[qevAudioEnable_LateReverberation] ||
               enabled[qevAudioEnable_GenericReverberation];
    }

    int reflectionModel = qevAudioReflectionModel_Automatic;
    int reflectionBounceCount = 24;
    QevHQ::Room::Bands clutter{};

    /// Whether reflections and reverberation are traced through geometry instead of made for a box.
    bool isTracing() const {
        return reflectionModel == qevAudioReflectionModel_Propagation ||
               (reflectionModel == qevAudioReflectionModel_Automatic && traced.hasGeometry());
    }
    /// After a change of the model, the features or the number of geometries.
    void updateTracedPurpose() {
        using enum TracedScene::Purpose;
        traced.setPurpose(!isTracing() ? Rays : hasSharedReverb() ? Room : Occlusion);
    }

    /// Whether the application has put something into it that can't be had again from a new one:
    /// geometry, materials or a ray callback.
    bool holdsApplicationsWorld();

    /// Lets a room whose sound nobody has taken begin in silence.
    void forgetSharedReverb();

    /// Ends a frame that has been played.
    void startNextFrame() {
        playback->frame.startNext();
        traced.startNextFrame();
    }

    /// Lets the room follow the application's world and settings.
    void updateRoom(float seconds);

    AudioProfiler profiler;
    void reportToProfiler();

    struct PerformanceCounter {
        uint64_t calls = 0;
        uint64_t clocks = 0;
    };
    std::array<PerformanceCounter, 2> counters; ///< By qevAudioPerformanceCounter_*.
};
