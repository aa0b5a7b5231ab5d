#pragma once

#include "SoundWorld.h"
#include "api/Meshes.h"
#include "api/sounds/SoundContext.h"
#include "engine/AudioScene.h"

/// Sounds among geometry, in blocks of 512.
struct TracedWorld : SoundWorld {
    explicit TracedWorld(uint32_t sounds = 4) : SoundWorld(512, sounds) {
        // Or the number of rays would depend on the machine.
        qevAudio_ContextSetFlag(engine(), qevAudioContextFlag_AdaptiveQuality, false);
    }

    /// A square of 2 m, halfway to a sound that is 4 m ahead.
    static meshes::Faces wall() {
        return meshes::quad({-1, -1, -2}, {1, -1, -2}, {1, 1, -2}, {-1, 1, -2});
    }
    static meshes::Faces room() { return meshes::box({-4, -1.5f, -2.5f}, {4, 1.5f, 2.5f}); }

    qevAudioAudioGeometry* add(const meshes::Faces& faces, qevAudioMaterial material = nullptr) {
        qevAudioAudioGeometry* geometry = nullptr;
        EXPECT_EQ(qevAudio_CreateAudioGeometry(context, &geometry), qevAudioSuccess);
        EXPECT_EQ(
            meshes::uploadWith(qevAudio_AudioGeometryUploadMeshArrays, geometry, faces, material),
            qevAudioSuccess);
        return geometry;
    }

    qevAudioMaterial material(float absorption, float transmission = 0) {
        qevAudioMaterial made = nullptr;
        EXPECT_EQ(qevAudio_CreateAudioMaterial(context, &made), qevAudioSuccess);
        qevAudio_AudioMaterialSetFrequency(made, qevAudioMaterialProperty_Absorption, 1000,
                                           absorption);
        qevAudio_AudioMaterialSetFrequency(made, qevAudioMaterialProperty_Transmission, 1000,
                                           transmission);
        return made;
    }

    static qevAudioResult moveSideways(qevAudioAudioGeometry* geometry, float x) {
        const float transform[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, 0, 0, 0};
        return qevAudio_AudioGeometrySetTransform(geometry, transform);
    }

    /// Updates of 0.05 s, with their background halves.
    void trace(int updates = 1) {
        if (tracesOnlyByHand_) isBackgroundBusy() = false;
        for (int i = 0; i < updates; ++i)
            EXPECT_EQ(qevAudio_UpdateRoomModelBlockingNonRealTime(context, 0.05f), qevAudioSuccess);
        if (tracesOnlyByHand_) isBackgroundBusy() = true;
    }

    /// Before the first update, for a room that is the same in every run: only `trace` looks for
    /// reflections, with fixed seeds. Blocks of sound find the background busy, and refresh
    /// lightly.
    void traceOnlyByHand() {
        qevAudio_ContextSetFlag(engine(), qevAudioContextFlag_FixedRandomSeed, true);
        isBackgroundBusy() = tracesOnlyByHand_ = true;
    }

    /// For tests to which it doesn't matter how well the room is traced.
    void useFewRays() {
        qevAudio_ContextSetPropertyf(engine(), qevAudioContextProperty_QualityScale, 0.02f);
    }

    qevAudioPropagationContext engine() const { return context->traced.context; }

private:
    qeva::Atomic<bool>& isBackgroundBusy() {
        return static_cast<qeva::GeometricAudioScene*>(context->traced.scene)->internal->isUpdating;
    }

    bool tracesOnlyByHand_ = false;
};
