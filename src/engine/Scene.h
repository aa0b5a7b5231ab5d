#pragma once

#include "engine/InternalSettings.h"
#include "platform/ThreadPool.h"
#include "platform/Time.h"

namespace qeva {

class GeometricAudioContext;
struct Scene;

/// The part of a scene's update that runs on the engine's thread.
class SceneUpdateJob : public ThreadPool::Job {
public:
    SceneUpdateJob(GeometricAudioContext& context, Scene& scene);
    void execute() override;

private:
    GeometricAudioContext& context_;
    Scene& scene_;
};

/// What the engine keeps of a scene from one update to the next. Tracing, impulse responses and
/// rendering work on this and never on the application's objects.
struct Scene {
    Scene(GeometricAudioContext& context, const qevAudioSceneConfiguration* configuration);

    /// Of the last update that was started.
    UpdateSettings settings;
    /// What that update fills; null when the application doesn't ask for results.
    AudioSceneResultSet* results = nullptr;

    /// The application's way to trace rays; all null when it leaves that to the engine.
    qevAudioSceneConfiguration rays{};

    /// From the start of an update's second half to its end.
    Atomic<bool> isUpdating = false;
    SceneUpdateJob updateJob;
    ThreadPool::Deadline updateDeadline;
};

} // namespace qeva
