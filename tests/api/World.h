/*
 * Gives a test a ready context whose handles it can use directly, with each creation and each
 * addition to the scene checked. The handles end with the context, so they must not outlive this
 * struct.
 */
#pragma once

#include <gmock/gmock.h>

#include "qevAudio.h"

/// A context with one object of each kind, all in one scene.
struct World {
    // ASSERT macros can't be used in a constructor, so a failure here is recorded and the test
    // runs on.
    explicit World(const qevAudioContextConfiguration* configuration = nullptr) {
        EXPECT_EQ(qevAudio_CreateContext2(&context, configuration), qevAudioSuccess);
        EXPECT_EQ(qevAudio_CreateScene(context, &scene, nullptr), qevAudioSuccess);
        EXPECT_EQ(qevAudio_CreateSource(context, &source, nullptr), qevAudioSuccess);
        EXPECT_EQ(qevAudio_CreateListener(context, &listener, nullptr), qevAudioSuccess);
        EXPECT_EQ(qevAudio_CreateObject(context, &object, nullptr), qevAudioSuccess);
        EXPECT_EQ(qevAudio_SceneAddSource(scene, source), qevAudioSuccess);
        EXPECT_EQ(qevAudio_SceneAddListener(scene, listener), qevAudioSuccess);
        EXPECT_EQ(qevAudio_SceneAddObject(scene, object), qevAudioSuccess);
    }
    ~World() { EXPECT_EQ(qevAudio_DestroyContext2(context), qevAudioSuccess); }
    // A copy would destroy the same context again.
    World(const World&) = delete;

    qevAudioPropagationContext context = nullptr;
    qevAudioScene scene = nullptr;
    qevAudioSource source = nullptr;
    qevAudioListener listener = nullptr;
    qevAudioObject object = nullptr;
};
