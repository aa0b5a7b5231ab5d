#pragma once

#include "QEVAudio/QEVAudio_DirectivitySystem.h"
#include "QEVAudio/QEVAudio_HRTFManager.h"
#include "QEVAudio/QEVAudio_HeadModel.h"
#include "QEVAudio/QEVAudio_Listener.h"
#include "QEVAudio/QEVAudio_Room.h"

namespace QevHQ {

/// The gain of a sound at full level, so that many sound at once.
inline constexpr float kHeadroom = 0.4f;

/// What all voices have in common. Voices read it when they refresh.
struct HRTFContext {
    HRTFContext() { directivity.initialize(); }

    int sampleRate = 48000;
    int blockLength = 1024; ///< Samples that a voice renders at a time.

    Listener listener;
    SnowmanConfig headModel;
    HRTFManager dataSets; ///< Needs init with the sample rate.

    Room room;
    Room* dynamicRoom = nullptr; ///< Takes the place of the room above while it is set.
    Room& activeRoom() { return dynamicRoom ? *dynamicRoom : room; }
    float sharedReverbWetLevel = 1.0f;

    int reflectionLimit = 24;     ///< Reflections of one voice; the loudest stay.
    bool reflectionJitter = true; ///< Delays reflections by up to 1 % more, as uneven walls do.

    DirectivitySystem directivity;
};

} // namespace QevHQ
