/*
 * Copies what was set for one sound and later writes it to the sound of a given number in a
 * context, which may have been restarted in between.
 */
#include "plugin/SoundSettings.h"

SoundSettings::SoundSettings(const Sound& sound)
    : flags(sound.flags), attenuationMode(sound.attenuationMode), rendering(sound.voice.settings) {}

void SoundSettings::applyTo(qevAudioContext_* context, int sound) const {
    float unitScale = 1.0f;
    qevAudio_GetUnitScale(context, &unitScale);
    const auto& [radius, rangeMin, rangeMax] = rendering.attenuation; // in metres
    qevAudio_SetAudioSourceFlags(context, sound, flags);
    qevAudio_SetAudioSourceAttenuationMode(context, sound, attenuationMode, rendering.gain);
    // Metres divided by metres per unit: at a scale of 2, a 10 m range is handed over as 5.
    qevAudio_SetAudioSourceRange(context, sound, rangeMin / unitScale, rangeMax / unitScale);
    qevAudio_SetAudioSourceRadius(context, sound, radius / unitScale);
    qevAudio_SetNearFieldDistance(context, sound, rendering.nearFieldDistance);
    qevAudio_SetAudioReverbSendLevel(context, sound, rendering.reverbSendLevel);
}
