#pragma once

#include "api/Meshes.h"
#include "engine/GeometricAudioContext.h"

/// A context with one scene, and a way to the records behind it. What it creates is in the scene
/// and goes with the context; the handles it returns suit the exported functions, and their fields
/// may also be set directly.
struct TestScene {
    using Vector4 = qeva::math::Vector4;

    /// The defaults, except that a run repeats: fixed seeds, and a quality of 1.
    static qevAudioContextConfiguration repeatable(uint64_t bands = 4, uint64_t directOrder = 3,
                                                   uint64_t reverbOrder = 1) {
        qevAudioContextConfiguration configuration = qeva::InternalSettings::defaults;
        configuration.flags |= qevAudioContextFlag_FixedRandomSeed;
        configuration.flags &= ~qevAudioContextFlag_AdaptiveQuality;
        configuration.frequencyBandCount = bands;
        configuration.directSHOrder = directOrder;
        configuration.reverbSHOrder = reverbOrder;
        return configuration;
    }

    explicit TestScene(const qevAudioContextConfiguration& configuration = repeatable(),
                       const qevAudioSceneConfiguration* rays = nullptr) {
        qevAudio_CreateContext2(&context, &configuration);
        qevAudio_CreateScene(context, &scene, rays);
    }
    ~TestScene() { qevAudio_DestroyContext2(context); }
    TestScene(const TestScene&) = delete;

    void setFlag(uint32_t flags, bool on) { qevAudio_ContextSetFlag(context, flags, on); }
    void setProperty(qevAudioContextProperty property, float value) {
        qevAudio_ContextSetPropertyf(context, property, value);
    }
    /// Air without damping, c = 343 m/s and ρc = 400: for numbers worked out on paper.
    void useIdealAir() { scene->medium = {343, 400.0f / 343, qeva::AudioSpectrum(0.0f)}; }

    qeva::GeometricAudioSource* addSource(Vector4 position = {}, float radius = 0) {
        return static_cast<qeva::GeometricAudioSource*>(
            add(scene->sources, context->createSource(nullptr), position, radius));
    }
    /// A binaural one costs its first update the conversion of an HRTF.
    qeva::GeometricAudioListener* addListener(
        Vector4 position = {}, float radius = 0,
        uint32_t layout = qevAudioChannelLayout_SphericalHarmonics, uint64_t channels = 4) {
        const qevAudioListenerConfiguration configuration{qeva::AudioListener::defaults.flags, 0,
                                                          layout, 0, channels};
        return static_cast<qeva::GeometricAudioListener*>(
            add(scene->listeners, context->createListener(&configuration), position, radius));
    }
    qevAudioObject addObject(qevAudioGeometry geometry, Vector4 position = {}) {
        const qevAudioObject object = meshes::addObject(context, scene, geometry);
        object->transform.translation = position;
        return object;
    }
    /// An object with a mesh of its own: `addMesh(meshes::box(…), meshes::material(context, …))`.
    qevAudioObject addMesh(const meshes::Faces& faces, qevAudioMaterial material = nullptr) {
        return addObject(meshes::mesh(context, faces, material));
    }

    /// Both halves, on this thread.
    void update(float seconds = 0.05f) { context->update(seconds, scene); }
    /// What an update does while the last one's background half still runs.
    void refreshLightly(float seconds = 0) {
        context->finishUpdate(scene);
        internal().isUpdating = true;
        context->updateAsync(seconds, scene);
        internal().isUpdating = false;
    }

    qeva::Scene& internal() { return *static_cast<qeva::GeometricAudioScene*>(scene)->internal; }
    qeva::PropagationScene& syncCopy() { return internal().syncCopy; }
    qeva::PropagationScene& asyncCopy() { return internal().asyncCopy; }

    qevAudioPropagationContext context = nullptr;
    qevAudioScene scene = nullptr;

private:
    template <typename Transducer>
    static Transducer* add(qeva::ArrayList<Transducer*>& list, Transducer* transducer,
                           Vector4 position, float radius) {
        transducer->transform.translation = position;
        transducer->radius = radius;
        list.addNew(transducer);
        return transducer;
    }
};
