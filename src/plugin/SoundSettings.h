#pragma once

#include "api/sounds/Sound.h"

/// What the holder of a voice can set for its sound, apart from its place.
struct SoundSettings {
    SoundSettings() = default;
    explicit SoundSettings(const Sound& sound);
    void applyTo(qevAudioContext_* context, int sound) const;

    uint32_t flags = 0, attenuationMode = 0;
    QevHQ::SourceSettings rendering;
};
