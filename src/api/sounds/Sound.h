#pragma once

#include "QEVAudio/QEVAudio_HRTFEffect.h"
#include "api/sounds/PauseClock.h"
#include "api/sounds/TracedScene.h"

/// One numbered sound of a context. The voice holds the settings that it renders with.
struct Sound {
    explicit Sound(QevHQ::HRTFContext& shared) : voice(shared) {}

    QevHQ::HRTFEffect voice;
    TracedSource traced;

    // In the application's axes.
    QEV::Vector3<float> position; ///< In metres.
    QEV::Vector3<float> forward{0, 0, -1};
    QEV::Vector3<float> up{0, 1, 0};

    uint32_t flags = 0; ///< qevAudioSoundFlag_*
    uint32_t attenuationMode = 0;

    PauseClock::Time renderedUntil = 0;
    int tailSamples = 0;    ///< For which it still rings without input.
    float sendGain = 0.0f;  ///< The voice's reverb send gain in its last block.
    float roomLevel = 0.0f; ///< At which that block was sent to the room in the end.

    bool has(uint32_t flag) const { return flags & flag; }
};

/// The voice renderer's z axis points ahead, the application's points back.
inline QEV::Vector3<float> flipped(QEV::Vector3<float> v) { return {v.x, v.y, -v.z}; }
