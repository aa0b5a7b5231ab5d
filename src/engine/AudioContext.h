#pragma once

#include "qevAudio.h"
#include "scene/AudioGeometry.h"

namespace qeva {

class Mutex;
struct WeakAudioBuffer;
namespace math {
struct GeometryRay;
}

/// All that the exported functions ask of the propagation engine.
///
/// Objects are created and destroyed through their context. A call with an object of another
/// context returns false or null and does nothing, unless it says otherwise.
class AudioContext {
public:
    using Flags = uint32_t;

    virtual ~AudioContext() = default;

    /// Without a scene these concern all scenes. `dt` is the time since the last call in seconds:
    /// a negative one counts as 0, and one that isn't finite is refused.
    virtual bool update(float dt, AudioScene* scene) = 0;
    virtual bool updateAsync(float dt, AudioScene* scene) = 0;
    /// A scene of another context is passed on to that one. Without a scene it also waits until
    /// destroyed geometry is gone and render pairs are ready.
    virtual void finishUpdate(AudioScene* scene) = 0;
    /// Lets the background keep so many render pairs ready for sources that start, and unless that
    /// is 0, free those that have rung out. For callers that update scenes on the audio thread:
    /// after each update, and in silence.
    virtual void keepPairsReady(const AudioListener& listener, size_t count) = 0;

    /// The owner of a buffer is its source or listener.
    virtual bool readWriteSourceAudio(const WeakAudioBuffer& input, WeakAudioBuffer& output) = 0;
    virtual bool writeSourceAudio(const WeakAudioBuffer* buffers, size_t count) = 0;
    virtual bool readListenerAudio(WeakAudioBuffer* buffers, size_t count) = 0;
    /// For a pause in the reads, after which nothing old shall be heard: forgets the sources'
    /// blocks and all that rings in the listeners' pairs. What was traced stays.
    virtual void forgetSound() = 0;

    /// Both return whether the ray hits anything.
    virtual bool traceRayFirstHit(const AudioScene* scene, math::GeometryRay& ray) const = 0;
    virtual bool traceRayAnyHit(const AudioScene* scene, math::GeometryRay& ray) const = 0;
    /// Of the surface that a ray hit: the application's material, or the one in bands that the
    /// engine made of it.
    virtual AudioMaterial* getRayMaterial(const AudioScene* scene,
                                          const math::GeometryRay& ray) const = 0;
    virtual AudioMaterial* getRayInternalMaterial(const AudioScene* scene,
                                                  const math::GeometryRay& ray) const = 0;

    virtual size_t getSceneCount() const = 0;
    virtual AudioScene* createScene(const qevAudioSceneConfiguration* configuration) = 0;
    virtual bool destroyScene(AudioScene* scene) = 0;

    virtual size_t getSourceCount() const = 0;
    virtual AudioSource* createSource(const qevAudioSourceConfiguration* configuration) = 0;
    virtual bool destroySource(AudioSource* source) = 0;
    /// Makes it another source, for whatever remembers sources.
    virtual bool resetSource(AudioSource* source) = 0;
    /// Traces the direct sound of one source alone, from where it is now to the listener of the
    /// scene's last update. `getSourceDirectIR` then tells of that.
    virtual void traceSourceDirectIR(const AudioScene& scene, AudioSource& source,
                                     const AudioListener& listener) = 0;
    virtual bool getSourceDirectIR(const AudioSource* source, const AudioListener* listener,
                                   qevAudioSourceDirectIR* directIR) const = 0;

    virtual size_t getListenerCount() const = 0;
    virtual AudioListener* createListener(const qevAudioListenerConfiguration* configuration) = 0;
    virtual bool destroyListener(AudioListener* listener) = 0;

    virtual size_t getObjectCount() const = 0;
    virtual AudioObject* createObject(const qevAudioObjectConfiguration* configuration) = 0;
    virtual bool destroyObject(AudioObject* object) = 0;

    virtual size_t getGeometryCount() const = 0;
    /// Null for an unknown type.
    virtual AudioGeometry* createGeometry(AudioGeometry::Type type) = 0;
    /// The geometry lives on until the updates that were queued before have finished.
    virtual bool destroyGeometry(AudioGeometry* geometry) = 0;

    virtual size_t getMaterialCount() const = 0;
    virtual AudioMaterial* createMaterial() = 0;
    virtual bool destroyMaterial(AudioMaterial* material) = 0;
    /// Hold it to read or edit the spectra of a material: an update may be converting them.
    virtual Mutex& getMaterialLock() const = 0;

    virtual bool getProperty(qevAudioContextProperty property, float* value) const = 0;
    virtual bool setProperty(qevAudioContextProperty property, float value) = 0;
    virtual void setSampleRate(float rate) = 0;
    virtual bool getFrequencyBandCenters(float* centers, size_t capacity) const = 0;
    virtual uint64_t getThreadAffinity() const = 0;
    virtual bool setThreadAffinity(uint64_t mask) = 0;
    virtual Flags getFlags() const = 0;
    virtual bool setFlags(Flags flags) = 0;
};

} // namespace qeva
