#pragma once

#include "QEVAudio/QEVAudio_DirectivitySystem.h"
#include "QEVAudio/QEVAudio_HRTFManager.h"
#include "QEVAudio/QEVAudio_Listener.h"
#include "QEVAudio/hrtf/HeadModel.h"
#include "QEVAudio/room/Room.h"
#include "QEVAudio/room/RoomAnalyzer.h"

namespace QevHQ {

/// The gain of a sound at full level, so that many sound at once.
inline constexpr float kHeadroom = 0.4f;

/// What all voices have in common. Voices read it when they refresh.
///
/// One thread at a time uses it, or what renders with it. Different contexts share nothing that
/// changes, so they need no common lock.
struct HRTFContext {
    HRTFContext() { directivity.initialize(sampleRate); }

    int sampleRate = 48000;
    int blockLength = 1024; ///< Samples that a voice renders at a time.

    Listener listener;
    SnowmanConfig headModel;
    HRTFManager dataSets; ///< Needs init with the sample rate.

    Room room;
    RoomAnalyzer roomAnalyzer;
    bool hasDynamicRoom = false; ///< Sounds are in the analyser's room instead of `room`.
    Room& activeRoom() { return hasDynamicRoom ? roomAnalyzer.room : room; }

    float sharedReverbWetLevel = 1.0f; ///< Of the late reverberation.

    int reflectionLimit = 24;     ///< Reflections of one voice; the loudest stay.
    bool reflectionJitter = true; ///< Delays reflections by up to 1 % more, as uneven walls do.

    DirectivitySystem directivity;
};

} // namespace QevHQ
