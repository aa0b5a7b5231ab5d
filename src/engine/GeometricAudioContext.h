#pragma once

#include <atomic>

#include "engine/AudioContext.h"
#include "engine/AudioListener.h"
#include "engine/AudioObject.h"
#include "engine/AudioScene.h"
#include "engine/AudioSource.h"
#include "engine/IRJobs.h"
#include "engine/IndirectTracing.h"
#include "engine/InternalSettings.h"
#include "engine/MeshPreprocessor.h"
#include "engine/ObjectPool.h"
#include "engine/SceneConverter.h"
#include "engine/Workers.h"
#include "render/Renderer.h"

namespace qeva {

/// The propagation engine: it owns the application's objects and updates its scenes.
///
/// It is the one place that knows all others. Each group of operations has a file of its own; the
/// stages of an update follow each other in SceneUpdate.cpp.
class GeometricAudioContext final : public AudioContext {
public:
    /// Without a configuration it has the defaults.
    explicit GeometricAudioContext(const qevAudioContextConfiguration* configuration = nullptr);
    /// Waits for running updates.
    ~GeometricAudioContext() override;

    // UpdateScheduling.cpp
    bool update(float dt, AudioScene* scene) override;
    bool updateAsync(float dt, AudioScene* scene) override;
    void finishUpdate(AudioScene* scene) override;
    void keepPairsReady(const AudioListener& listener, size_t count) override;

    // AudioStreams.cpp
    bool readWriteSourceAudio(const WeakAudioBuffer& input, WeakAudioBuffer& output) override;
    bool writeSourceAudio(const WeakAudioBuffer* buffers, size_t count) override;
    bool readListenerAudio(WeakAudioBuffer* buffers, size_t count) override;
    void forgetSound() override;

    // RayQueries.cpp
    bool traceRayFirstHit(const AudioScene* scene, math::GeometryRay& ray) const override;
    bool traceRayAnyHit(const AudioScene* scene, math::GeometryRay& ray) const override;
    AudioMaterial* getRayMaterial(const AudioScene* scene,
                                  const math::GeometryRay& ray) const override;
    AudioMaterial* getRayInternalMaterial(const AudioScene* scene,
                                          const math::GeometryRay& ray) const override;

    // ObjectLifetimes.cpp
    size_t getSceneCount() const override;
    AudioScene* createScene(const qevAudioSceneConfiguration* configuration) override;
    bool destroyScene(AudioScene* scene) override;
    size_t getSourceCount() const override;
    AudioSource* createSource(const qevAudioSourceConfiguration* configuration) override;
    bool destroySource(AudioSource* source) override;
    bool resetSource(AudioSource* source) override;
    size_t getListenerCount() const override;
    AudioListener* createListener(const qevAudioListenerConfiguration* configuration) override;
    bool destroyListener(AudioListener* listener) override;
    size_t getObjectCount() const override;
    AudioObject* createObject(const qevAudioObjectConfiguration* configuration) override;
    bool destroyObject(AudioObject* object) override;
    size_t getGeometryCount() const override;
    AudioGeometry* createGeometry(AudioGeometry::Type type) override;
    bool destroyGeometry(AudioGeometry* geometry) override;
    size_t getMaterialCount() const override;
    AudioMaterial* createMaterial() override;
    bool destroyMaterial(AudioMaterial* material) override;
    Mutex& getMaterialLock() const override { return poolLock_; }

    // DirectSound.cpp
    void traceSourceDirectIR(const AudioScene& scene, AudioSource& source,
                             const AudioListener& listener) override;
    bool getSourceDirectIR(const AudioSource* source, const AudioListener* listener,
                           qevAudioSourceDirectIR* directIR) const override;
    /// Traces the direct sound of the caller's copy again.
    void traceDirectPaths(Scene& scene);
    /// What that would find of a source that has no pair with the listener yet.
    static float traceDirectEnergy(const PropagationScene& copy,
                                   const PropagationListener& listener,
                                   const PropagationSource& source);

    // GeometricAudioContext.cpp
    bool getProperty(qevAudioContextProperty property, float* value) const override;
    bool setProperty(qevAudioContextProperty property, float value) override;
    void setSampleRate(float rate) override;
    bool getFrequencyBandCenters(float* centers, size_t capacity) const override;
    uint64_t getThreadAffinity() const override;
    bool setThreadAffinity(uint64_t mask) override;
    Flags getFlags() const override;
    bool setFlags(Flags flags) override;

    Renderer& renderer() { return renderer_; }

private:
    /// Makes or frees one render pair after the other. Updates go first.
    struct PairKeeper final : ThreadPool::Job {
        explicit PairKeeper(GeometricAudioContext& context) : context(context) { priority = 0.0f; }
        void execute() override;

        GeometricAudioContext& context;
        std::atomic<bool> isQueued = false;
    };

    friend SceneUpdateJob;
    friend GeometryAsyncDeleter;

    bool updateScenes(AudioScene* scene, float dt, bool inBackground);
    void runAfterUpdates(ThreadPool::Job& job);

    // SceneUpdate.cpp
    void updateScene(GeometricAudioScene& scene, float dt, bool inBackground);
    void updateSceneSync(Scene& scene, float dt, bool full);
    void updateSceneAsync(Scene& scene);

    // DirectSound.cpp
    void tracePathsSync(Scene& scene, bool full);
    void dropDirectIRs(const GeometricAudioListener& listener);

    void deleteGeometry(AudioGeometry& geometry);
    GeometricAudioMaterial makeDefaultMaterial();

    InternalSettings settings_;
    Crossover crossover_;

    // Whoever needs several of these takes them in this order.
    Mutex updateLock_; ///< held by a background half, and to change what it reads
    Mutex renderLock_; ///< held while sound is rendered, and to change what that reads
    /// Held to create, destroy and find objects, to edit and convert materials, and to reach a
    /// mesh's content. Never for long: it is free for the audio thread.
    mutable Mutex poolLock_;
    /// Held to store or read one of the sources' `directIRs`: two scenes may trace a source at
    /// once.
    mutable Mutex directIRLock_;

    ObjectPool<GeometricAudioScene, 1> scenes_{poolLock_};
    ObjectPool<GeometricAudioSource, 3> sources_{poolLock_};
    ObjectPool<GeometricAudioListener, 1> listeners_{poolLock_};
    ObjectPool<GeometricAudioObject, 3> objects_{poolLock_};
    ObjectPool<GeometricAudioMesh, 3> meshes_{poolLock_};
    ObjectPool<GeometricAudioSphere, 3> spheres_{poolLock_};
    ObjectPool<GeometricAudioMaterial, 3> materials_{poolLock_};
    GeometricAudioMaterial defaultMaterial_ = makeDefaultMaterial(); ///< what spheres are made of
    MeshPreprocessor meshPreprocessor_{settings_, poolLock_, materials_};
    SceneConverter converter_{settings_, poolLock_, meshPreprocessor_, materials_,
                              defaultMaterial_};
    Renderer renderer_{settings_.bands, settings_.directSHOrder, settings_.reverbSHOrder,
                       renderLock_, poolLock_};
    PairKeeper pairKeeper_{*this};
    Atomic<uint32_t> lastSourceID_;
    Atomic<uint32_t> lastListenerID_;

    Atomic<uint64_t> threadAffinity_ = ~uint64_t(0);

    // The last members: their threads end before the others go.
    Workers workers_;
    IndirectTracing indirectTracing_{workers_};
    IRJobs irJobs_{renderer_, crossover_, workers_};
    /// Background halves, deletions, and render pairs that come and go, in turn.
    ThreadPool updatePool_{"QEVA Update"};
};

} // namespace qeva
